// What the tools for spoken dialogues and drawn films take, and how the stage is to be worked on.
import {
  AUDIO_DIALOGUE_LONGEST_MS,
  AUDIO_DIALOGUE_MAX_LINES,
  AUDIO_DIALOGUE_MAX_MONITOR_TEXT,
  AUDIO_DIALOGUE_MAX_PAUSE_MS,
  AUDIO_DIALOGUE_MAX_ROLES,
} from '../../../../config/contracts/media/dialogue-draft.ts';
import {
  ANY_OBJECT,
  closed,
  FLAG,
  list,
  NUMBER,
  numberIn,
  type Schema,
  text,
  whole,
} from '../parameter-schemas.ts';

/**
 * Limits for what a tool call may carry when it writes a spoken dialogue or orders a drawn film.
 * Small patterns and ranges come first and are built up into roles, lines and tracks, which the
 * dialogue document then gathers. The schemas look at one value at a time, so whether a line's
 * role or track exists in the same document is not settled here.
 */
const IDENTIFIER: Schema = { type: 'string', pattern: '^[A-Za-z0-9_-]{1,80}$' };
const COLOUR: Schema = { type: 'string', pattern: '^#[0-9a-fA-F]{6}$' };
const ASSET: Schema = { type: 'string', pattern: '^asset:[A-Za-z0-9._:-]{1,240}$' };
const MILLISECONDS = whole(0, AUDIO_DIALOGUE_LONGEST_MS);
/**
 * For maps whose keys the caller picks: the keys are free, but there are 32 entries at most and
 * each value must fit the given schema.
 */
const small = (values: Schema): Schema => ({
  type: 'object',
  maxProperties: 32,
  additionalProperties: values,
});

export const AUDIO_DIALOGUE_ROLE_SCHEMA = closed(
  { id: IDENTIFIER, name: text(32), voiceId: text(256), color: COLOUR, avatarAssetId: ASSET },
  ['id', 'name', 'voiceId'],
);

/**
 * No field is required, so an empty object passes. Values in audioControls have to be plain: a
 * nested object, a list or null is refused.
 */
const DELIVERY = closed({
  speed: NUMBER,
  pitch: NUMBER,
  duration: NUMBER,
  emotion: text(80),
  audioControls: { type: 'object', additionalProperties: { type: ['boolean', 'number', 'string'] } },
  voiceAdjustment: {
    ...ANY_OBJECT,
    description: 'Use the shared audio node voice adjustment controls. Omit unless needed.',
  },
});
/**
 * Unlike id, roleId may be the empty string, since its pattern starts at zero characters. A trim
 * needs both of its ends. "library:" with up to 248 characters after it comes to 256, the same
 * limit as a role's voiceId.
 */
export const AUDIO_DIALOGUE_LINE_SCHEMA = closed(
  {
    id: IDENTIFIER,
    roleId: { type: 'string', pattern: '^[A-Za-z0-9_-]{0,80}$' },
    text: text(AUDIO_DIALOGUE_MAX_MONITOR_TEXT),
    direction: text(300),
    pauseMs: whole(0, AUDIO_DIALOGUE_MAX_PAUSE_MS),
    trackId: IDENTIFIER,
    startMs: MILLISECONDS,
    provisionalMs: whole(100, AUDIO_DIALOGUE_LONGEST_MS),
    trim: closed({ startMs: MILLISECONDS, endMs: MILLISECONDS }, ['startMs', 'endMs']),
    gainDb: numberIn(-24, 12),
    fadeInMs: MILLISECONDS,
    fadeOutMs: MILLISECONDS,
    color: COLOUR,
    audioAssetId: ASSET,
    monitorOffset: whole(0, AUDIO_DIALOGUE_MAX_MONITOR_TEXT),
    cues: small(text(300)),
    cueRanges: small(closed({ start: MILLISECONDS, end: MILLISECONDS }, ['start', 'end'])),
    referenceVoiceIds: {
      ...list({ type: 'string', pattern: '^(?:connected|library:.{1,248})$' }, 8),
      uniqueItems: true,
    },
    delivery: DELIVERY,
  },
  ['id', 'roleId', 'text', 'direction', 'pauseMs'],
);

const TRACK = closed({ id: IDENTIFIER, label: text(32), height: whole(36, 420), manualHeight: FLAG }, [
  'id',
  'label',
  'height',
]);
export const AUDIO_DIALOGUE_DOCUMENT_SCHEMA = closed(
  {
    modelId: text(240),
    roles: list(AUDIO_DIALOGUE_ROLE_SCHEMA, AUDIO_DIALOGUE_MAX_ROLES),
    lines: list(AUDIO_DIALOGUE_LINE_SCHEMA, AUDIO_DIALOGUE_MAX_LINES),
    tracks: list(TRACK, AUDIO_DIALOGUE_MAX_LINES),
    palette: list(COLOUR, 32),
    monitorText: text(AUDIO_DIALOGUE_MAX_MONITOR_TEXT),
  },
  ['modelId', 'roles', 'lines'],
);
/**
 * Bare properties and required names, to be put into a schema by whoever uses them. The basis must
 * be 64 lowercase hex digits; capitals don't match. The freeze is shallow and doesn't reach the
 * nested objects.
 */
export const AUDIO_DIALOGUE_TARGET_PARAMS = Object.freeze({
  properties: {
    sourceNodeId: text(120, 1),
    expectedBasis: { type: 'string', pattern: '^[0-9a-f]{64}$' },
    validateOnly: FLAG,
  },
  required: ['sourceNodeId', 'expectedBasis'],
});

/**
 * Adds evenness to a whole range: 854 passes as a width, 855 doesn't.
 */
const even = (minimum: number, maximum: number): Schema => ({ ...whole(minimum, maximum), multipleOf: 2 });

/** The runtimes are those that draw the film. */
export const motionRenderInputSchema = (runtimes: readonly string[]): Schema =>
  closed(
    {
      sourceNodeId: text(120, 1),
      runtime: { type: 'string', enum: runtimes },
      title: text(100, 1),
      source: text(60_000, 1),
      expectedMotionProjectAssetId: text(120, 1),
      width: even(64, 1920),
      height: even(64, 1080),
      fps: whole(1, 60),
      duration: numberIn(0.1, 60),
    },
    ['sourceNodeId', 'runtime', 'title', 'source', 'width', 'height', 'fps', 'duration'],
  );
