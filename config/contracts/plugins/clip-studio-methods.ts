// The methods of the clip editor, in the order in which agents are told of them.
import {
  above,
  atLeast,
  closed,
  described,
  either,
  filledText,
  flag,
  list,
  number,
  type Of,
  object,
  oneOf,
  optional,
  textUpTo,
  wholeBetween,
} from '../schema.ts';
import { pluginMethod, surfaceNodeId } from './method-table.ts';

/**
 * Zero passes and a negative number doesn't. That is why offsetSec is declared as a plain number
 * instead: a clip moved to an earlier time needs a negative offset.
 */
const seconds = optional(atLeast(0));
/**
 * From 1 to 120 characters, so an empty id is refused. This required form serves as the member of
 * lists; the optional one below serves single fields.
 */
const id = textUpTo(120, 1);
const some = optional(id);
/**
 * Both forms of project.snapshot share this, so their limits can't drift apart.
 */
const maxDim = optional(wholeBetween(160, 2048));
/**
 * Without a second argument the empty text passes, as it does for text, title, label and color.
 * Where emptiness would name nothing, as with path or kind, a least length of 1 is given.
 */
const upTo = (most: number, least = 0) => optional(textUpTo(most, least));

/**
 * This is prose for agents, joined into the description of the field type, and nothing is checked
 * by it. A range told here may be narrower than the schema: speed is told as 0.1 to 20, while EDIT
 * takes any number above 0. A new operation needs its line here and its fields in EDIT.
 */
const OPERATIONS = [
  'import_media {assetId, atSec?, sourceInSec?, sourceOutSec?, addToTimeline?}, where assetId names an asset, or a card as "node:" and its id; without atSec it comes last, and over what lies there already it gets a track of its own',
  'add_track {kind: video, audio or text}',
  'delete_track {trackId}',
  'move_clip {clipId, toSec or offsetSec or trackId}',
  'trim_clip {clipId, newStartSec or newEndSec or durationSec}; on the lowest video track what comes later moves along',
  'split_clip {clipId, atSec}',
  'delete_clip {clipId or clipIds}, which leaves a gap',
  'delete_range {fromSec, toSec, trackIds?, affectAudio?}, which closes the gap; a sound that runs through it to the end of the film, as music does, plays on',
  'cut_silences {clipId, thresholdDb?, minSilenceSec?, padSec?, trackIds?}, which cuts the pauses out of that recording: captions stay with its words, music plays on uncut, and pictures that it is only heard over stay as they are; trackIds names tracks with what was recorded together with it, such as a second microphone, to be cut alike',
  'set_speed {clipId, speed: 0.1 to 20}; what comes later moves along as after trim_clip',
  'set_volume {clipId, volume?: 0 to 2, quieterUnderSpeech?}; with the latter music is quieter while somebody speaks',
  'add_transition {clipAId, clipBId, kind, durationSec?} between clips that touch; kind: crossfade, dip_black, dip_white, wipe, slide, zoom, push or whip',
  'remove_transition {clipAId or clipBId}',
  'add_text {text, atSec, durationSec?, style?}, a caption at the bottom; a title has the style {position: "center", fontSizePx: 96}',
  'set_text {clipId, text}',
  'set_subtitle_style {clipId, style: {fontSizePx, position, fontFamily, color}}',
  'remove_text_clip {clipId}',
  'set_transform {clipId, transform: {x, y, width, height, fitMode}} in pixels of the frame',
  'fit_video {clipId}',
  'set_color_grading {clipId, params: numbers for any of brightness, contrast, saturation, temperature, tint, hue}',
  'set_effect {clipId, effectId: its kind, such as blur, sharpen, vignette, grain, glow, or fade-in and fade-out with their seconds as value, value?, params?}',
  'remove_effect {clipId, effectId}',
  'add_marker {atSec, label?, color?}',
  'remove_marker {label or atSec}',
];

/**
 * One flat shape serves all operations, so it can't tell which fields belong together: a
 * split_clip without atSec passes here. Even type is optional, because op may stand in its place.
 * Being closed, it refuses a field that isn't listed, and a field added here also enters
 * CLIP_OPERATION_FIELDS, which is read off its members.
 */
const EDIT = closed({
  type: described(upTo(60, 1), `What to do: ${OPERATIONS.join('; ')}.`),
  op: described(upTo(60, 1), 'Another name for type.'),
  trackId: some,
  trackIds: optional(list(id, 1, 50)),
  clipId: some,
  clipIds: optional(list(id, 1, 100)),
  trackItemId: described(some, 'Another name for clipId.'),
  clipAId: some,
  clipBId: some,
  mediaId: some,
  assetId: upTo(240, 1),
  path: upTo(4096, 1),
  effectId: some,
  kind: described(upTo(40, 1), 'Of a track or a transition.'),
  atSec: seconds,
  toSec: seconds,
  fromSec: seconds,
  sourceInSec: seconds,
  sourceOutSec: seconds,
  newStartSec: seconds,
  newEndSec: seconds,
  offsetSec: optional(number),
  durationSec: seconds,
  affectAudio: described(
    optional(flag),
    'Of delete_range: true cuts sounds that would play on, such as one narration for all of the film; false leaves the tracks of sounds as they are.',
  ),
  addToTimeline: optional(flag),
  thresholdDb: optional(number),
  minSilenceSec: seconds,
  padSec: seconds,
  text: upTo(4000),
  title: upTo(240),
  label: upTo(240),
  color: upTo(40),
  fontFamily: upTo(120, 1),
  style: optional(object),
  transform: optional(object),
  params: optional(object),
  value: optional(number),
  speed: optional(above(0)),
  volume: optional(atLeast(0)),
  quieterUnderSpeech: optional(flag),
});

/** The names by which an operation says what it changes; any other one is refused. */
export const CLIP_OPERATION_FIELDS: readonly string[] = Object.freeze(Object.keys(EDIT.members));

/**
 * Each bound is checked by itself: fromSec 8 with toSec 3 passes this schema.
 */
const READING = closed({
  surfaceNodeId,
  view: optional(oneOf('summary', 'tracks', 'clips', 'full')),
  trackId: some,
  clipId: some,
  fromSec: seconds,
  toSec: seconds,
});
export type TimelineReading = Of<typeof READING>;

/**
 * The range is the one that stepTimelineHistory checks again with its own limit, so both have to
 * change together: with only this one raised, 21 steps would pass here and be refused there. Left
 * out, steps counts as 1 there.
 */
const STEPS = closed({ action: oneOf('undo', 'redo'), steps: optional(wholeBetween(1, 20)), surfaceNodeId });
export type TimelineSteps = Of<typeof STEPS>;

/**
 * Width and height are optional and independent of each other here. That a film of pictures needs
 * both is only told in the description of project.export, since the schema sees ids and not what
 * the cards hold.
 */
const EXPORT = closed({
  surfaceNodeId,
  sourceNodeIds: described(optional(list(filledText, 1, 20)), 'Only where the canvas has no timeline yet.'),
  format: described(optional(oneOf('mp4', 'wav')), 'wav is the sound alone.'),
  width: optional(wholeBetween(144, 3840)),
  height: optional(wholeBetween(144, 3840)),
  fps: optional(wholeBetween(1, 60)),
});
export type TimelineExport = Of<typeof EXPORT>;

/**
 * The freeze holds for the list itself. Where a method has several forms, a call must fit one of
 * them whole: play together with toSec fits none, because toSec belongs to seek and loop, and a
 * snapshot can't mix times with fromSec. An edit needs 1 to 50 operations, so an empty list is
 * refused even with validateOnly. The diagnostics take no argument, not even a surfaceNodeId.
 */
export const CLIP_STUDIO_METHODS = Object.freeze([
  pluginMethod(
    'project.get',
    'Read the timeline of the clip editor: its tracks, clips, texts, media and markers.',
    READING,
  ),
  pluginMethod(
    'project.edit',
    'Change a film on the timeline of its clip editor by an ordered list of operations, all of them or none. What is imported joins that film: another one is begun by plugin.instantiate. With validateOnly nothing is written.',
    closed({
      surfaceNodeId,
      description: optional(textUpTo(240, 1)),
      operations: list(EDIT, 1, 50),
      validateOnly: optional(flag),
    }),
  ),
  pluginMethod(
    'project.view',
    'Seek, play or pause the preview of the open editor. Seeking takes toSec.',
    either(
      closed({ action: oneOf('seek'), toSec: atLeast(0), surfaceNodeId }),
      closed({ action: oneOf('play', 'pause'), surfaceNodeId }),
      closed({ action: oneOf('loop'), enabled: flag, fromSec: seconds, toSec: seconds, surfaceNodeId }),
    ),
  ),
  pluginMethod(
    'project.history',
    'Undo or redo changes of the timeline in the clip editor; canvas.history does it for the canvas.',
    STEPS,
  ),
  pluginMethod(
    'project.snapshot',
    'Render bounded composited frames. Name either times, or a stretch with fromSec, toSec and count.',
    either(
      closed({ times: list(atLeast(0), 1, 12), maxDim, surfaceNodeId }),
      closed({
        fromSec: seconds,
        toSec: seconds,
        count: optional(wholeBetween(1, 12)),
        maxDim,
        surfaceNodeId,
      }),
    ),
  ),
  pluginMethod(
    'project.diagnostics',
    'Look for gaps, overlaps, missing media, tiny clips and misplaced captions on the timeline.',
    closed({}),
  ),
  pluginMethod(
    'project.export',
    'Make the finished film of the timeline, or its sound alone, and add it to the canvas. Where there is no timeline yet, sourceNodeIds names the cards whose media are put behind each other. A film of pictures alone needs width and height.',
    EXPORT,
  ),
]);
