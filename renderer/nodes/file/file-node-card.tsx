/*
 * Chooses the card component for a file node and passes the props through unchanged. The choice
 * runs from the special to the general: drawing animations, then native Comfy nodes, then the
 * kinds with a card of their own, and StoredFileCard for the rest.
 */
import type { ComponentType } from 'react';
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import { isDrawingAnimationNode } from '../../../config/contracts/drawingAnimation.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { NodeCardProps } from '../../canvas-view/cards/node-kind-view.ts';
import { WebPageCard } from '../web-page/web-page-node-card.tsx';
import { ComfyNativeNodeCard } from './comfy/comfy-native-node-card.tsx';
import { DrawingAnimationNodeCard } from './drawing/drawing-animation-node-card.tsx';
import { type FileDisplayKind, fileNodeDisplayKind } from './file-display-kind.ts';
import { ModelNodeCard } from './model/model-node-card.tsx';
import { PluginLauncherCard } from './plugin/plugin-launcher-card.tsx';
import { StoredFileCard } from './stored-file-card.tsx';

/** Files that stand for more than their content have a card of their own. */
const CARDS: Partial<Record<FileDisplayKind, ComponentType<NodeCardProps>>> = {
  plugin: PluginLauncherCard,
  html: WebPageCard,
  model: ModelNodeCard,
};

export function FileNodeCard(props: NodeCardProps) {
  const data = dataOf(props.node);
  if (isDrawingAnimationNode(props.node)) return <DrawingAnimationNodeCard {...props} />;
  // An empty asset id means that the node has no stored content.
  const isEmpty = currentProjectMediaAssetId(props.node) === '';
  const kind = fileNodeDisplayKind(data);
  // An HTML node without content goes to StoredFileCard, while an empty plugin or model node keeps
  // its own card.
  const ownCard = kind === 'html' && isEmpty ? undefined : CARDS[kind];
  // The Comfy mark wins over the kind, whatever type of file the node holds.
  const Card = data.comfyNativeNode ? ComfyNativeNodeCard : (ownCard ?? StoredFileCard);
  return <Card {...props} />;
}
