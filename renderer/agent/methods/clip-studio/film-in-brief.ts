// What a model tells the films of a canvas apart by: their cards are all called the same.
import { clipEditorState } from '../../../../config/canvas-model/story/clip-editor-state.ts';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { textOf } from '../../../../config/contracts/json-values.ts';
import {
  allClips,
  durationOf,
  workingCopy,
} from '../../../../config/contracts/plugins/clip-project/timeline-clips.ts';

const MAX_NAMES = 3;
const MAX_NAME = 24;

/** How long it is, and what it begins with. Nothing for other cards. */
export function filmInBrief(node: CanvasNode): string | undefined {
  const state = clipEditorState(node);
  if (!state) return undefined;
  const timeline = workingCopy(state);
  const clips = allClips(timeline);
  if (clips.length === 0) return 'no clips yet';
  const names = [...new Set(clips.map(({ clip }) => textOf(clip.title).slice(0, MAX_NAME)))].filter(Boolean);
  const more = names.length > MAX_NAMES ? ' …' : '';
  return `${Math.round(durationOf(timeline))} s: ${names.slice(0, MAX_NAMES).join(', ')}${more}`;
}
