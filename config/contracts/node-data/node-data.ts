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

const MEMBERS = {
  ...SHOWN,
  ...MEDIA,
  ...GENERATION,
  ...TOOLS,
  ...SPEECH,
  ...WRITTEN,
  ...TABLE,
  ...FILE,
  ...PLACEHOLDER,
  ...STORY,
  ...FILM_OUTPUT,
  ...SHOT,
  ...STICKER,
  ...MODEL_FILES,
  ...EDITORS,
  ...BOUND,
};

export const NODE_DATA_NAMES: readonly string[] = Object.keys(MEMBERS);

export type MediaSlot = Of<typeof SLOT>;
export type AssetView = Of<typeof ASSET_VIEW>;
export type TextAnnotation = Of<typeof ANNOTATION>;

type Shown = RecordOf<typeof SHOWN>;
type Media = RecordOf<typeof MEDIA>;
type Generation = RecordOf<typeof GENERATION>;
type Tools = RecordOf<typeof TOOLS>;
type Speech = RecordOf<typeof SPEECH>;
type Written = RecordOf<typeof WRITTEN>;
type MadeMedia = Shown & Media & Generation & Tools & Pick<Written, 'text'>;
type Sound = MadeMedia & Speech;
type Shot = MadeMedia & RecordOf<typeof SHOT>;

export interface DataByKind {
  text: Shown & Written & Generation;
  script: Shown & Written & Generation;
  image: MadeMedia;
  image_edit: MadeMedia;
  video: Shot;
  clip: Shot;
  audio: Sound;
  audio_edit: Sound;
  voice_change: Sound;
  file: MadeMedia & RecordOf<typeof FILE>;
  table: Shown & RecordOf<typeof TABLE>;
  group: Shown;
  placeholder: MadeMedia & RecordOf<typeof PLACEHOLDER>;
  story_timeline: Shown & RecordOf<typeof STORY> & Pick<Written, 'outputText'>;
  story_tension: Shown & RecordOf<typeof STORY> & Pick<Written, 'outputText'>;
  asset: MadeMedia & Pick<Written, 'promptDescription'>;
  output: MadeMedia & RecordOf<typeof FILM_OUTPUT>;
  clip_studio: MadeMedia & RecordOf<typeof EDITORS>;
  director_stage: MadeMedia & RecordOf<typeof EDITORS>;
  comfyui: MadeMedia;
  model: Shown & RecordOf<typeof MODEL_FILES>;
  lora: Shown & RecordOf<typeof MODEL_FILES>;
  sticker: Shown & RecordOf<typeof STICKER>;
}

export type KnownKind = keyof DataByKind;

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
