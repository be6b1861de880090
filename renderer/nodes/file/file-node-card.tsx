import type { ComponentType } from 'react';
import type { NodeCardProps } from '../../canvas-view/cards/node-kind-view.ts';
import { PlainNodeCard } from '../frame/plain-node-card.tsx';
import { type FileDisplayKind, fileNodeDisplayKind } from './file-display-kind.ts';
import { StoredFileCard } from './stored-file-card.tsx';

/** Files that stand for more than their content have a card of their own. */
const CARDS: Partial<Record<FileDisplayKind, ComponentType<NodeCardProps>>> = {
  plugin: PlainNodeCard,
};

export function FileNodeCard(props: NodeCardProps) {
  const { data } = props.node;
  const isDrawing = data.customNodeTypeId === 'builtin-drawing-animation';
  const Card =
    data.comfyNativeNode || isDrawing ? PlainNodeCard : (CARDS[fileNodeDisplayKind(data)] ?? StoredFileCard);
  return <Card {...props} />;
}
