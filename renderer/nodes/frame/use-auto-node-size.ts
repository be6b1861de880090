/*
 * Compares a node's size with the one computed for its content and, while they differ, asks for a
 * resize from a timer. Each render folds the situation into a string key, and the effect acts only
 * when that key differs from the last one it acted on. A resize that changes nothing is therefore
 * not repeated in a loop. A locked canvas or a disabled hook yields no target, so nothing is
 * asked.
 */
import { useEffect, useRef } from 'react';
import { autoNodeSize, sameSize, sizeModeOf } from '../../../config/canvas-model/kinds/auto-node-size.ts';
import type { CanvasMode, Size } from '../../../config/contracts/canvas-document.ts';
import { useCanvasCards, useNodeEdits } from '../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../canvas-view/cards/node-kind-view.ts';

export interface AutoNodeSizeOptions {
  mode?: CanvasMode;
  contentHeight?: number;
  disabled?: boolean;
}

/** Keeps an automatically sized node as large as its content. Each situation asks for one resize at most. */
export function useAutoNodeSize(
  node: ProjectedNode,
  { mode = node.__canvasMode, contentHeight, disabled = false }: AutoNodeSizeOptions = {},
): void {
  const applied = useRef('');
  const { locked } = useCanvasCards();
  const { resize } = useNodeEdits(node.id);
  const target = disabled || locked ? undefined : autoNodeSize(node, { mode, contentHeight });
  const key = target ? resizeKey(node, mode, target) : '';

  useEffect(() => {
    if (!target) return;
    // A settled node forgets its last request, so the same mismatch can be corrected again if it
    // comes back.
    if (key === '') {
      applied.current = '';
      return;
    }
    if (key === applied.current) return;
    const timer = setTimeout(() => {
      if (key === applied.current) return;
      applied.current = key;
      resize({ width: target.width, height: target.height }, 'auto');
    });
    return () => clearTimeout(timer);
  }, [key, target, resize]);
}

/** Empty once the node has the size in every mode that follows it. */
function resizeKey(node: ProjectedNode, mode: CanvasMode | undefined, target: Size): string {
  // A mode without a size of its own is measured by node.size.
  const sizeIn = (each?: CanvasMode) => (each && node.sizesByMode?.[each]) || node.size;
  // An undefined mode counts as freeform here, which leaves only workflow to compare.
  const others = (['freeform', 'workflow'] as const).filter((each) => each !== (mode ?? 'freeform'));
  const current = sizeIn(mode);
  const isSettled =
    sameSize(current, target) &&
    others.every((each) => sizeModeOf(node, each) === 'manual' || sameSize(sizeIn(each), target));
  if (isSettled) return '';
  const sizes = JSON.stringify(node.sizesByMode);
  return [node.id, mode, current.width, current.height, target.width, target.height, sizes].join(':');
}
