// Which component draws the card of a node kind.
import type { ComponentType } from 'react';
import type { NodeCardProps } from '../canvas-view/card-props.ts';
import { PlainNodeCard } from './frame/plain-node-card.tsx';
import { GroupNodeFrame } from './group/group-node-frame.tsx';
import { RetiredModelRouteNodeCard } from './model/retired-model-card.tsx';
import { OutputNodeCard } from './output/output-node-card.tsx';
import { TextNodeCard } from './text/text-node-card.tsx';

const BY_TYPE: ReadonlyMap<string, ComponentType<NodeCardProps>> = new Map<
  string,
  ComponentType<NodeCardProps>
>([
  ['text', TextNodeCard],
  ['script', TextNodeCard],
  ['group', GroupNodeFrame],
  ['output', OutputNodeCard],
  ['model', RetiredModelRouteNodeCard],
]);

export function nodeCardComponentForType(type: string): ComponentType<NodeCardProps> {
  return BY_TYPE.get(type) ?? PlainNodeCard;
}

/** A kind without a card of its own is not offered for new nodes. */
export const hasNodeCard = (type: string): boolean => BY_TYPE.has(type);
