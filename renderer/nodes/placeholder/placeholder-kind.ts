/*
 * Ties the placeholder kind to its icon and the card that draws it.
 */
import { Hourglass } from 'lucide-react';
import type { NodeKindView } from '../../canvas-view/cards/node-kind-view.ts';
import { PlaceholderNodeCard } from './placeholder-node-card.tsx';

export const placeholderKindView: NodeKindView = {
  kinds: ['placeholder'],
  icon: Hourglass,
  Card: PlaceholderNodeCard,
};
