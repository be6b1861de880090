/*
 * Gives the node kinds audio, audio_edit and voice_change one shared icon and card.
 */
import { AudioLines } from 'lucide-react';
import type { NodeKindView } from '../../canvas-view/cards/node-kind-view.ts';
import { AudioNodeCard } from './audio-node-card.tsx';

export const audioKindView: NodeKindView = {
  kinds: ['audio', 'audio_edit', 'voice_change'],
  icon: AudioLines,
  Card: AudioNodeCard,
};
