// Which component draws the card of a node kind.
import type { ComponentType } from 'react';
import type { NodeCardProps } from './card-props.ts';
import { GroupNodeFrame } from './group-node-frame.tsx';
import { OutputNodeCard } from './output-node-card.tsx';
import { PlainNodeCard } from './plain-node-card.tsx';
import { RetiredModelRouteNodeCard } from './retired-model-card.tsx';
import { TextNodeCard } from './text-node-card.tsx';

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
