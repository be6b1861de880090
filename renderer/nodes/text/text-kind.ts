/*
 * Ties the kinds 'text' and 'script' to one icon and one card.
 */
import { Type } from 'lucide-react';
import type { NodeKindView } from '../../canvas-view/cards/node-kind-view.ts';
import { TextNodeCard } from './text-node-card.tsx';

export const textKindView: NodeKindView = { kinds: ['text', 'script'], icon: Type, Card: TextNodeCard };
