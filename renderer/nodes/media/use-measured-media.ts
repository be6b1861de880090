import { useCallback } from 'react';
import { autoNodeSize } from '../../../config/canvas-model/kinds/auto-node-size.ts';
import { mediaDimensionsPatch } from '../../../config/canvas-model/kinds/media-size.ts';
import { useCanvasCards, useNodeEdits } from '../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../canvas-view/cards/node-kind-view.ts';

/** Takes the size of a picture or film once it is known, and makes the card as large as it. */
export function useMeasuredMedia(node: ProjectedNode): (width: number, height: number) => void {
  const { locked } = useCanvasCards();
  const { update, resize } = useNodeEdits(node.id);
  return useCallback(
    (mediaWidth, mediaHeight) => {
      const patch = locked ? undefined : mediaDimensionsPatch(node, mediaWidth, mediaHeight);
      if (!patch) return;
      update(patch);
      const size = autoNodeSize(node, { mode: node.__canvasMode, mediaWidth, mediaHeight });
      if (size) resize(size, 'auto');
    },
    [node, locked, update, resize],
  );
}
