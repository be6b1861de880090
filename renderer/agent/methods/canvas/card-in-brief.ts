// What a model and its user tell cards apart by.
import { findBuiltinPluginManifest } from '../../../../config/canvas-model/kinds/builtin-plugins.ts';
import { nodeTypeLabel } from '../../../../config/canvas-model/kinds/node-catalog.ts';
import { shownNodeTitle } from '../../../../config/canvas-model/kinds/shown-title.ts';
import { readCanvasNodeText } from '../../../../config/canvas-model/links/connected-inputs.ts';
import { clipEditorState } from '../../../../config/canvas-model/story/clip-editor-state.ts';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { textOf } from '../../../../config/contracts/json-values.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import {
  allClips,
  durationOf,
  workingCopy,
} from '../../../../config/contracts/plugins/clip-project/timeline-clips.ts';
import { type Translate, translateHere } from '../../../i18n/translate.ts';

const MAX_WORDS = 40;
const MAX_NAMES = 3;
const MAX_NAME = 24;

/** Files and editors are called by their name, unless they got a title. Nothing for a card that has neither. */
export function cardName(node: CanvasNode): string {
  const { title = '', clipTitle = '', name = '' } = dataOf(node);
  return title.trim() || clipTitle.trim() || name;
}

/** As it is called on the screen: whoever speaks with its user about it says the same. */
export const cardTitle = (node: CanvasNode, t: Translate = translateHere): string =>
  shownNodeTitle(cardName(node) || nodeTypeLabel(node.type), node.type, t);

/** With its first words where there may be others without a name. */
export const tellingTitle = (node: CanvasNode): string =>
  cardName(node) ? cardTitle(node) : titleWithWords(node);

/** Whoever lets it go knows it by these: its name may be one that an agent gave it a moment ago. */
export function titleWithWords(node: CanvasNode): string {
  const [title, words] = [cardTitle(node), readCanvasNodeText(node).replaceAll(/\s+/g, ' ')];
  const told = [words && beginning(words, MAX_WORDS), editorName(node), clipsInBrief(node)];
  return [title, ...told.filter((each) => each !== title)].filter(Boolean).join(': ');
}

/** Nothing for other cards. */
function editorName(node: CanvasNode): string {
  const { pluginId = '' } = dataOf(node);
  return translateHere(findBuiltinPluginManifest(pluginId)?.name ?? '');
}

export const beginning = (text: string, length: number): string =>
  text.length > length ? `${text.slice(0, length)}…` : text;

/** The editors of films are all called the same: how long its film is, and what it begins with. Nothing for other cards. */
export const filmInBrief = (node: CanvasNode): string | undefined =>
  clipEditorState(node) && (clipsInBrief(node) ?? 'no clips yet');

function clipsInBrief(node: CanvasNode): string | undefined {
  const state = clipEditorState(node);
  if (!state) return undefined;
  const timeline = workingCopy(state);
  const clips = allClips(timeline);
  if (clips.length === 0) return undefined;
  const names = [...new Set(clips.map(({ clip }) => textOf(clip.title).slice(0, MAX_NAME)))].filter(Boolean);
  const more = names.length > MAX_NAMES ? ' …' : '';
  return `${Math.round(durationOf(timeline))} s: ${names.slice(0, MAX_NAMES).join(', ')}${more}`;
}
