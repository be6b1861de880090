/*
 * Ties the file node kind to its icon and card component.
 */
import { File } from 'lucide-react';
import type { NodeKindView } from '../../canvas-view/cards/node-kind-view.ts';
import { FileNodeCard } from './file-node-card.tsx';

export const fileKindView: NodeKindView = { kinds: ['file'], icon: File, Card: FileNodeCard };
