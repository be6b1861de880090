// What a story changes in the timeline of a clip editor. What is heard and written over a shot goes along with it.
import { isFiniteNumber, isNonBlank, type JsonObject } from '../../contracts/json-values.ts';
import {
  captionText,
  finiteTimelineNumber as finite,
} from '../../contracts/media/clip-caption-presentation.ts';
import { type ClipTracks, captionIdOf, TOUCH } from '../../contracts/plugins/clip-project/clip-timeline.ts';
import {
  endOf,
  isLocked,
  newClip,
  workingCopy,
} from '../../contracts/plugins/clip-project/timeline-clips.ts';
import { toMilliseconds } from '../../contracts/values/number-grid.ts';

/**
 * A field that is undefined leaves the clip as it is. dialogue is not written to clips here;
 * updatedClip passes over it.
 */
export interface ShotUpdate {
  readonly startSec?: number | undefined;
  readonly durationSec?: number | undefined;
  readonly title?: string | undefined;
  readonly dialogue?: string | undefined;
  readonly subtitle?: string | undefined;
}

/**
 * before is the clip object of the working copy itself, which withShotUpdates later uses as a map
 * key.
 */
interface Change {
  readonly before: JsonObject;
  readonly after: JsonObject;
  readonly update: ShotUpdate;
}

const isPicture = (key: string): boolean => key.startsWith('v');
const byStart = (one: JsonObject, other: JsonObject): number =>
  finite(one.startTime) - finite(other.startTime);

/** As the film shows it; where it has no caption, what an earlier version noted in the clip. */
export const subtitleOf = (clip: JsonObject, clips: ReadonlyMap<unknown, JsonObject>): string =>
  captionText(clips.get(captionIdOf(clip.id)) ?? { subtitle: clip.subtitle });

/**
 * Works in two passes: the first finds the shots to change on the picture tracks, the second
 * rebuilds the tracks with their captions and whatever moves along. The state passed in is spread
 * into a new one at the end.
 */
export function withShotUpdates(state: JsonObject, updates: ReadonlyMap<string, ShotUpdate>): JsonObject {
  const timeline = workingCopy(state);
  const changes: Change[] = Object.entries(timeline.tracks).flatMap(([key, clips]) =>
    clips.flatMap((before) => {
      const update = isPicture(key) && updates.get(String(before.id));
      return update ? [{ before, after: updatedClip(before, update), update }] : [];
    }),
  );
  // Keyed by the object, not the id, so the lookup below must run over the same working copy that
  // the changes came from.
  const changed = new Map(changes.map((change) => [change.before, change.after]));
  const moves = changes.filter(({ before, after }) => before.startTime !== after.startTime);
  // Serves as a list of what is still to do: a caption that is met on a track is taken out, and
  // what remains are changed shots without a caption.
  const captions = new Map(changes.map((change) => [captionIdOf(change.before.id), change]));
  const tracks: ClipTracks = {};
  for (const [key, clips] of Object.entries(timeline.tracks)) {
    const next = clips.flatMap((clip) => {
      if (isPicture(key)) return [changed.get(clip) ?? clip];
      // The move comes first, because rewritten builds on the placed clip and sets no start time.
      // A locked track skips the move, but a caption there still gets its new text and length.
      const placed = isLocked(timeline, key) ? clip : movedWithShot(clip, moves);
      const own = captions.get(String(clip.id));
      captions.delete(String(clip.id));
      return own ? rewritten(placed, own) : [placed];
    });
    tracks[key] = next.sort(byStart);
  }
  // New captions go on the first track whose key begins with 't', or on a new 't1' if there is
  // none.
  const key = Object.keys(tracks).find((each) => each.startsWith('t')) ?? 't1';
  for (const [id, { after, update }] of captions) {
    // An update that brings no words creates no caption.
    if (!isNonBlank(update.subtitle)) continue;
    const place = { start: finite(after.startTime), duration: finite(after.duration) };
    const text = { title: update.subtitle, subtitle: update.subtitle };
    tracks[key] = [...(tracks[key] ?? []), newClip({ tracks }, key, { id, ...text, ...place })].sort(byStart);
  }
  // The media entry takes the name of its shot. A title that is missing or blank is falsy and
  // leaves the name alone.
  const names = new Map(changes.map(({ after, update }) => [after.mediaId, update.title?.trim()]));
  const mediaLibrary = timeline.mediaLibrary.map((media) =>
    names.get(media.id) ? { ...media, name: names.get(media.id) } : media,
  );
  return { ...state, tracks, mediaLibrary };
}

/** Everything from that time on, on tracks that aren't locked. */
export function withLaterMoved(state: JsonObject, from: number, by: number): JsonObject {
  const timeline = workingCopy(state);
  // With from 5 and by 2, a clip at 5 goes to 7. The tolerance also takes along a clip that starts
  // a hair before from, and a negative by pulls clips forward.
  const moved = (clip: JsonObject) =>
    finite(clip.startTime) < from - TOUCH
      ? clip
      : { ...clip, startTime: toMilliseconds(finite(clip.startTime) + by) };
  const tracks = Object.entries(timeline.tracks).map(([key, clips]) => [
    key,
    isLocked(timeline, key) ? clips : clips.map(moved),
  ]);
  return { ...state, tracks: Object.fromEntries(tracks) };
}

function updatedClip(clip: JsonObject, { startSec, durationSec, title, subtitle }: ShotUpdate): JsonObject {
  const { cropStart, speed } = clip;
  // Seconds of source material that the clip plays: 3 seconds at speed 2 use 6, so with cropStart
  // 1 the cropEnd becomes 7. A speed that is missing or not above zero counts as 1.
  const used = (durationSec ?? 0) * (isFiniteNumber(speed) && speed > 0 ? speed : 1);
  return {
    ...clip,
    ...(startSec !== undefined && { startTime: toMilliseconds(startSec) }),
    ...(durationSec !== undefined && {
      duration: toMilliseconds(durationSec),
      cropEnd: toMilliseconds(finite(cropStart) + used),
    }),
    ...(title !== undefined && { title: title.trim() }),
    ...(subtitle !== undefined && { subtitle }),
  };
}

/** A line that begins over a shot and lies mostly over it is its own. Music that only begins there is not. */
function movedWithShot(clip: JsonObject, moves: readonly Change[]): JsonObject {
  const start = finite(clip.startTime);
  // With a shot from 4 to 8, a line from 5 to 9 has its middle at 7 and moves along, while music
  // from 4 to 20 has it at 12 and stays.
  const middle = start + finite(clip.duration) / 2;
  const own = moves.find(({ before }) => start >= finite(before.startTime) - TOUCH && middle < endOf(before));
  if (!own) return clip;
  // The distance to the start of the shot is kept: if the shot goes from 4 to 10, a line at 5 goes
  // to 11.
  const by = finite(own.after.startTime) - finite(own.before.startTime);
  return { ...clip, startTime: toMilliseconds(start + by) };
}

/** A caption that lasts as long as its shot goes on doing so. */
function rewritten(caption: JsonObject, { before, after, update }: Change): JsonObject[] {
  // The default applies to undefined alone. An empty subtitle is a wish to have none, and the
  // empty list then takes the caption off its track.
  const { subtitle = captionText(caption) } = update;
  if (!isNonBlank(subtitle)) return [];
  // Compared with the old length of the shot: when a shot grows from 3 to 5 seconds, a caption of
  // 3 becomes 5 and one of 2 stays 2.
  const isWhole = Math.abs(finite(caption.duration) - finite(before.duration)) <= TOUCH;
  const duration = isWhole ? finite(after.duration) : finite(caption.duration);
  return [{ ...caption, title: subtitle, subtitle, duration, cropEnd: duration }];
}
