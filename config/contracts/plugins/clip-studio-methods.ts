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
  'import_media {assetId, atSec?, sourceInSec?, sourceOutSec?, addToTimeline?}',
  'add_track {kind: video, audio or text}',
  'delete_track {trackId}',
  'move_clip {clipId, toSec or offsetSec or trackId}',
  'trim_clip {clipId, newStartSec or newEndSec or durationSec}, which leaves a gap',
  'split_clip {clipId, atSec}',
  'delete_clip {clipId or clipIds}',
  'delete_range {fromSec, toSec, trackIds?}, which closes the gap',
  'cut_silences {clipId, thresholdDb?, minSilenceSec?, padSec?}',
  'set_speed {clipId, speed}',
  'set_volume {clipId, volume}',
  'add_transition {clipAId, clipBId, kind, durationSec?} between clips that touch; kind: crossfade, dip_black, dip_white, wipe, slide, zoom, push or whip',
  'remove_transition {clipAId or clipBId}',
  'add_text {text, atSec, durationSec?, style?}',
  'set_text {clipId, text}',
  'set_subtitle_style {clipId, style: {fontSizePx, position, fontFamily, color}}',
  'remove_text_clip {clipId}',
  'set_transform {clipId, transform: {x, y, width, height, opacity, rotationDeg}}',
  'fit_video {clipId}',
  'set_color_grading {clipId, params}',
  'add_marker {atSec, label?}',
  'remove_marker {label or atSec}',
];

/** The names by which an operation says what it changes; any other one is refused. */
const EDIT = closed(
  {
    op: described(text(60, 1), `What to do: ${OPERATIONS.join('; ')}.`),
    trackId: id,
    trackIds: listed(id, 1, 50),
    clipId: id,
    clipIds: listed(id, 1, 100),
    clipAId: id,
    clipBId: id,
    mediaId: id,
    assetId: text(240, 1),
    effectId: id,
    keyframeId: id,
    kind: described(text(40, 1), 'Of a track, a transition, a mask or a medium.'),
    atSec: seconds,
    toSec: seconds,
    fromSec: seconds,
    sourceInSec: seconds,
    sourceOutSec: seconds,
    newStartSec: seconds,
    newEndSec: seconds,
    offsetSec: { type: 'number' },
    durationSec: seconds,
    clipToRange: flag,
    affectAudio: flag,
    addToTimeline: flag,
    thresholdDb: { type: 'number' },
    minSilenceSec: seconds,
    padSec: seconds,
    text: text(4000),
    title: text(240),
    label: text(240),
    color: text(40),
    style: { type: 'object' },
    transform: { type: 'object' },
    params: { type: 'object' },
    value: {},
    speed: { type: 'number', exclusiveMinimum: 0 },
    volume: { type: 'number', minimum: 0 },
  },
  'op',
);

export const CLIP_STUDIO_METHODS = Object.freeze([
  pluginMethod(
    'project.get',
    'Read the authoritative edit project with bounded summary, tracks, clips, text overlays, media identities, markers, playhead, and duration.',
    false,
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
    true,
    closed(
      { surfaceNodeId, description: text(240, 1), operations: listed(EDIT, 1, 50), validateOnly: flag },
      'description',
      'operations',
    ),
  ),
  pluginMethod(
    'project.view',
    'Seek, play, pause, or loop the real mounted preview. Seek params are {action:"seek",toSec:number}; do not use timeSec.',
    false,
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
    true,
    closed({ action: choice('undo', 'redo'), steps: whole(1, 20), surfaceNodeId }, 'action'),
  ),
  pluginMethod(
    'project.snapshot',
    'Render bounded composited frames. Use params {times:[number],maxDim?:number}, or {fromSec?,toSec?,count?,maxDim?}; unknown names such as timeSec, timesSec, sampleTimes, and atSec are invalid.',
    false,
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
    false,
    closed({}),
  ),
  pluginMethod(
    'project.export',
    'Render the chosen Dezu Dezuru timeline to MP4 and add the verified output to the current canvas. If no timeline exists, provide the intended project media sourceNodeIds to create one and export it.',
    true,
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
