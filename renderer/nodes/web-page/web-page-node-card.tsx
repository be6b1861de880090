import { Suspense } from 'react';
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type { NodeCardProps } from '../../canvas-view/cards/node-kind-view.ts';
import { lazyPart } from '../../ui/surfaces/lazy-part.ts';
import { WebPageNodeCard } from './web-page-reading.tsx';

const WebPageCanvasNode = lazyPart(async () => ({
  default: (await import('./web-page-canvas-node.tsx')).WebPageCanvasNode,
}));

/** A saved web page; what shows and changes it is loaded with the first one. */
export const WebPageCard = (props: NodeCardProps) => (
  <Suspense fallback={<WebPageNodeCard {...props} />}>
    <WebPageCanvasNode key={currentProjectMediaAssetId(props.node)} {...props} />
  </Suspense>
);
