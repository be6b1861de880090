// What an agent can do on a timeline, one row for each: what it needs to be told, and what it does.
import { failure } from '../../../../config/contracts/failure.ts';
import {
  isNonBlank,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import { finiteTimelineNumber as finite } from '../../../../config/contracts/media/clip-caption-presentation.ts';
import { withoutFade } from '../../../../config/contracts/plugins/clip-project/clip-effects.ts';
import {
  type DezuDezuruTimeline,
  endOfClips,
  type TimelineMediaEntry,
  type TimelineTransition,
  TOUCH,
} from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import {
  dropLooseTransitions,
  endOf,
  endsIn,
  ensureTrack,
  freeTrack,
  isLocked,
  newClip,
  newId,
  pieceOf,
  removeTimelineRange,
  trackNamed,
} from '../../../../config/contracts/plugins/clip-project/timeline-clips.ts';
import { COMPACT_KEY } from '../../../../config/contracts/plugins/clip-project/track-identity.ts';
import type { CanvasMediaSource } from './canvas-media-source.ts';
import { APPEARANCE_OPERATIONS } from './clip-appearance.ts';
import { touches } from './film-track.ts';
import type { TimelineOperation } from './normalize-operation.ts';
import {
  CLIP,
  clipOf,
  LEAST_DURATION,
  lengthOf,
  oneOf,
  type Row,
  requireOpen,
  requireSource,
  resizeClip,
} from './operation-rows.ts';
import { cutPauses, cutStretch } from './pause-cuts.ts';

/** The one that is named, which may be a new one, unless it is to be for captions; else the first of its kind. */
function trackFor(timeline: DezuDezuruTimeline, { track }: TimelineOperation, letter: string): string {
  // An unknown name is ignored for captions, which then go to the first caption track. For other
  // clips it stays as the key of a track that may still have to be made, and the test of
  // COMPACT_KEY below refuses it if it isn't shaped like one.
  const known = track === undefined ? undefined : trackNamed(timeline, track);
  const named = known ?? (letter === 't' ? undefined : track);
  const key = named ?? Object.keys(timeline.tracks).find((each) => each.startsWith(letter)) ?? `${letter}1`;
  if (!known && !COMPACT_KEY.test(key)) {
    throw failure('TRACK_NOT_FOUND', { text: `no track is called ${track}` });
  }
  // An empty letter stands for any kind, as delete_track and move_clip pass it. Otherwise the
  // check merely keeps captions and all other clips apart.
  if (letter !== '' && (letter === 't') !== key.startsWith('t')) {
    throw failure('TRACK_KIND_DIFFERS', { text: `${key} takes other clips` });
  }
  requireOpen(timeline, key);
  return key;
}

/** What lies there already stays to be seen and heard: two clips of one track can't be at once. */
function trackWithRoom(timeline: DezuDezuruTimeline, usual: string, from: number, to: number): string {
  // TOUCH allows for rounding: a clip that ends at 5 leaves room for one from 5 to 8. A locked
  // track counts as full.
  const isFree = (key: string) =>
    !isLocked(timeline, key) &&
    timeline.tracks[key]!.every(
      (clip) => endOf(clip) <= from + TOUCH || finite(clip.startTime) >= to - TOUCH,
    );
  // A track that isn't there yet has nothing on it. Making it is left to ensureTrack in the
  // caller.
  if (!timeline.tracks[usual]) return usual;
  const alike = Object.keys(timeline.tracks).filter((key) => key[0] === usual[0]);
  // The usual track is the first of its letter when no track was named, so it is tried before the
  // others. A new key is handed out when none has room.
  return alike.find(isFree) ?? freeTrack(timeline, usual.startsWith('a') ? 'audio' : 'video');
}

const namedTracks = ({ track, trackIds }: TimelineOperation): string[] => [
  ...trackIds,
  ...(track === undefined ? [] : [track]),
];

/** All of them where none is named. Sounds can be left as they are. */
function tracksFor(timeline: DezuDezuruTimeline, operation: TimelineOperation): string[] {
  // Sounds are left out even when their track was named, if affectAudio is false. Leaving
  // affectAudio out keeps them in.
  const named = namedTracks(operation);
  const keys = named.length > 0 ? named : Object.keys(timeline.tracks);
  return operation.affectAudio === false ? keys.filter((key) => !key.startsWith('a')) : keys;
}

function dropClips(timeline: DezuDezuruTimeline, references: readonly unknown[]): void {
  // All references are looked up before the first clip goes, so one that clipOf refuses leaves
  // every clip in place. Naming a clip twice does no harm: the second filter finds nothing to
  // remove.
  for (const { key, clip } of references.map((each) => clipOf(timeline, each))) {
    timeline.tracks[key] = timeline.tracks[key]!.filter(({ id }) => id !== clip.id);
  }
  // Has to follow the removals, since a transition is loose once a clip it joins is gone.
  dropLooseTransitions(timeline);
}

/**
 * Each inner list of `needs` holds alternatives, and the outer list what must be there together:
 * delete_range reads both of its times, while import_media gets by with any one of its three
 * names. The appearance rows are spread in last, so one of the same name would replace a row from
 * here.
 */
export const TIMELINE_OPERATIONS: Readonly<Record<string, Row>> = Object.freeze({
  import_media: {
    needs: [['assetId', 'mediaId', 'path']],
    apply(timeline, operation, { identity, sourceOf }) {
      const { assetId, path, mediaId, addToTimeline, at, sourceInSec, sourceOutSec } = operation;
      // The medium enters the library even when it isn't to lie on the timeline; without
      // addToTimeline that is the whole effect.
      const media = libraryEntry(timeline, operation, sourceOf(operation));
      if (!media) throw failure('MEDIA_NOT_FOUND', { text: `no card shows ${assetId ?? path ?? mediaId}` });
      if (!addToTimeline) return;
      const cropStart = finite(sourceInSec);
      // A medium with no length of its own, or one of zero, counts as 5 seconds long.
      const whole = finite(media.duration) || 5;
      // With sourceInSec 2, no sourceOutSec and a medium of 10 seconds, the length handed to
      // lengthOf is 10 - 2 = 8.
      const duration = lengthOf(operation, finite(sourceOutSec, whole) - cropStart);
      // Stands before any track is chosen or made, so that a refusal leaves the tracks as they
      // were.
      requireSource(media, { cropStart, duration });
      const usual = trackFor(timeline, operation, media.type === 'audio' ? 'a' : 'v');
      // Without a time the clip follows the last one of its usual track.
      const start = finite(at, endOfClips(timeline.tracks[usual] ?? []));
      // A track that was named is kept, whatever lies there at that time. Another one with room is
      // looked for when the choice was left open.
      const key = operation.track ? usual : trackWithRoom(timeline, usual, start, start + duration);
      const clips = ensureTrack(timeline, key);
      const { id, name, path: file, type } = media as TimelineMediaEntry;
      const source = { title: name, start, duration, cropStart, path: file, type, mediaId: id };
      clips.push(newClip(timeline, key, source, identity));
    },
  },
  add_track: {
    needs: [['kind']],
    // Exports show no tracks of other kinds: pictures lie on those of films.
    fault: ({ trackKind }) =>
      ['video', 'audio', 'text'].includes(trackKind ?? '')
        ? undefined
        : oneOf('kind', ['video', 'audio', 'text']),
    apply(timeline, { trackKind, title }) {
      // The key must be made into a track at once: freeTrack just finds a number that isn't taken,
      // and a second call would find the same.
      const key = freeTrack(timeline, trackKind);
      ensureTrack(timeline, key);
      // Written straight into the names of the timeline, so it counts on objectOf handing back
      // that very object. A blank title leaves the name as ensureTrack set it.
      if (isNonBlank(title)) objectOf(timeline.trackNames)[key] = title;
    },
  },
  delete_track: {
    needs: [['trackId']],
    apply(timeline, operation) {
      const key = trackFor(timeline, operation, '');
      // trackFor also lets through a well-formed key that has no track yet, which is fine for
      // adding clips but leaves nothing to delete.
      if (!timeline.tracks[key]) throw failure('TRACK_NOT_FOUND', { text: `no track is called ${key}` });
      delete timeline.tracks[key];
      dropLooseTransitions(timeline);
    },
  },
  move_clip: {
    needs: [...CLIP, ['toSec', 'trackId', 'offsetSec']],
    apply(timeline, operation) {
      const { trackItemId, track, startTime, offset } = operation;
      const found = clipOf(timeline, trackItemId);
      const key = track === undefined ? found.key : trackFor(timeline, operation, '');
      // Compares the first letters, which is stricter than trackFor: v1 to v2 passes, v1 to a1
      // doesn't.
      if (key[0] !== found.key[0]) throw failure('TRACK_KIND_DIFFERS', { text: `${key} takes other clips` });
      // A given time wins over an offset. A clip at 4 with an offset of -1.5 goes to 2.5; with
      // toSec 10 it goes to 10 whatever the offset says. Below zero it stops at 0.
      const start = finite(startTime, finite(found.clip.startTime) + finite(offset));
      const moved = { ...found.clip, startTime: Math.max(0, start), track: key.toUpperCase() };
      // Taken out before it is put back, as both may happen on the same track and would else leave
      // it there twice.
      timeline.tracks[found.key] = timeline.tracks[found.key]!.filter(({ id }) => id !== found.clip.id);
      ensureTrack(timeline, key).push(moved);
      // The moved clip was pushed to the end, so the track is put in order of time again. Of clips
      // with equal starts the moved one comes last, since the sort is stable.
      timeline.tracks[key]!.sort((one, other) => finite(one.startTime) - finite(other.startTime));
    },
  },
  trim_clip: {
    needs: [...CLIP, ['newStartSec', 'newEndSec', 'durationSec']],
    apply: resizeClip((found, { trimStartTime, trimEndTime, duration }, { mediaLibrary }) => {
      const from = Math.max(0, finite(trimStartTime, finite(found.startTime)));
      // An end wins over a length, and a length counts from the new start: a clip from 2 to 8 with
      // start 3 and duration 4 then lies from 3 to 7. With neither given the old end stays.
      const to = finite(trimEndTime, duration === undefined ? endOf(found) : from + finite(duration));
      if (to - from < LEAST_DURATION)
        throw failure('CLIP_TOO_SHORT', { text: 'nothing of the clip would be left' });
      const piece = pieceOf(found, from, to);
      // Drawing the start forward on the timeline also reaches further back in the medium, and
      // that can't go past its beginning.
      if (finite(piece.cropStart) < 0) throw failure('CLIP_SOURCE_ENDS', { text: 'its medium begins later' });
      // What was too long before may always be shortened.
      if (to - from > finite(found.duration)) {
        // The values of the piece win over those of the clip, so what is checked is the stretch as
        // it will be. The medium is undefined if no library entry has the clip's mediaId.
        requireSource(
          mediaLibrary.find(({ id }) => id === found.mediaId),
          { ...found, ...piece },
        );
      }
      return piece;
    }),
  },
  split_clip: {
    needs: [...CLIP, ['atSec']],
    apply(timeline, { trackItemId, at: given }, { identity }) {
      const { key, index, clip: found } = clipOf(timeline, trackItemId);
      const at = finite(given);
      // The edges themselves are refused too, because a cut there would leave a part with no
      // length.
      if (at <= finite(found.startTime) || at >= endOf(found)) {
        throw failure('SPLIT_OUTSIDE_CLIP', { text: 'atSec lies outside of the clip' });
      }
      // The second part needs an id of its own, or two clips of the track would share one. The
      // first is cut from the same clip without a new id.
      const rest = { ...pieceOf(found, at, endOf(found)), id: newId(String(found.id), identity) };
      // Fades belong to the outer ends: the second part loses its fade-in here and the first its
      // fade-out below, so that nothing fades at the cut.
      const [head, tail] = [pieceOf(found, finite(found.startTime), at), withoutFade(rest, 'fade-in')];
      // The end of the clip now lies in the second part, so a transition that leads out of it has
      // to start from there.
      endsIn(timeline, found, tail);
      timeline.tracks[key]!.splice(index, 1, withoutFade(head, 'fade-out'), tail);
    },
  },
  delete_clip: {
    needs: [['clipId', 'trackItemId', 'clipIds']],
    apply: (timeline, { trackItemId, clipIds }) =>
      dropClips(timeline, trackItemId ? [trackItemId, ...clipIds] : clipIds),
  },
  delete_range: {
    needs: [['fromSec'], ['toSec']],
    // Equal times are refused as well: there would be nothing between them.
    fault: ({ from, to }) => (finite(to) > finite(from) ? undefined : 'toSec must come after fromSec'),
    apply(timeline, operation, { identity }) {
      const range = [finite(operation.from), finite(operation.to)] as const;
      // With no track named, affectAudio missing or false leads to cutStretch; false also makes
      // tracksFor leave out the sounds. An explicit true, or any named track, leads to
      // removeTimelineRange. Both take the same arguments.
      const isOfAll = namedTracks(operation).length === 0 && operation.affectAudio !== true;
      const remove = isOfAll ? cutStretch : removeTimelineRange;
      remove(timeline, tracksFor(timeline, operation), range, identity);
      dropLooseTransitions(timeline);
    },
  },
  /** Its ranges come from the analysis of the sound, in seconds of the medium. */
  cut_silences: {
    needs: CLIP,
    apply(timeline, operation, { identity }) {
      const recording = clipOf(timeline, operation.trackItemId);
      const { startTime, cropStart, speed } = recording.clip;
      // From seconds of the medium to seconds of the timeline. For a clip at 10 with cropStart 4
      // and speed 2, second 8 of the medium falls on 10 + (8 - 4) / 2 = 12. Nothing is clamped, so
      // a range outside of the crop lands outside of the clip.
      const onTimeline = (source: number) =>
        finite(startTime) + (source - finite(cropStart)) / finite(speed, 1);
      const pauses = operation.ranges.map(
        ({ fromSec, toSec }) => [onTimeline(fromSec), onTimeline(toSec)] as const,
      );
      // Names with no track under exactly that key are dropped without a failure.
      const alike = namedTracks(operation).filter((key) => timeline.tracks[key]);
      cutPauses(timeline, { recording, pauses, alike, identity });
      dropLooseTransitions(timeline);
    },
  },
  add_transition: {
    needs: [['clipAId'], ['clipBId'], ['kind']],
    // apply writes the kind unchecked, so this has to be asked before it.
    fault: ({ kind }) => (kind ? undefined : 'kind must be a transition'),
    apply(timeline, operation, { identity }) {
      const { clipAId, clipBId, kind } = operation;
      const [first, second] = [clipOf(timeline, clipAId), clipOf(timeline, clipBId)] as const;
      // The order counts: the second clip must start where the first one ends. Naming the two the
      // other way round fails.
      if (first.key !== second.key || !touches(finite(second.clip.startTime), endOf(first.clip))) {
        throw failure('CLIPS_APART', { text: 'a transition needs two clips of one track that touch' });
      }
      const [from, to] = [String(first.clip.id), String(second.clip.id)];
      // A pair has one transition, so adding it again replaces the old one. The ids come from the
      // clips found and not from the references given, so that they compare with what is stored.
      const others = listOf(timeline.transitions)
        .filter(isObject)
        .filter((each) => each.clipAId !== from || each.clipBId !== to);
      const added: TimelineTransition = {
        id: newId('transition', identity),
        clipAId: from,
        clipBId: to,
        type: kind!,
        duration: lengthOf(operation, 0.5),
      };
      timeline.transitions = [...others, added];
    },
  },
  remove_transition: {
    needs: [['clipAId', 'clipBId']],
    apply(timeline, { clipAId, clipBId }) {
      const [before, after] = [clipAId, clipBId].map((each) =>
        each === undefined ? undefined : clipOf(timeline, each).clip.id,
      );
      // Keeps each transition that differs in an id that was given. Clip A alone removes all that
      // lead out of it; both remove just that pair. With neither, nothing would be kept, which is
      // why `needs` asks for one.
      timeline.transitions = listOf(timeline.transitions)
        .filter(isObject)
        .filter(
          (each) =>
            (before !== undefined && each.clipAId !== before) ||
            (after !== undefined && each.clipBId !== after),
        );
    },
  },
  add_text: {
    needs: [['text'], ['atSec']],
    apply(timeline, operation, { identity }) {
      const subtitle = String(operation.text);
      const key = trackFor(timeline, operation, 't');
      const start = finite(operation.at);
      const source = { title: subtitle, subtitle, start, duration: lengthOf(operation, 3) };
      const clips = ensureTrack(timeline, key);
      const added = newClip(timeline, key, source, identity);
      // A given style takes the place of the whole subtitleStyle and isn't merged into it.
      clips.push({ ...added, ...(isObject(operation.style) && { subtitleStyle: operation.style }) });
    },
  },
  remove_text_clip: {
    needs: CLIP,
    apply(timeline, { trackItemId }) {
      // dropClips would take a clip of any kind, so captions are told apart before it.
      if (!clipOf(timeline, trackItemId).key.startsWith('t'))
        throw failure('CLIP_NOT_FOUND', { text: 'it is no caption' });
      dropClips(timeline, [trackItemId]);
    },
  },
  add_marker: {
    needs: [['atSec']],
    apply(timeline, { at, label = '', color }, { identity }) {
      const marker = { id: newId('marker', identity), time: finite(at), label };
      timeline.markers = [...listOf(timeline.markers), { ...marker, ...(color !== undefined && { color }) }];
    },
  },
  remove_marker: {
    needs: [['label', 'atSec']],
    apply(timeline, { label, at }) {
      // A label wins over a time, and a time has to match exactly, with no tolerance. All markers
      // that match are removed together.
      const isMeant = (marker: JsonObject) =>
        label === undefined ? marker.time === at : marker.label === label;
      const markers = listOf(timeline.markers).filter(isObject);
      if (!markers.some(isMeant)) throw failure('MARKER_NOT_FOUND', { text: 'no marker is called so' });
      timeline.markers = markers.filter((marker) => !isMeant(marker));
    },
  },
  ...APPEARANCE_OPERATIONS,
});

/** Known to the card, or taken over from a card of the canvas. */
function libraryEntry(
  timeline: DezuDezuruTimeline,
  { assetId, path, mediaId }: TimelineOperation,
  source: CanvasMediaSource | undefined,
): JsonObject | undefined {
  // A source from the canvas is compared by its asset alone. Otherwise any one of the three names
  // is enough, and each is tested for undefined first, so that a missing name can't match an entry
  // that lacks the same field.
  const known = timeline.mediaLibrary.find((each) =>
    source
      ? each.assetId === source.assetId
      : (mediaId !== undefined && each.id === mediaId) ||
        (assetId !== undefined && each.assetId === assetId) ||
        (path !== undefined && each.path === path),
  );
  if (known || !source) return known;
  const { name, path: file, type, duration, nodeId: sourceNodeId } = source;
  // Made from the asset and not from the counter, so the same asset gives the same id in any run:
  // `a/b.mp4` becomes `media_a_b_mp4`.
  const id = `media_${source.assetId.replaceAll(/[^\w-]/g, '_')}`;
  const about = { name, path: file, assetId: source.assetId, type, duration, sourceNodeId };
  const entry = { id, ...about, available: true };
  timeline.mediaLibrary.push(entry);
  return entry;
}
