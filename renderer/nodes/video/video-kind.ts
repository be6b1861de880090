/*
 * Has nodes of the kinds video and clip drawn by the same card.
 */
import { Film } from 'lucide-react';
import type { NodeKindView } from '../../canvas-view/cards/node-kind-view.ts';
import { VideoNodeCard } from './video-node-card.tsx';

export const videoKindView: NodeKindView = { kinds: ['video', 'clip'], icon: Film, Card: VideoNodeCard };
