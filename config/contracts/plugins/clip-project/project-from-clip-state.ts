// The clip editor's project from our timeline: a new one for a card that has none, and an old one brought up to what others have
// done to the card meanwhile. Members of it that aren't ours stay.
import { equalJson, isObject, type JsonObject, listOf, objectOf } from '../../json-values.ts';
import { finiteTimelineNumber as finite } from '../../media/clip-caption-presentation.ts';
import { clipsById } from './clip-state-from-project.ts';
import { endOfClips, ownWayOut } from './clip-timeline.ts';
import {
  editorCaption,
  editorClip,
  editorMediaItem,
  editorTrack,
  FRAME,
  type FrameSize,
  frameOf,
  typeOfKey,
} from './editor-records.ts';
import { editorTracksOf, trackKeysOf } from './track-identity.ts';

/** In front of each other: captions, then pictures from the highest track down, then sounds. */
const FRONT = { text: 0, video: 1, audio: 2 };

/**
 * Width divided by height below this counts as square or portrait, and below 1 / 1.05, about 0.95,
 * as portrait. A picture of 1000 by 1000 is square, one of 600 by 800 (0.75) portrait.
 */
const NEARLY_SQUARE = 1.05;

/** What the editor of a card shows: the project that it has saved, or one made of the timeline. */
export const shownBrevloProject = (state: JsonObject, key: string): JsonObject =>
  isObject(state.brevloProject)
    ? repairBrevloProject(state.brevloProject, state, key)
    : brevloProjectFromState(state, key);

/** `key` names the card: "<project>:<node>". */
export function brevloProjectFromState(state: JsonObject, key: string): JsonObject {
  // Compares tracks as numbers, so that v10 ranks above v2, which sorting the keys as text would
  // not do.
  const numberOf = (track: string) => Number(track.slice(1)) || 0;
  // Keys other than v, a or t with digits get no track here. Video and caption tracks run from the
  // highest number down and sounds from the lowest up: a2, v1, t1, a1, v2 become t1, v2, v1, a1,
  // a2.
  const keys = Object.keys(objectOf(state.tracks))
    .filter((track) => /^[vat]\d+$/.test(track))
    .sort((one, other) => {
      const [left, right] = [typeOfKey(one), typeOfKey(other)];
      const inFront = FRONT[left] - FRONT[right];
      return (
        inFront || (left === 'audio' ? numberOf(one) - numberOf(other) : numberOf(other) - numberOf(one))
      );
    });
  const now = Date.now();
  // A frame rate from an earlier saved project survives even when the rest is made anew; the
  // timeline's fps comes next, then 24.
  const { frameRate = state.fps ?? 24 } = objectOf(objectOf(state.brevloProject).settings);
  const project: JsonObject = {
    id: key,
    name: state.title ?? '',
    settings: { ...frameFor(state), frameRate },
    timeline: {
      tracks: keys.map((track) =>
        editorTrack(track, typeOfKey(track), objectOf(objectOf(state.trackStates)[track])),
      ),
      duration: 0,
    },
    textClips: [],
    mediaLibrary: { items: [] },
    createdAt: now,
    modifiedAt: now,
  };
  // The project so far has empty tracks and no media, so the repair step fills in everything as if
  // others had just added it. Saved track ids are withheld because these tracks were made under
  // their own timeline keys.
  const whole = repairBrevloProject(project, { ...state, brevloTrackIds: undefined }, key);
  // Transitions come last, since they are looked up between clips that have already been placed.
  return { ...whole, timeline: { ...objectOf(whole.timeline), tracks: withTransitions(whole, state) } };
}

/** A film of square or portrait pictures alone has their shape: in a wide one, half of it would stay black. */
function frameFor(state: JsonObject): FrameSize {
  const pictures = listOf(state.mediaLibrary)
    .map(objectOf)
    .filter(({ type }) => type !== 'audio');
  const shapes = pictures.map(({ width, height }) => finite(width) / finite(height));
  // One wide picture is enough for the usual frame, and so is having no pictures. A shape that
  // comes out as NaN fails the comparison and has the same effect.
  if (shapes.length === 0 || !shapes.every((shape) => shape < NEARLY_SQUARE)) return FRAME;
  // Square and portrait pictures together give a square frame, because a single square one already
  // breaks this condition.
  const isPortrait = shapes.every((shape) => shape < 1 / NEARLY_SQUARE);
  return { width: FRAME.height, height: isPortrait ? FRAME.width : FRAME.height };
}

/** Those that are listed, and the ways out that clips say of themselves. */
function withTransitions(project: JsonObject, state: JsonObject): JsonObject[] {
  const ours = clipsById(state);
  const listed = listOf(state.transitions).filter(isObject);
  return editorTracksOf(project).map((track) => {
    const clips = listOf(track.clips).filter(isObject).sort(byStart);
    // Skipping the first clip makes `at` the index of the clip before `incoming`, so each pair
    // consists of neighbours in time. A listed transition between clips that are no longer
    // neighbours finds no pair and is dropped.
    const transitions = clips.slice(1).flatMap((incoming, at) => {
      const outgoing = clips[at]!;
      const ends = { clipAId: outgoing.id, clipBId: incoming.id };
      const given = listed.find(
        ({ clipAId, clipBId }) => clipAId === ends.clipAId && clipBId === ends.clipBId,
      );
      const own = ownWayOut(objectOf(ours.get(outgoing.id)));
      // A listed transition wins over the clip's own way out, even if it is a cut, which then
      // leaves the pair with none. The id is built from the outgoing clip, so making the project
      // again gives the same one.
      const found = given ?? (own && { id: `way-out:${outgoing.id}`, ...ends, ...own });
      return found && found.type !== 'cut' ? [found] : [];
    });
    return { ...track, clips, transitions };
  });
}

const byStart = (one: JsonObject, other: JsonObject): number =>
  finite(one.startTime) - finite(other.startTime);

/**
 * The project as the card's timeline now says: a story or an agent may have moved, cut, added or removed clips since the editor
 * saved both.
 */
export function repairBrevloProject(given: JsonObject, state: JsonObject, key: string): JsonObject {
  // Works by id in three steps: clips that the editor has take their times from the timeline or go
  // if it lacks them, clips that it has never seen are added, and the duration is worked out
  // again. Media items already in the project stay as they are; only unknown ones are appended.
  const project = soundProject(given, key);
  const keys = trackKeysOf(project, state);
  const frame = frameOf(project);
  const ours = clipsById(state);
  const items = listOf(objectOf(project.mediaLibrary).items).filter(isObject);
  const knownMedia = new Set(items.map(({ id }) => id));
  const addedMedia = listOf(state.mediaLibrary)
    .filter(isObject)
    .filter(({ id }) => !knownMedia.has(id))
    .map((media) => editorMediaItem(media, state.fps));
  // Filled by `kept` for tracks and captions alike, so both passes must run before the loop below
  // asks which clips are new; otherwise every clip would be added twice.
  const known = new Set<unknown>();

  const kept = (clip: unknown): JsonObject[] => {
    if (!isObject(clip)) return [];
    known.add(clip.id);
    const own = ours.get(clip.id);
    return own ? [withTimes(clip, own)] : [];
  };
  // Text tracks pass through untouched, because captions are kept in the project's textClips and
  // handled after this.
  let tracks = editorTracksOf(project).map((track) =>
    track.type === 'text' ? track : { ...track, clips: listOf(track.clips).flatMap(kept) },
  );
  const texts = listOf(project.textClips).flatMap(kept);

  for (const [track, clips] of Object.entries(objectOf(state.tracks))) {
    const added = listOf(clips)
      .filter(isObject)
      .filter(({ id, graphic }) => !known.has(id) && !graphic);
    if (added.length === 0) continue;
    let id = Object.keys(keys).find((each) => keys[each] === track);
    // A timeline key without an editor track gets one whose id is the key itself. Caption tracks
    // go in front of the rest and others to the end, which leaves the order of the existing tracks
    // alone.
    if (id === undefined || !tracks.some((each) => each.id === id)) {
      id = track;
      const made = editorTrack(id, typeOfKey(track));
      tracks = typeOfKey(track) === 'text' ? [made, ...tracks] : [...tracks, made];
    }
    if (typeOfKey(track) === 'text') texts.push(...added.map((clip) => editorCaption(clip, id, frame)));
    else {
      const made = added.map((clip) => editorClip(clip, id, frame));
      tracks = tracks.map((each) =>
        each.id === id ? { ...each, clips: [...listOf(each.clips), ...made] } : each,
      );
    }
  }
  const next = {
    ...project,
    timeline: {
      ...objectOf(project.timeline),
      tracks,
      duration: endOfClips([...tracks.flatMap(({ clips }) => listOf(clips)), ...texts]),
    },
    textClips: texts,
    mediaLibrary: { ...objectOf(project.mediaLibrary), items: [...items, ...addedMedia] },
    ...(Array.isArray(state.markers) && { markers: state.markers }),
  };
  // Handing back the very same object lets a caller see by identity that nothing had to be
  // repaired.
  return equalJson(next, given) ? given : next;
}

/**
 * What the editor reports, together with what others have added to the card since. They may have changed a clip that the editor
 * has changed too: nobody's work may get lost over that, so it is refused.
 */
export function rebaseEditorProject(
  reported: JsonObject,
  baseline: JsonObject,
  current: JsonObject,
  key: string,
): JsonObject {
  if (
    baseline === current ||
    (same(baseline.tracks, current.tracks) && same(baseline.mediaLibrary, current.mediaLibrary))
  ) {
    return reported;
  }
  const [before, now] = [clipsById(baseline), clipsById(current)];
  // A clip that is gone counts as changed too. joinedProject catches this error and merges the two
  // versions record by record instead.
  for (const [id, clip] of before) {
    if (!same(clip, now.get(id))) throw new Error('clip_changed_elsewhere');
  }
  const media = (state: JsonObject) =>
    new Map(
      listOf(state.mediaLibrary)
        .filter(isObject)
        .map((item) => [item.id, item]),
    );
  const [oldMedia, newMedia] = [media(baseline), media(current)];
  // Only what the media points to is compared, so a change to another member, such as its title,
  // refuses nothing.
  for (const [id, { assetId, path, type }] of oldMedia) {
    const item = newMedia.get(id);
    if (!item || !same([assetId, path, type], [item.assetId, item.path, item.type])) {
      throw new Error('clip_media_changed_elsewhere');
    }
  }
  const listed = new Set(allClips(reported).map(({ id }) => id));
  // A clip that the editor already reports is left out even if the baseline lacks it, so it can't
  // appear twice.
  const isNew = (clip: unknown) => isObject(clip) && !before.has(clip.id) && !listed.has(clip.id);
  const added = Object.entries(objectOf(current.tracks)).map(
    ([track, clips]) => [track, listOf(clips).filter(isNew)] as const,
  );
  const addedMedia = [...newMedia.values()].filter(({ id }) => !oldMedia.has(id));
  if (addedMedia.length === 0 && added.every(([, clips]) => clips.length === 0)) return reported;
  // Behind what the editor has on those tracks by now.
  return withAdded(reported, current, Object.fromEntries(added), addedMedia, key);
}

function withAdded(
  reported: JsonObject,
  current: JsonObject,
  added: Record<string, unknown[]>,
  media: JsonObject[],
  key: string,
): JsonObject {
  const keys = trackKeysOf(reported, current);
  const idOf = (track: string) => Object.keys(keys).find((id) => keys[id] === track);
  const endOf = (track: string) =>
    endOfClips(allClips(reported).filter(({ trackId }) => trackId === idOf(track)));
  const placed = Object.fromEntries(
    Object.entries(added).map(([track, clips]) => {
      const shift = typeOfKey(track) === 'text' ? 0 : endOf(track);
      const first = Math.min(...clips.map((clip) => Number(objectOf(clip).startTime) || 0));
      // All added clips of a track move by the same amount, which keeps the gaps between them. If
      // the editor's track ends at 12 and they start at 10 and 14, they move by 2 to 12 and 16; if
      // the first starts at 15, nothing moves. Captions stay at their times, since their shift is
      // 0.
      const by = Math.max(0, shift - first);
      return [
        track,
        clips.map((clip) => ({ ...objectOf(clip), startTime: Number(objectOf(clip).startTime) + by })),
      ];
    }),
  );
  // Clips of the editor keep what it says of them.
  const known = Object.fromEntries(
    editorTracksOf(reported).map((track) => [keys[String(track.id)]!, listOf(track.clips).map(compactTimes)]),
  );
  const texts = listOf(reported.textClips).map(compactTimes);
  const tracks: Record<string, unknown[]> = { ...known };
  for (const [track, clips] of Object.entries(placed)) tracks[track] = [...(tracks[track] ?? []), ...clips];
  // Putting every reported caption under t1 moves none of them: the repair step finds them by id
  // and leaves them on their own track.
  tracks.t1 = [...(tracks.t1 ?? []), ...texts];
  // Only the added media is passed, and without markers the reported ones stay.
  return repairBrevloProject(reported, { ...current, tracks, mediaLibrary: media, markers: undefined }, key);
}

const same = (one: unknown, other: unknown): boolean => one === other || equalJson(one, other);

const allClips = (project: JsonObject): JsonObject[] =>
  [...editorTracksOf(project).flatMap(({ clips }) => listOf(clips)), ...listOf(project.textClips)].filter(
    isObject,
  );

function soundProject(given: JsonObject, key: string): JsonObject {
  const isSound =
    Array.isArray(objectOf(given.timeline).tracks) && Array.isArray(objectOf(given.mediaLibrary).items);
  if (isSound) return given;
  // The order of the spreads matters: the given id and settings override the defaults, while
  // timeline and mediaLibrary come after and replace the given ones with versions that surely have
  // lists.
  return {
    id: key,
    settings: { ...FRAME, frameRate: 24 },
    ...given,
    timeline: { duration: 0, ...objectOf(given.timeline), tracks: editorTracksOf(given) },
    mediaLibrary: {
      ...objectOf(given.mediaLibrary),
      items: listOf(objectOf(given.mediaLibrary).items).filter(isObject),
    },
  };
}

/** What of a clip others change in our timeline. */
function withTimes(clip: JsonObject, own: JsonObject): JsonObject {
  const isCaption = !('mediaId' in clip);
  const wanted: JsonObject = isCaption
    ? { startTime: own.startTime, duration: own.duration, text: own.subtitle ?? own.title ?? clip.text }
    : {
        startTime: own.startTime,
        duration: own.duration,
        inPoint: own.cropStart ?? clip.inPoint,
        outPoint: own.cropEnd ?? clip.outPoint,
        speed: own.speed ?? clip.speed,
      };
  // A value that the timeline doesn't state is no difference. Returning the same clip then spares
  // it a needless copy.
  const isSame = Object.entries(wanted).every(([name, value]) => value === undefined || clip[name] === value);
  return isSame ? clip : { ...clip, ...wanted };
}

/**
 * The reverse of withTimes: it puts the editor's values under the timeline's names, so that the
 * repair step reads back what the editor reported and changes nothing.
 */
const compactTimes = (clip: unknown): JsonObject => {
  const { id, startTime, duration, inPoint, outPoint, speed, text } = objectOf(clip);
  return { id, startTime, duration, cropStart: inPoint, cropEnd: outPoint, speed, subtitle: text };
};
