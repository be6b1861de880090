// What a model tells cards apart by.
import { readCanvasNodeTitle } from '../../../../config/canvas-model/links/connected-inputs.ts';
import { clipEditorState } from '../../../../config/canvas-model/story/clip-editor-state.ts';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { textOf } from '../../../../config/contracts/json-values.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import {
  allClips,
  durationOf,
  workingCopy,
} from '../../../../config/contracts/plugins/clip-project/timeline-clips.ts';

const MAX_NAMES = 3;
const MAX_NAME = 24;

/** Files and editors are called by their name, unless they got a title. */
export function cardName(node: CanvasNode): string {
  const title = readCanvasNodeTitle(node);
  return (title === node.id && dataOf(node).name) || title;
}

/** The editors of films are all called the same: how long its film is, and what it begins with. Nothing for other cards. */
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
