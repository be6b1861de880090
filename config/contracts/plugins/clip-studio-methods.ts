// The methods of the clip editor, in the order in which agents are told of them.
import type { JsonObject } from '../json-values.ts';
import {
  choice,
  closed,
  described,
  flag,
  listed,
  pluginMethod,
  surfaceNodeId,
  text,
  whole,
} from './method-table.ts';

const seconds: JsonObject = { type: 'number', minimum: 0 };
const id = text(120, 1);
const maxDim = whole(160, 2048);

const OPERATIONS = [
  'import_media {assetId, atSec?, sourceInSec?, sourceOutSec?, addToTimeline?}, where assetId names an asset, or a card as "node:" and its id',
  'add_track {kind: video, audio or text}',
  'delete_track {trackId}',
  'move_clip {clipId, toSec or offsetSec or trackId}',
  'trim_clip {clipId, newStartSec or newEndSec or durationSec}; on the lowest video track what comes later moves along',
  'split_clip {clipId, atSec}',
  'delete_clip {clipId or clipIds}, which leaves a gap',
  'delete_range {fromSec, toSec, trackIds?, affectAudio?}, which closes the gap',
  'cut_silences {clipId, thresholdDb?, minSilenceSec?, padSec?, trackIds?, affectAudio?}',
  'set_speed {clipId, speed: 0.1 to 20}; what comes later moves along as after trim_clip',
  'set_volume {clipId, volume: 0 to 2}',
  'add_transition {clipAId, clipBId, kind, durationSec?} between clips that touch; kind: crossfade, dip_black, dip_white, wipe, slide, zoom, push or whip',
  'remove_transition {clipAId or clipBId}',
  'add_text {text, atSec, durationSec?, style?}',
  'set_text {clipId, text}',
  'set_subtitle_style {clipId, style: {fontSizePx, position, fontFamily, color}}',
  'remove_text_clip {clipId}',
  'set_transform {clipId, transform: {x, y, width, height, fitMode}} in pixels of the frame',
  'fit_video {clipId}',
  'set_color_grading {clipId, params: numbers for any of brightness, contrast, saturation, temperature, tint, hue}',
  'set_effect {clipId, effectId: its kind, such as blur, sharpen, vignette, grain or glow, value?, params?}',
  'remove_effect {clipId, effectId}',
  'add_marker {atSec, label?, color?}',
  'remove_marker {label or atSec}',
];

const EDIT_FIELDS = {
  type: described(text(60, 1), `What to do: ${OPERATIONS.join('; ')}.`),
  op: described(text(60, 1), 'Another name for type.'),
  trackId: id,
  trackIds: listed(id, 1, 50),
  clipId: id,
  clipIds: listed(id, 1, 100),
  trackItemId: described(id, 'Another name for clipId.'),
  clipAId: id,
  clipBId: id,
  mediaId: id,
  assetId: text(240, 1),
  path: text(4096, 1),
  effectId: id,
  kind: described(text(40, 1), 'Of a track or a transition.'),
  atSec: seconds,
  toSec: seconds,
  fromSec: seconds,
  sourceInSec: seconds,
  sourceOutSec: seconds,
  newStartSec: seconds,
  newEndSec: seconds,
  offsetSec: { type: 'number' },
  durationSec: seconds,
  affectAudio: described(flag, 'False leaves the tracks of sounds as they are.'),
  addToTimeline: flag,
  thresholdDb: { type: 'number' },
  minSilenceSec: seconds,
  padSec: seconds,
  text: text(4000),
  title: text(240),
  label: text(240),
  color: text(40),
  fontFamily: text(120, 1),
  style: { type: 'object' },
  transform: { type: 'object' },
  params: { type: 'object' },
  value: { type: 'number' },
  speed: { type: 'number', exclusiveMinimum: 0 },
  volume: { type: 'number', minimum: 0 },
};

/** The names by which an operation says what it changes; any other one is refused. */
export const CLIP_OPERATION_FIELDS: readonly string[] = Object.freeze(Object.keys(EDIT_FIELDS));
const EDIT = closed(EDIT_FIELDS);

export const CLIP_STUDIO_METHODS = Object.freeze([
  pluginMethod(
    'project.get',
    'Read the authoritative edit project with bounded summary, tracks, clips, text overlays, media identities, markers, playhead, and duration.',
    closed({
      surfaceNodeId,
      view: choice('summary', 'tracks', 'clips', 'full'),
      trackId: id,
      clipId: id,
      fromSec: seconds,
      toSec: seconds,
    }),
  ),
  pluginMethod(
    'project.edit',
    'Validate or atomically apply one ordered edit batch. Params require a non-empty description and operations array. Public operation field names are described in the operations item schema; unknown aliases such as startSec or sourceOutSec fail closed.',
    closed(
      { surfaceNodeId, description: text(240, 1), operations: listed(EDIT, 1, 50), validateOnly: flag },
      'description',
      'operations',
    ),
  ),
  pluginMethod(
    'project.view',
    'Seek, play, pause, or loop the real mounted preview. Seek params are {action:"seek",toSec:number}; do not use timeSec.',
    {
      oneOf: [
        closed({ action: choice('seek'), toSec: seconds, surfaceNodeId }, 'action', 'toSec'),
        closed({ action: choice('play', 'pause'), surfaceNodeId }, 'action'),
        closed(
          { action: choice('loop'), enabled: flag, fromSec: seconds, toSec: seconds, surfaceNodeId },
          'action',
          'enabled',
        ),
      ],
    },
  ),
  pluginMethod(
    'project.history',
    'Move the mounted edit-session undo or redo history by a bounded number of steps.',
    closed({ action: choice('undo', 'redo'), steps: whole(1, 20), surfaceNodeId }, 'action'),
  ),
  pluginMethod(
    'project.snapshot',
    'Render bounded composited frames. Use params {times:[number],maxDim?:number}, or {fromSec?,toSec?,count?,maxDim?}; unknown names such as timeSec, timesSec, sampleTimes, and atSec are invalid.',
    {
      oneOf: [
        closed({ times: listed(seconds, 1, 12), maxDim, surfaceNodeId }, 'times'),
        closed({ fromSec: seconds, toSec: seconds, count: whole(1, 12), maxDim, surfaceNodeId }),
      ],
    },
  ),
  pluginMethod(
    'project.diagnostics',
    'Run read-only timeline checks for gaps, overlaps, missing media, caption conflicts, out-of-range captions, tiny clips, and empty tracks. Params must be {}.',
    closed({}),
  ),
  pluginMethod(
    'project.export',
    'Render the chosen Dezu Dezuru timeline to MP4 and add the verified output to the current canvas. If no timeline exists, provide the intended project media sourceNodeIds to create one and export it.',
    closed({
      surfaceNodeId,
      sourceNodeIds: described(
        listed(text(undefined, 1), 1, 20),
        'Existing ready media nodes for this output, only when the current canvas has no Dezu Dezuru timeline.',
      ),
      width: whole(144, 3840),
      height: whole(144, 3840),
      fps: whole(1, 60),
    }),
  ),
]);
