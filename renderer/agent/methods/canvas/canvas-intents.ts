// What the agent proposes for the canvas, and what its user may still choose before he agrees.
import { nodeKind } from '../../../../config/canvas-model/kinds/kinds.ts';
import {
  isBoolean,
  isFiniteNumber,
  isNonEmptyText,
  isText,
  type JsonObject,
} from '../../../../config/contracts/json-values.ts';

/**
 * Only the kinds ADD_NODE and SPLIT_SCRIPT have fields to choose from. With another kind the form
 * is empty, and only edits of title and prompt are taken over.
 */
export interface CanvasIntent {
  readonly kind: string;
  /** What it is for, in one line. */
  readonly summary: string;
  readonly nodeType?: string;
  readonly title?: string;
  readonly nodeText?: string;
  readonly prompt?: string;
  readonly nodeData?: JsonObject;
}

/** By the key of the field. What isn't there was left as it is. */
export type IntentEdits = Readonly<Record<string, string | number | boolean>>;

interface ParamBase {
  /**
   * The same key is looked up in IntentEdits, so renaming it here means renaming it in
   * settingsFrom and proposedWords too.
   */
  readonly key: string;
  readonly label: string;
  readonly hint?: string;
  /** A chip opens its control when it is pressed. */
  readonly presentation?: 'field' | 'chip';
}
export type ConfirmationParam = ParamBase &
  (
    | { readonly kind: 'text'; readonly value: string }
    | { readonly kind: 'multiline'; readonly value: string }
    | {
        readonly kind: 'enum';
        readonly value: string;
        readonly options: readonly { readonly value: string; readonly label: string }[];
        readonly appearance: 'inline' | 'popover';
      }
    | {
        readonly kind: 'number';
        readonly value: number;
        readonly min: number;
        readonly max: number;
        readonly step: number;
        readonly suffix?: string;
        readonly format?: 'decimal2';
      }
    | {
        readonly kind: 'boolean';
        readonly value: boolean;
        readonly onLabel?: string;
        readonly offLabel?: string;
      }
  );

export const ADD_NODE = 'canvas.add-node';
export const SPLIT_SCRIPT = 'canvas.split-script';

/**
 * Their order is also the order of the choices in the form, and ProposedType is derived from them.
 */
const TYPES = ['text', 'script', 'image', 'video', 'audio'] as const;
export type ProposedType = (typeof TYPES)[number];

const isProposed = (type: unknown): type is ProposedType => TYPES.some((known) => known === type);
/**
 * The first match wins: "an image for the video" becomes an image, because that row stands before
 * the one for video.
 */
const ABOUT: readonly (readonly [ProposedType, RegExp])[] = [
  ['image', /图片|image/i],
  ['video', /视频|片段|video/i],
  ['audio', /音频|audio/i],
  ['script', /剧本|script|screenplay/i],
];

/** A type that nobody can add is told by what the card is for. */
export function proposedType(nodeType: unknown, summary: string): ProposedType {
  // A clip isn't among the types offered, so it is settled before the check. Another unknown type
  // falls through to the summary: "group" with "Opening video" gives video, and with no matching
  // word it gives text.
  if (nodeType === 'clip') return 'video';
  if (isProposed(nodeType)) return nodeType;
  return ABOUT.find(([, words]) => words.test(summary))?.[0] ?? 'text';
}

const option = (value: string, label = value) => ({ value, label });
/**
 * The label of a script is written here. The others come from the catalog, and one without an
 * entry there would throw as soon as this module is loaded.
 */
const TYPE_OPTIONS = TYPES.map((type) =>
  option(type, type === 'script' ? '剧本' : nodeKind(type)!.catalog!.label),
);
const RATIOS = ['16:9', '9:16', '1:1', '4:3', '3:4', '3:2', '2:3', '21:9'].map((ratio) => option(ratio));
/** Nothing that the model of the card might not offer. */
const OF_MODEL = '';
const RESOLUTIONS = [
  option(OF_MODEL, '跟随模型'),
  ...['480p', '720p', '1080p', '2K', '4K'].map((size) => option(size)),
];
const MAX_SECONDS = 60;

interface Settings {
  readonly ratio: string;
  readonly resolution: string;
  readonly duration: number;
  readonly enableAudio: boolean;
  readonly aspectRatio: string;
  readonly ipAdapterWeight: number;
}
/**
 * Stands in for a setting that the user hasn't touched, or that came with the wrong type.
 */
const USUAL: Settings = {
  ratio: '16:9',
  resolution: OF_MODEL,
  duration: 5,
  enableAudio: true,
  aspectRatio: '16:9',
  ipAdapterWeight: 0.65,
};

function settingsFrom(edits: IntentEdits): Settings {
  const { ratio, resolution, duration, enableAudio, aspectRatio, ipAdapterWeight } = edits;
  // Clamps a number and replaces what isn't one. A duration of 90 gives 60, 0 gives 1, 2.6 is
  // rounded to 3, and a text gives the usual 5. Rounding after clamping can't leave the range,
  // since both bounds are whole.
  const within = (value: unknown, least: number, most: number, usual: number) =>
    isFiniteNumber(value) ? Math.min(most, Math.max(least, value)) : usual;
  return {
    ratio: isText(ratio) ? ratio : USUAL.ratio,
    resolution: isText(resolution) ? resolution : USUAL.resolution,
    duration: Math.round(within(duration, 1, MAX_SECONDS, USUAL.duration)),
    enableAudio: isBoolean(enableAudio) ? enableAudio : USUAL.enableAudio,
    aspectRatio: isText(aspectRatio) ? aspectRatio : USUAL.aspectRatio,
    ipAdapterWeight: within(ipAdapterWeight, 0, 1, USUAL.ipAdapterWeight),
  };
}

/**
 * The type that the user has chosen goes before the proposed one, and both pass through
 * proposedType.
 */
const typeIn = ({ nodeType, summary }: CanvasIntent, { type }: IntentEdits): ProposedType =>
  proposedType(type ?? nodeType, summary);
const isWritten = (type: ProposedType) => type === 'text' || type === 'script';

/** What the card begins with, under whichever name it came: the user's own words, once he has written some. */
export function proposedWords(intent: CanvasIntent, edits: IntentEdits = {}): string {
  const names = ['nodeText', 'prompt'] as const;
  // The name that fits the type is tried first, but the other one still counts: a text card
  // proposed with only a prompt begins with that prompt.
  const order = isWritten(typeIn(intent, edits)) ? names : names.toReversed();
  // An edit counts even when it is empty, so a field that the user has cleared stays cleared. From
  // the intent, by contrast, only a text that isn't empty is taken.
  const written = order.map((name) => edits[name]).find(isText);
  return written ?? order.map((name) => intent[name]).find(isNonEmptyText) ?? '';
}

/** Nothing for what leaves no choice. */
export function intentConfirmationParams(intent: CanvasIntent, edits: IntentEdits = {}): ConfirmationParam[] {
  // Shows what the user has already written under this key, or else what was proposed.
  const textOr = (key: string, given = '') => (isText(edits[key]) ? edits[key] : given);
  if (intent.kind === SPLIT_SCRIPT) {
    if (!isText(intent.prompt)) return [];
    return [{ key: 'prompt', label: '拆镜要求', kind: 'multiline', value: textOr('prompt', intent.prompt) }];
  }
  if (intent.kind !== ADD_NODE) return [];
  // The type is worked out with the edits, so choosing another one changes which fields come back
  // the next time.
  const type = typeIn(intent, edits);
  const settings = settingsFrom(edits);
  const always: ConfirmationParam[] = [
    {
      key: 'type',
      label: '节点类型',
      kind: 'enum',
      appearance: 'inline',
      options: TYPE_OPTIONS,
      value: type,
    },
    { key: 'title', label: '标题', kind: 'text', value: textOr('title', intent.title) },
  ];
  const value = proposedWords(intent, edits);
  if (isWritten(type)) return [...always, { key: 'nodeText', label: '内容', kind: 'multiline', value }];
  // An audio card shows no field for its words, yet applyIntentConfirmation still hands them on.
  if (type === 'audio') return always;
  const words: ConfirmationParam = { key: 'prompt', label: '提示词', kind: 'multiline', value };
  return [...always, words, ...(type === 'video' ? filmParams(settings) : pictureParams(settings))];
}

/**
 * The keys here must match those that dataFrom reads through settingsFrom. The bounds of the
 * duration are the ones that settingsFrom clamps to.
 */
const filmParams = ({ ratio, resolution, duration, enableAudio }: Settings): ConfirmationParam[] => [
  { key: 'ratio', label: '画幅', kind: 'enum', appearance: 'popover', options: RATIOS, value: ratio },
  {
    key: 'resolution',
    label: '分辨率',
    kind: 'enum',
    appearance: 'popover',
    options: RESOLUTIONS,
    value: resolution,
  },
  {
    key: 'duration',
    label: '时长',
    kind: 'number',
    min: 1,
    max: MAX_SECONDS,
    step: 1,
    suffix: 's',
    value: duration,
  },
  {
    key: 'enableAudio',
    label: '音画同步',
    kind: 'boolean',
    onLabel: '开',
    offLabel: '关',
    value: enableAudio,
  },
];

/**
 * A picture has its format under aspectRatio, a film under ratio, so a choice made for one doesn't
 * carry over when the type is changed.
 */
const pictureParams = ({ aspectRatio, ipAdapterWeight }: Settings): ConfirmationParam[] => [
  {
    key: 'aspectRatio',
    label: '画幅',
    kind: 'enum',
    appearance: 'popover',
    presentation: 'chip',
    hint: '成片画幅比例，决定构图与后续分镜的画面一致性',
    options: RATIOS,
    value: aspectRatio,
  },
  {
    key: 'ipAdapterWeight',
    label: '图像参考权重',
    kind: 'number',
    presentation: 'chip',
    hint: '参考图对生成结果的影响强度：0 完全忽略参考，1 完全贴合参考',
    min: 0,
    max: 1,
    step: 0.05,
    format: 'decimal2',
    value: ipAdapterWeight,
  },
];

/** As the user has agreed to it. */
export function applyIntentConfirmation(intent: CanvasIntent, edits: IntentEdits = {}): CanvasIntent {
  const { title, prompt } = edits;
  // For a kind other than ADD_NODE this is the whole result: title and prompt as edited, the rest
  // as proposed.
  const named = {
    ...intent,
    ...(isText(title) && { title }),
    ...(isText(prompt) && { prompt }),
  };
  if (intent.kind !== ADD_NODE) return named;
  const type = typeIn(intent, edits);
  const nodeData = dataFrom(type, edits);
  const words = proposedWords(intent, edits);
  // The words go under both names, so it doesn't matter which one is read later. What the form
  // showed, usual values included, goes before the same keys of the proposed data; other keys
  // there stay.
  return {
    ...named,
    nodeType: type,
    nodeText: words,
    prompt: words,
    ...(nodeData && { nodeData: { ...intent.nodeData, ...nodeData } }),
  };
}

function dataFrom(type: ProposedType, edits: IntentEdits): JsonObject | undefined {
  const { ratio, resolution, duration, enableAudio, aspectRatio, ipAdapterWeight } = settingsFrom(edits);
  if (type === 'image') return { aspectRatio, ipAdapterWeight };
  if (type !== 'video') return undefined;
  // Following the model means that the key resolution is absent, as spreading false adds nothing.
  const size = resolution !== OF_MODEL && { resolution };
  // A film of 5 seconds gets duration 5 and endTime 5.
  return { ratio, ...size, duration, endTime: duration, enableAudio };
}
