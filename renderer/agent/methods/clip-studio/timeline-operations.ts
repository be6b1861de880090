// What an agent can do on a timeline, one row for each: what it needs to be told, and what it does.
import { failure } from '../../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isNonBlank,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import { finiteTimelineNumber as finite } from '../../../../config/contracts/media/clip-caption-presentation.ts';
import type { DezuDezuruTimeline } from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { frameOf } from '../../../../config/contracts/plugins/clip-project/editor-records.ts';
import { COMPACT_KEY } from '../../../../config/contracts/plugins/clip-project/track-identity.ts';
import {
  addClip,
  clipNamed,
  type EditIdentity,
  endOf,
  endsIn,
  ensureTrack,
  type FoundClip,
  freeTrack,
  isLocked,
  newId,
  pieceOf,
  removeRange,
} from './timeline.ts';

export interface MediaSource {
  readonly assetId: string;
  readonly aliases: readonly string[];
  readonly name: string;
  readonly path: string;
  readonly type: 'video' | 'audio' | 'image';
  readonly duration: number;
}

export interface EditContext {
  readonly identity: EditIdentity;
  /** Media that cards of the canvas show. */
  readonly sources: readonly MediaSource[];
}

type Effect = (state: DezuDezuruTimeline, operation: JsonObject, context: EditContext) => void;

interface Row {
  /** Of each list at least one. */
  readonly needs: readonly (readonly string[])[];
  readonly apply: Effect;
}

const LEAST_DURATION = 0.01;
const TOUCHING = 0.001;
const TRANSITIONS: Readonly<Record<string, string>> = {
  ...Object.fromEntries(
    ['crossfade', 'dip_black', 'dip_white', 'wipe', 'slide', 'zoom', 'push', 'whip'].map((kind) => [
      kind,
      kind,
    ]),
  ),
  dipToBlack: 'dip_black',
  dipToWhite: 'dip_white',
};
export const MAX_OPERATIONS = 50;

function clip(state: DezuDezuruTimeline, reference: unknown): FoundClip {
  const found = clipNamed(state, reference);
  if (!found) throw failure('CLIP_NOT_FOUND', { text: `no clip is called ${reference}` });
  if (isLocked(state, found.key)) throw failure('TRACK_LOCKED', { text: `track ${found.key} is locked` });
  return found;
}

function change(state: DezuDezuruTimeline, { key, index }: FoundClip, patch: JsonObject): void {
  const clips = state.tracks[key]!;
  clips[index] = { ...clips[index], ...patch };
}

function trackFor(state: DezuDezuruTimeline, { trackId }: JsonObject, letter: string): string {
  if (isText(trackId)) {
    const key = trackId.toLowerCase();
    if (!COMPACT_KEY.test(key)) throw failure('TRACK_NOT_FOUND', { text: `no track is called ${trackId}` });
    return key;
  }
  return Object.keys(state.tracks).find((key) => key.startsWith(letter)) ?? `${letter}1`;
}

/** All of them where none is named. */
function tracksNamed(state: DezuDezuruTimeline, ids: unknown): string[] {
  const named = listOf(ids)
    .filter(isText)
    .map((key) => key.toLowerCase());
  return named.length > 0 ? named : Object.keys(state.tracks);
}

const lengthOf = (operation: JsonObject, otherwise: number): number =>
  Math.max(LEAST_DURATION, finite(operation.durationSec, otherwise));

const editClip =
  (patchOf: (found: JsonObject, operation: JsonObject, state: DezuDezuruTimeline) => JsonObject): Effect =>
  (state, operation) => {
    const found = clip(state, operation.clipId);
    change(state, found, patchOf(found.clip, operation, state));
  };

const dropClips = (state: DezuDezuruTimeline, ids: readonly unknown[]): void => {
  for (const { key, clip: gone } of ids.map((id) => clip(state, id))) {
    state.tracks[key] = state.tracks[key]!.filter((each) => each.id !== gone.id);
    state.transitions = listOf(state.transitions)
      .filter(isObject)
      .filter(({ clipAId, clipBId }) => clipAId !== gone.id && clipBId !== gone.id);
  }
};

const CLIP = [['clipId']];

export const TIMELINE_OPERATIONS: Readonly<Record<string, Row>> = Object.freeze({
  import_media: {
    needs: [['assetId', 'mediaId']],
    apply(state, operation, { identity, sources }) {
      const { assetId, mediaId, addToTimeline, atSec, sourceInSec, sourceOutSec } = operation;
      const source = sources.find(({ aliases }) => aliases.includes(String(assetId)));
      const known = state.mediaLibrary.find((each) =>
        source ? each.assetId === source.assetId : each.id === mediaId || each.assetId === assetId,
      );
      if (!source && !known)
        throw failure('MEDIA_NOT_FOUND', { text: `no card shows ${assetId ?? mediaId}` });
      const media = known ?? {
        id: `media_${source!.assetId.replaceAll(/[^\w-]/g, '_')}`,
        name: source!.name,
        path: source!.path,
        assetId: source!.assetId,
        type: source!.type,
        duration: source!.duration,
        available: true,
      };
      if (!known) state.mediaLibrary.push(media);
      if (addToTimeline === false) return;
      const cropStart = finite(sourceInSec);
      const whole = finite(media.duration, 5) || 5;
      const duration = lengthOf(operation, finite(sourceOutSec, whole) - cropStart);
      const key = trackFor(state, operation, media.type === 'audio' ? 'a' : 'v');
      if (isLocked(state, key)) throw failure('TRACK_LOCKED', { text: `track ${key} is locked` });
      const end = Math.max(0, ...ensureTrack(state, key).map(endOf));
      const { id, name, path, type } = media as Record<string, string>;
      const start = finite(atSec, end);
      addClip(state, key, { title: name!, start, duration, cropStart, path, type, mediaId: id }, identity);
    },
  },
  add_track: {
    needs: [['kind']],
    apply(state, { kind, title }) {
      const key = freeTrack(state, kind);
      ensureTrack(state, key);
      if (isNonBlank(title)) objectOf(state.trackNames)[key] = title;
    },
  },
  delete_track: {
    needs: [['trackId']],
    apply(state, operation) {
      const key = trackFor(state, operation, '');
      if (!state.tracks[key]) throw failure('TRACK_NOT_FOUND', { text: `no track is called ${key}` });
      dropClips(
        state,
        state.tracks[key].map(({ id }) => id),
      );
      delete state.tracks[key];
    },
  },
  move_clip: {
    needs: [['clipId'], ['toSec', 'trackId', 'offsetSec']],
    apply(state, operation) {
      const found = clip(state, operation.clipId);
      const key = isText(operation.trackId) ? trackFor(state, operation, '') : found.key;
      if (key[0] !== found.key[0]) throw failure('TRACK_KIND_DIFFERS', { text: `${key} takes other clips` });
      if (isLocked(state, key)) throw failure('TRACK_LOCKED', { text: `track ${key} is locked` });
      const start = finite(operation.toSec, finite(found.clip.startTime) + finite(operation.offsetSec));
      const moved = { ...found.clip, startTime: Math.max(0, start), track: key.toUpperCase() };
      state.tracks[found.key] = state.tracks[found.key]!.filter(({ id }) => id !== found.clip.id);
      ensureTrack(state, key).push(moved);
      state.tracks[key]!.sort((one, other) => finite(one.startTime) - finite(other.startTime));
    },
  },
  trim_clip: {
    needs: [['clipId'], ['newStartSec', 'newEndSec', 'durationSec']],
    apply: editClip((found, { newStartSec, newEndSec, durationSec }) => {
      const from = Math.max(0, finite(newStartSec, finite(found.startTime)));
      const to = finite(newEndSec, durationSec === undefined ? endOf(found) : from + finite(durationSec));
      if (to - from < LEAST_DURATION)
        throw failure('CLIP_TOO_SHORT', { text: 'nothing of the clip would be left' });
      const piece = pieceOf(found, from, to);
      if (finite(piece.cropStart) < 0) throw failure('CLIP_SOURCE_ENDS', { text: 'its medium begins later' });
      return piece;
    }),
  },
  split_clip: {
    needs: [['clipId'], ['atSec']],
    apply(state, { clipId, atSec }, { identity }) {
      const { key, index, clip: found } = clip(state, clipId);
      const at = finite(atSec);
      if (at <= finite(found.startTime) || at >= endOf(found)) {
        throw failure('SPLIT_OUTSIDE_CLIP', { text: 'atSec lies outside of the clip' });
      }
      const tail = { ...pieceOf(found, at, endOf(found)), id: newId(String(found.id), identity) };
      endsIn(state, found, tail);
      state.tracks[key]!.splice(index, 1, pieceOf(found, finite(found.startTime), at), tail);
    },
  },
  delete_clip: {
    needs: [['clipId', 'clipIds']],
    apply: (state, { clipId, clipIds }) =>
      dropClips(state, clipId === undefined ? listOf(clipIds) : [clipId]),
  },
  delete_range: {
    needs: [['fromSec'], ['toSec']],
    apply(state, { fromSec, toSec, trackIds, trackId }, { identity }) {
      const [from, to] = [finite(fromSec), finite(toSec)];
      if (to <= from) throw failure('RANGE_INVALID', { text: 'toSec must come after fromSec' });
      removeRange(state, tracksNamed(state, [...listOf(trackIds), trackId]), [from, to], identity);
    },
  },
  /** Its ranges come from the analysis of the sound, in seconds of the medium. Whatever lies beside the clip stays beside it. */
  cut_silences: {
    needs: CLIP,
    apply(state, { clipId, ranges, trackIds }, { identity }) {
      const { clip: found } = clip(state, clipId);
      const speed = finite(found.speed, 1);
      const onTimeline = (source: unknown) =>
        finite(found.startTime) + (finite(source) - finite(found.cropStart)) / speed;
      const keys = tracksNamed(state, trackIds);
      // From the end on, so that earlier ones stay where they are.
      for (const { fromSec, toSec } of listOf(ranges).filter(isObject).toReversed()) {
        removeRange(state, keys, [onTimeline(fromSec), onTimeline(toSec)], identity);
      }
    },
  },
  set_speed: {
    needs: [['clipId'], ['speed']],
    apply: editClip((found, { speed }) => {
      const source = finite(found.cropEnd) - finite(found.cropStart);
      return { speed, duration: Math.max(LEAST_DURATION, source / finite(speed, 1)) };
    }),
  },
  set_volume: { needs: [['clipId'], ['volume']], apply: editClip((_, { volume }) => ({ volume })) },
  add_transition: {
    needs: [['clipAId'], ['clipBId'], ['kind']],
    apply(state, { clipAId, clipBId, kind, durationSec }, { identity }) {
      const type = TRANSITIONS[String(kind)];
      if (!type)
        throw failure('TRANSITION_UNKNOWN', { text: `kind must be one of ${Object.keys(TRANSITIONS)}` });
      const [first, second] = [clip(state, clipAId), clip(state, clipBId)] as const;
      const apart = Math.abs(finite(second.clip.startTime) - endOf(first.clip));
      if (first.key !== second.key || apart > TOUCHING) {
        throw failure('CLIPS_APART', { text: 'a transition needs two clips of one track that touch' });
      }
      const [from, to] = [first.clip.id, second.clip.id];
      const others = listOf(state.transitions)
        .filter(isObject)
        .filter((each) => each.clipAId !== from || each.clipBId !== to);
      const duration = Math.max(LEAST_DURATION, finite(durationSec, 0.5));
      const added = { id: newId('transition', identity), clipAId: from, clipBId: to, type, duration };
      state.transitions = [...others, added];
    },
  },
  remove_transition: {
    needs: [['clipAId', 'clipBId']],
    apply(state, { clipAId, clipBId }) {
      const isMeant = (each: JsonObject) =>
        (clipAId === undefined || each.clipAId === clip(state, clipAId).clip.id) &&
        (clipBId === undefined || each.clipBId === clip(state, clipBId).clip.id);
      state.transitions = listOf(state.transitions)
        .filter(isObject)
        .filter((each) => !isMeant(each));
    },
  },
  add_text: {
    needs: [['text'], ['atSec']],
    apply(state, operation, { identity }) {
      const subtitle = String(operation.text);
      const key = trackFor(state, operation, 't');
      const source = {
        title: subtitle,
        subtitle,
        start: finite(operation.atSec),
        duration: lengthOf(operation, 3),
      };
      const added = addClip(state, key, source, identity);
      if (isObject(operation.style)) added.subtitleStyle = operation.style;
    },
  },
  set_text: {
    needs: [['clipId'], ['text']],
    apply: editClip((_, { text }) => ({ subtitle: text, title: text })),
  },
  set_subtitle_style: {
    needs: [['clipId'], ['style']],
    apply: editClip((found, { style }) => ({
      subtitleStyle: { ...objectOf(found.subtitleStyle), ...objectOf(style) },
    })),
  },
  remove_text_clip: {
    needs: CLIP,
    apply(state, { clipId }) {
      if (!clip(state, clipId).key.startsWith('t'))
        throw failure('CLIP_NOT_FOUND', { text: 'it is no caption' });
      dropClips(state, [clipId]);
    },
  },
  set_transform: {
    needs: [['clipId'], ['transform']],
    apply: editClip((found, { transform }, state) => ({
      layerTransform: {
        x: 0,
        y: 0,
        ...frameOf(objectOf(state.brevloProject)),
        ...objectOf(found.layerTransform),
        ...objectOf(transform),
      },
    })),
  },
  fit_video: {
    needs: CLIP,
    apply: editClip((found, _, state) => ({
      layerTransform: {
        ...objectOf(found.layerTransform),
        x: 0,
        y: 0,
        ...frameOf(objectOf(state.brevloProject)),
        fitMode: 'cover',
      },
    })),
  },
  set_color_grading: {
    needs: [['clipId'], ['params']],
    apply: editClip((found, { params }) => {
      const others = listOf(found.effects).filter((each) => objectOf(each).type !== 'color_grading');
      return { effects: [...others, { type: 'color_grading', enabled: true, amount: 1, params }] };
    }),
  },
  add_marker: {
    needs: [['atSec']],
    apply(state, { atSec, label = '', color }, { identity }) {
      const marker = {
        id: newId('marker', identity),
        time: finite(atSec),
        label,
        ...(color !== undefined && { color }),
      };
      state.markers = [...listOf(state.markers), marker];
    },
  },
  remove_marker: {
    needs: [['label', 'atSec']],
    apply(state, { label, atSec }) {
      const isMeant = (marker: JsonObject) =>
        label === undefined ? marker.time === atSec : marker.label === label;
      state.markers = listOf(state.markers)
        .filter(isObject)
        .filter((marker) => !isMeant(marker));
    },
  },
});

export const operationName = ({ op, type }: JsonObject): string => String(op ?? type ?? 'unknown');

export function timelineFaults(operations: unknown): string[] {
  const list = listOf(operations);
  if (list.length < 1 || list.length > MAX_OPERATIONS) return [`operations must be 1 to ${MAX_OPERATIONS}`];
  return list.flatMap((given, index) => {
    const operation = objectOf(given);
    const name = operationName(operation);
    const row = Object.hasOwn(TIMELINE_OPERATIONS, name) ? TIMELINE_OPERATIONS[name] : undefined;
    if (!row) {
      const known = Object.keys(TIMELINE_OPERATIONS).join(', ');
      return [`timeline[${index}] 不支持 operation ${name}; use one of ${known}`];
    }
    const missing = row.needs.filter((names) => names.every((field) => operation[field] === undefined));
    const isPositive =
      operation.speed === undefined || (isFiniteNumber(operation.speed) && operation.speed > 0);
    return [
      ...missing.map((names) => `timeline[${index}] ${name} needs ${names.join(' or ')}`),
      ...(isPositive ? [] : [`timeline[${index}] speed must be above 0`]),
    ];
  });
}
