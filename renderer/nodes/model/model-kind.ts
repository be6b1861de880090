/*
 * Ties nodes of the kind 'model' to their icon and the card that retires them.
 */
import { Cpu } from 'lucide-react';
import type { NodeKindView } from '../../canvas-view/cards/node-kind-view.ts';
import { RetiredModelRouteNodeCard } from './retired-model-card.tsx';

export const modelKindView: NodeKindView = {
  kinds: ['model'],
  icon: Cpu,
  Card: RetiredModelRouteNodeCard,
};
