/*
 * Ties the output kind to its icon and the card that draws it.
 */
import { Clapperboard } from 'lucide-react';
import type { NodeKindView } from '../../canvas-view/cards/node-kind-view.ts';
import { OutputNodeCard } from './output-node-card.tsx';

export const outputKindView: NodeKindView = { kinds: ['output'], icon: Clapperboard, Card: OutputNodeCard };
