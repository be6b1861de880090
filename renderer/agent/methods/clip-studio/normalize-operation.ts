// An operation may be written in several ways. Whoever carries it out reads one.
import {
  isBoolean,
  isFiniteNumber,
  isObject,
  isText,
  type JsonObject,
  listOf,
  withoutAbsent,
} from '../../../../config/contracts/json-values.ts';

export interface SourceRange {
  readonly fromSec: number;
  readonly toSec: number;
}

/** Times stand here as they were given, and are read where they are used. */
export interface TimelineOperation extends JsonObject {
  readonly op: string;
  readonly track?: string;
  readonly trackIds: readonly string[];
  readonly clipIds: readonly string[];
  /** The clip that it is about; empty where it names none. */
  readonly trackItemId: string;
  readonly clipBId?: string;
  readonly effectId?: string;
  readonly mediaId?: string;
  readonly assetId?: string;
  readonly path?: string;
  readonly affectAudio?: boolean;
  /**
   * Only an explicit false turns this off: a missing value, null or the text 'false' all count as
   * true.
   */
  readonly addToTimeline: boolean;
  /** Of a transition. */
  readonly kind?: string;
  readonly maskKind?: string;
  readonly trackKind?: string;
  readonly mediaType?: string;
  readonly ranges: readonly SourceRange[];
}

const TRANSITION_KINDS = [
  'crossfade',
  'wipe',
  'slide',
  'zoom',
  'push',
  'whip',
  'cut',
  'dip_black',
  'dip_white',
] as const;
/**
 * Names outside the list of transitions that still stand for one of its kinds: 'dipToBlack' is
 * read as 'dip_black'. The lookup asks for own keys only, since a kind such as 'constructor' would
 * otherwise find what every object inherits.
 */
const DIPS: Readonly<Record<string, string>> = { dipToBlack: 'dip_black', dipToWhite: 'dip_white' };
const MASK_KINDS = ['rectangle', 'ellipse'];
const TRACK_KINDS = ['video', 'audio', 'text', 'image', 'graphic'];
const MEDIA_TYPES = ['audio', 'image', 'video'];

const text = (value: unknown): string | undefined => (isText(value) ? value : undefined);
const flag = (value: unknown): boolean | undefined => (isBoolean(value) ? value : undefined);
const number = (value: unknown): number | undefined => (isFiniteNumber(value) ? value : undefined);
/**
 * Compares strictly and without folding case, so 'Wipe' is not 'wipe' and gives undefined.
 */
const oneOf = (values: readonly string[], value: unknown): string | undefined =>
  values.find((each) => each === value);
/**
 * An entry that is not text is left out, and the others keep their order.
 */
const texts = (value: unknown): string[] => listOf(value).filter(isText);

/**
 * Falls back to 'unknown', so there is a word to show for an operation without a name;
 * normalizeTimelineOperation leaves an empty text there instead.
 */
export const operationName = ({ op, type }: JsonObject): string => String(op ?? type ?? 'unknown');

/**
 * The raw operation is spread first, so that the fields after it win and fields not listed still
 * come through. `??` passes over null and undefined only: a trackItemId of 5 hides a good clipId,
 * fails as text and ends as an empty id.
 */
export function normalizeTimelineOperation(operation: JsonObject): TimelineOperation {
  // One `kind` is tried against four lists, because its meaning depends on the operation. With
  // kind 'audio' both trackKind and mediaType become 'audio', while kind and maskKind become
  // undefined. A raw trackKind counts only where kind names no track.
  const { kind, trackKind } = operation;
  return withoutAbsent({
    ...operation,
    op: String(operation.op ?? operation.type ?? ''),
    track: text(operation.track ?? operation.trackId)?.toLowerCase(),
    trackIds: texts(operation.trackIds).map((key) => key.toLowerCase()),
    clipIds: texts(operation.clipIds),
    trackItemId: text(operation.trackItemId ?? operation.clipId ?? operation.clipAId) ?? '',
    clipBId: text(operation.clipBId),
    effectId: text(operation.effectId),
    keyframeId: text(operation.keyframeId),
    mediaId: text(operation.mediaId),
    assetId: text(operation.assetId),
    path: text(operation.path),
    fontFamily: text(operation.fontFamily),
    at: operation.at ?? operation.atSec,
    startTime: operation.startTime ?? operation.toSec,
    from: operation.fromSec,
    to: operation.toSec,
    trimStartTime: operation.newStartSec ?? operation.trimStartTime,
    trimEndTime: operation.newEndSec ?? operation.trimEndTime,
    offset: operation.offset ?? operation.offsetSec,
    duration: operation.duration ?? operation.durationSec,
    clipToRange: flag(operation.clipToRange),
    affectAudio: flag(operation.affectAudio),
    thresholdDb: number(operation.thresholdDb),
    minSilenceSec: number(operation.minSilenceSec),
    padSec: number(operation.padSec),
    addToTimeline: operation.addToTimeline !== false,
    kind:
      oneOf(TRANSITION_KINDS, kind) ?? (isText(kind) && Object.hasOwn(DIPS, kind) ? DIPS[kind] : undefined),
    maskKind: oneOf(MASK_KINDS, kind),
    trackKind: oneOf(TRACK_KINDS, kind) ?? oneOf(TRACK_KINDS, trackKind),
    mediaType: oneOf(MEDIA_TYPES, kind),
    ranges: listOf(operation.ranges).filter(isObject).flatMap(rangeOf),
  }) as TimelineOperation;
}

/**
 * Answers a list of one or none, so that flatMap drops a range it cannot read. Which end comes
 * first is not checked here.
 */
function rangeOf(range: JsonObject): SourceRange[] {
  // NaN takes the place of a missing end, because Number(null) is 0 and would turn a gap into a
  // cut from the start. Numbers written as text are read: '2.5' becomes 2.5.
  const [fromSec, toSec] = [Number(range.fromSec ?? Number.NaN), Number(range.toSec ?? Number.NaN)];
  return Number.isFinite(fromSec) && Number.isFinite(toSec) ? [{ fromSec, toSec }] : [];
}
