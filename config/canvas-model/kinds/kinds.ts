// Every kind of node that a canvas may hold. What differs from kind to kind stands in the kind's own file; the rules
// of the canvas ask here.
import type { Size } from '../../contracts/canvas-document.ts';
import { isObject } from '../../contracts/json-values.ts';
import { audioEditKind, audioKind, voiceChangeKind } from './audio.ts';
import { fileKind } from './file.ts';
import { groupKind } from './group.ts';
import { imageEditKind, imageKind } from './image.ts';
import {
  assetKind,
  clipStudioKind,
  comfyuiKind,
  directorStageKind,
  loraKind,
  modelKind,
  stickerKind,
} from './legacy-kinds.ts';
import { type MediaKind, NODE_WIDTH, type NodeKind } from './node-kind.ts';
import { outputKind } from './output.ts';
import { placeholderKind } from './placeholder.ts';
import { storyTensionKind, storyTimelineKind } from './story-views.ts';
import { tableKind } from './table.ts';
import { scriptKind, textKind } from './text.ts';
import { clipKind, videoKind } from './video.ts';

/** In the order of the catalogue and its menus. */
export const NODE_KINDS: readonly NodeKind[] = Object.freeze([
  textKind,
  imageKind,
  imageEditKind,
  videoKind,
  audioKind,
  audioEditKind,
  voiceChangeKind,
  fileKind,
  placeholderKind,
  tableKind,
  groupKind,
  storyTimelineKind,
  storyTensionKind,
  assetKind,
  outputKind,
  scriptKind,
  clipKind,
  clipStudioKind,
  comfyuiKind,
  directorStageKind,
  loraKind,
  modelKind,
  stickerKind,
]);

const BY_ID: ReadonlyMap<string, NodeKind> = new Map(NODE_KINDS.map((kind) => [kind.id, kind]));
const DEFAULT_SIZE: Size = { width: NODE_WIDTH, height: 200 };

/** Nothing for a kind that this version doesn't know. */
export const nodeKind = (type: string | undefined): NodeKind | undefined => BY_ID.get(type ?? '');

export const mediaKindOf = (type: string | undefined): MediaKind | undefined => nodeKind(type)?.media?.kind;

export const defaultNodeSize = (type: string): Size => nodeKind(type)?.size ?? DEFAULT_SIZE;

export const mayBeLinked = (type: string): boolean => nodeKind(type)?.links !== 'none';

/** Cards that take part in ordinary links and runs. */
export const isOrdinaryCardType = (type: string, override = false): boolean =>
  !override && nodeKind(type)?.links === undefined;

/** Throws the code of the kind whose rule the node's data breaks. */
export function requireNodeData(node: { type: string; data?: unknown }): void {
  const isValid = nodeKind(node.type)?.isValidData;
  if (!isValid) return;
  if (!isObject(node.data)) throw new Error('project_document_node_data_invalid');
  if (!isValid(node.data)) throw new Error(`project_document_${node.type}_invalid`);
}
