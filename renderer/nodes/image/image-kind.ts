/*
 * Gives both kinds of picture node the same icon and card.
 */
import { Image } from 'lucide-react';
import type { NodeKindView } from '../../canvas-view/cards/node-kind-view.ts';
import { ImageNodeCard } from './image-node-card.tsx';

export const imageKindView: NodeKindView = {
  kinds: ['image', 'image_edit'],
  icon: Image,
  Card: ImageNodeCard,
};
