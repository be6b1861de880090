/*
 * Offers a toggle for looking around in a panorama and a button that opens a comparison of the
 * picture's layers, each only where the node allows it. Looking around is state of the parent,
 * which is told through a callback, while the open comparison is kept here. The comparison sits
 * behind a dynamic import, and its Suspense has no fallback, so nothing is drawn until it has
 * loaded.
 */
import { Layers2, Rotate3d } from 'lucide-react';
import { Suspense, useState } from 'react';
import { mediaPixelSize } from '../../../../config/canvas-model/kinds/media-size.ts';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { useCanvasCards } from '../../../canvas-view/cards/canvas-cards.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { IconButton } from '../../../ui/controls/icon-button.tsx';
import { lazyPart } from '../../../ui/surfaces/lazy-part.ts';
import { layerBatchOf } from '../layers/image-layers.ts';

/**
 * The module exports its component by name, so it is handed on as `default`, the shape of a module
 * with a default export.
 */
const ImageLayerComparison = lazyPart(async () => ({
  default: (await import('../layers/image-layer-comparison.tsx')).ImageLayerComparison,
}));

export interface ImageResultToolsProps {
  node: CanvasNode;
  isLookingAround: boolean;
  onLookAround: (isLookingAround: boolean) => void;
}

/** A picture of all directions is twice as wide as high. */
export function isPanorama(node: CanvasNode): boolean {
  const size = mediaPixelSize(node);
  // An unknown size is no panorama, and the ratio must be exact: 4096 by 2048 passes, 4096 by 2047
  // doesn't.
  return size !== undefined && size.width === 2 * size.height;
}

/** Other ways to look at a picture, where it is more than one. */
export function ImageResultTools({ node, isLookingAround, onLookAround }: ImageResultToolsProps) {
  const t = useTranslate();
  const { projectId } = useCanvasCards().editing;
  const [isComparing, setComparing] = useState(false);
  const batchId = layerBatchOf(node.data);
  return (
    <>
      {isPanorama(node) && (
        <IconButton
          icon={Rotate3d}
          label="环视全景"
          pressed={isLookingAround}
          actionId="canvas.image-node.panorama"
          onClick={() => onLookAround(!isLookingAround)}
        />
      )}
      {batchId && (
        <IconButton
          icon={Layers2}
          label="查看图层"
          actionId="canvas.image-node.layers"
          onClick={() => setComparing(true)}
        />
      )}
      {isComparing && (
        <Suspense>
          <ImageLayerComparison
            projectId={projectId}
            batchId={batchId}
            title={dataOf(node).title || t('图像')}
            onClose={() => setComparing(false)}
          />
        </Suspense>
      )}
    </>
  );
}
