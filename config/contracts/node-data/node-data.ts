// Each name in a node's data, said once: it means the same on every kind of card. `CanvasNode` says which kind has which.
// What is stored may be damaged, or come from elsewhere: it stays as it is, and is read through `dataOf`.
import { isObject, type JsonObject } from '../json-values.ts';
import type { Of, RecordOf, Schema } from '../schema.ts';
import { BOUND, GENERATION, TOOLS } from './generation.ts';
import { type ASSET_VIEW, MEDIA, type SLOT } from './media.ts';
import {
  type ANNOTATION,
  EDITORS,
  FILE,
  FILM_OUTPUT,
  GROUP,
  MODEL_FILES,
  PLACEHOLDER,
  SHOT,
  STICKER,
  STORY,
  TABLE,
  WRITTEN,
} from './other-cards.ts';
import { SHOWN } from './shown.ts';
import { SPEECH } from './speech.ts';

const MADE_MEDIA = { ...SHOWN, ...MEDIA, ...GENERATION, ...TOOLS, text: WRITTEN.text };
const SOUND = { ...MADE_MEDIA, ...SPEECH };
const FILM = { ...MADE_MEDIA, ...SHOT };
const WORDS = { ...SHOWN, ...WRITTEN, ...GENERATION };
const STORY_VIEW = { ...SHOWN, ...STORY, outputText: WRITTEN.outputText };
const EDITOR = { ...MADE_MEDIA, ...EDITORS };

const BY_KIND = {
  text: WORDS,
  script: WORDS,
  image: MADE_MEDIA,
  image_edit: MADE_MEDIA,
  video: FILM,
  clip: FILM,
  audio: SOUND,
  audio_edit: SOUND,
  voice_change: SOUND,
  file: { ...MADE_MEDIA, ...FILE },
  table: { ...SHOWN, ...TABLE },
  group: { ...SHOWN, ...GROUP },
  placeholder: { ...MADE_MEDIA, ...PLACEHOLDER },
  story_timeline: STORY_VIEW,
  story_tension: STORY_VIEW,
  asset: { ...MADE_MEDIA, promptDescription: WRITTEN.promptDescription },
  output: { ...MADE_MEDIA, ...FILM_OUTPUT },
  clip_studio: EDITOR,
  director_stage: EDITOR,
  comfyui: MADE_MEDIA,
  model: { ...SHOWN, ...MODEL_FILES },
  lora: { ...SHOWN, ...MODEL_FILES },
  sticker: { ...SHOWN, ...STICKER },
};

const MEMBERS = {
  ...WORDS,
  ...SOUND,
  ...FILM,
  ...TABLE,
  ...GROUP,
  ...FILE,
  ...PLACEHOLDER,
  ...STORY,
  ...FILM_OUTPUT,
  ...STICKER,
  ...MODEL_FILES,
  ...EDITORS,
  ...BOUND,
};

export const NODE_DATA_NAMES: readonly string[] = Object.keys(MEMBERS);

export type MediaSlot = Of<typeof SLOT>;
export type AssetView = Of<typeof ASSET_VIEW>;
export type TextAnnotation = Of<typeof ANNOTATION>;

export type KnownKind = keyof typeof BY_KIND;
export type DataByKind = { [Kind in KnownKind]: RecordOf<(typeof BY_KIND)[Kind]> };

/** What the data of such a card may hold; nothing for a kind that nobody knows here. */
export const dataNamesOf = (type: string): readonly string[] | undefined =>
  Object.hasOwn(BY_KIND, type) ? Object.keys(BY_KIND[type as KnownKind]) : undefined;

/** What the data of any node may hold. */
export type NodeData = RecordOf<typeof MEMBERS>;

/** As it is stored: the names are known, what they hold isn't. */
export type Stored<Data> = { -readonly [Name in keyof Data]?: unknown };

const SCHEMAS: Readonly<Record<string, Schema<unknown>>> = MEMBERS;
const readings = new WeakMap<object, NodeData>();

/** What a node's data holds: a member of another kind than it should be counts as absent. */
export function dataOf<Kind extends KnownKind>(node: {
  readonly type: Kind;
  readonly data: Stored<DataByKind[Kind]>;
}): DataByKind[Kind];
export function dataOf(node: { readonly data?: unknown } | undefined): NodeData;
export function dataOf(node: { readonly data?: unknown } | undefined): NodeData {
  return readNodeData(node?.data);
}

export function readNodeData(data: unknown): NodeData {
  if (!isObject(data)) return NOTHING;
  let reading = readings.get(data);
  if (!reading) {
    reading = soundPart(data);
    readings.set(data, reading);
  }
  return reading;
}

/** The node with these members of its data changed. */
export const withData = <Node extends { readonly data: object }>(
  node: Node,
  change: Stored<NodeData>,
): Node => ({
  ...node,
  data: { ...node.data, ...change },
});

const NOTHING: NodeData = Object.freeze({});

function soundPart(data: JsonObject): NodeData {
  let sound = data;
  for (const name in data) {
    if (!Object.hasOwn(SCHEMAS, name)) continue;
    const known = SCHEMAS[name]!.known(data[name]);
    if (known === data[name]) continue;
    if (sound === data) sound = { ...data };
    sound[name] = known;
  }
  return sound as NodeData;
}
