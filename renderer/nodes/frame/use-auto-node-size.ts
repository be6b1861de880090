import { useEffect, useRef } from 'react';
import { autoNodeSize, sizeModeOf } from '../../../config/canvas-model/kinds/auto-node-size.ts';
import { sameSize } from '../../../config/canvas-model/kinds/node-default-sizes.ts';
import type { CanvasMode, Size } from '../../../config/contracts/canvas-document.ts';
import type { NodeCardProps, ProjectedNode } from '../../canvas-view/card-props.ts';

export interface AutoNodeSizeOptions {
  mode?: CanvasMode;
  contentHeight?: number;
  disabled?: boolean;
}

/** Keeps an automatically sized node as large as its content. Each situation asks for one resize at most. */
export function useAutoNodeSize(
  node: ProjectedNode,
  onResize: NodeCardProps['onResize'],
  { mode = node.__canvasMode, contentHeight, disabled = false }: AutoNodeSizeOptions = {},
): void {
  const applied = useRef('');
  const newest = useRef(onResize);
  newest.current = onResize;
  const target = disabled || !onResize ? undefined : autoNodeSize(node, { mode, contentHeight });
  const key = target ? resizeKey(node, mode, target) : '';

  useEffect(() => {
    if (!target) return;
    if (key === '') {
      applied.current = '';
      return;
    }
    if (key === applied.current) return;
    const timer = setTimeout(() => {
      if (key === applied.current) return;
      applied.current = key;
      newest.current?.(node.id, { width: target.width, height: target.height }, 'auto');
    });
    return () => clearTimeout(timer);
  }, [key, target, node.id]);
}

/** Empty once the node has the size in every mode that follows it. */
function resizeKey(node: ProjectedNode, mode: CanvasMode | undefined, target: Size): string {
  const sizeIn = (each?: CanvasMode) => (each && node.sizesByMode?.[each]) || node.size;
  const others = (['freeform', 'workflow'] as const).filter((each) => each !== (mode ?? 'freeform'));
  const current = sizeIn(mode);
  const isSettled =
    sameSize(current, target) &&
    others.every((each) => sizeModeOf(node, each) === 'manual' || sameSize(sizeIn(each), target));
  if (isSettled) return '';
  const sizes = JSON.stringify(node.sizesByMode);
  return [node.id, mode, current.width, current.height, target.width, target.height, sizes].join(':');
}
