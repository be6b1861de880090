// The clip editor keeps a project of its own beside our timeline. What an agent or a story changes there changes in both, and
// what only the editor knows of a clip stays.
import { equalJson, isObject, type JsonObject, listOf, objectOf, pick } from '../../json-values.ts';
import { finiteTimelineNumber as finite } from '../../media/clip-caption-presentation.ts';
import { BREVLO_SCHEMA, clipsById } from './clip-state-from-project.ts';
import type { DezuDezuruTimeline } from './clip-timeline.ts';
import { editorCaption, editorClip, editorTrack, frameOf, typeOfKey } from './editor-records.ts';
import { brevloProjectFromState, repairBrevloProject } from './project-from-clip-state.ts';
import { allClips } from './timeline-clips.ts';
import { editorTracksOf, trackKeysOf } from './track-identity.ts';

/** `key` names the card: "<project>:<node>". */
export function withEditorProject(
  before: DezuDezuruTimeline,
  after: DezuDezuruTimeline,
  key: string,
): DezuDezuruTimeline {
  // A card that was never opened in the editor has no project yet; one is made from the state
  // before the edit, so that the edit can be compared like any other.
  const given = isObject(before.brevloProject) ? before.brevloProject : brevloProjectFromState(before, key);
  // The editor's own records, taken before clips are removed below. A clip that changes its track
  // gets its record back from here.
  const known = new Map(
    [...editorTracksOf(given).flatMap(({ clips }) => listOf(clips)), ...listOf(given.textClips)]
      .filter(isObject)
      .map((clip) => [clip.id, clip]),
  );
  // The order counts: clips that moved or were deleted leave first, and only then does the repair
  // fill in from `after` what is wanting.
  const repaired = repairBrevloProject(withTracksOf(given, before, after), after, key);
  const [old, now] = [clipsById(before), clipsById(after)];
  const frame = frameOf(repaired);

  // Makes editor records of the clip as it was and as it is, and writes only the members that
  // differ over the editor's own record. If only the start goes from 2 to 5, only `startTime` is
  // written, and effects or fades set in the editor stay. A clip that is new, unknown to the
  // editor or unchanged is returned as the repair left it.
  const changed = (clip: JsonObject, make: typeof editorClip | typeof editorCaption): JsonObject => {
    const { id, trackId } = clip;
    const [editors, was, is] = [known.get(id), old.get(id), now.get(id)];
    if (!editors || !was || !is || equalJson(was, is)) return clip;
    const [from, to] = [make(was, trackId, frame), make(is, trackId, frame)];
    const differing = Object.entries(to).filter(([name, value]) => !equalJson(from[name], value));
    return { ...editors, ...Object.fromEntries(differing), trackId };
  };
  const keys = trackKeysOf(repaired, after);
  const transitions = listOf(after.transitions).filter(isObject);
  // Ids of the transitions that some track lists already, gathered over all tracks before they are
  // dealt out.
  const listed = new Set(
    editorTracksOf(repaired).flatMap((track) => listOf(track.transitions).map((each) => objectOf(each).id)),
  );
  const tracks = editorTracksOf(repaired).map((track) => {
    // Sorted again, since an edit may have changed a start.
    const clips = listOf(track.clips)
      .filter(isObject)
      .map((clip) => changed(clip, editorClip))
      .sort((one, other) => finite(one.startTime) - finite(other.startTime));
    const own = new Set(clips.map(({ id }) => id));
    const ids = new Set(listOf(track.transitions).map((each) => objectOf(each).id));
    // A listed transition stays with its track; a new one goes to the track that holds the clip it
    // starts from. As the candidates come from `after`, one that was deleted there vanishes here
    // too.
    const isOwn = ({ id, clipAId }: JsonObject) => ids.has(id) || (!listed.has(id) && own.has(clipAId));
    const key = keys[String(track.id)]!;
    return { ...track, ...flagsChanged(before, after, key), clips, transitions: transitions.filter(isOwn) };
  });
  const library = objectOf(repaired.mediaLibrary);
  // Only names that this edit changed, so a name that differs in the editor for other reasons
  // isn't overwritten.
  const names = renamedMedia(before, after);
  const items = listOf(library.items).map((item) => {
    const name = names.get(objectOf(item).id);
    return name === undefined ? item : { ...objectOf(item), name };
  });
  const brevloProject = {
    ...repaired,
    mediaLibrary: { ...library, items },
    timeline: { ...objectOf(repaired.timeline), tracks },
    textClips: listOf(repaired.textClips)
      .filter(isObject)
      .map((clip) => changed(clip, editorCaption)),
  };
  // The keys are worked out again from the finished project, as tracks may have come or gone.
  return {
    ...after,
    brevloProject,
    brevloSchema: BREVLO_SCHEMA,
    brevloUpdatedAt: Date.now(),
    brevloTrackIds: trackKeysOf(brevloProject, after),
  };
}

function renamedMedia(before: DezuDezuruTimeline, after: DezuDezuruTimeline): Map<unknown, unknown> {
  const known = new Map(before.mediaLibrary.map(({ id, name }) => [id, name]));
  // A medium that is new in `after` isn't a renamed one.
  const renamed = after.mediaLibrary.filter(({ id, name }) => known.has(id) && known.get(id) !== name);
  return new Map(renamed.map(({ id, name }) => [id, name]));
}

/** What a step of the history says of a track: whether it is locked, seen and heard, and its name. */
function flagsChanged(before: DezuDezuruTimeline, after: DezuDezuruTimeline, key: string): JsonObject {
  const toldOf = ({ trackStates, trackNames }: DezuDezuruTimeline): JsonObject => ({
    ...objectOf(objectOf(trackStates)[key]),
    ...pick(objectOf({ name: objectOf(trackNames)[key] }), ['name']),
  });
  const [old, now] = [toldOf(before), toldOf(after)];
  // Only what differs between the two states is returned, so a flag that the edit didn't touch
  // keeps the editor's value.
  return Object.fromEntries(Object.entries(now).filter(([name, value]) => old[name] !== value));
}

/** With the tracks that there are now, and without the clips that lie on another one: they are put there anew. */
function withTracksOf(
  project: JsonObject,
  before: DezuDezuruTimeline,
  after: DezuDezuruTimeline,
): JsonObject {
  const keys = trackKeysOf(project, before);
  const places = new Map(allClips(after).map(({ clip, key }) => [clip.id, key]));
  // A deleted clip counts as moved too, because it has no place in `after`.
  const isMoved = new Map(allClips(before).map(({ clip, key }) => [clip.id, places.get(clip.id) !== key]));
  // A clip that our timeline never had isn't in the map, and so it stays.
  const stays = (clip: unknown) => !isMoved.get(objectOf(clip).id);
  // Gone means that we had the track and have it no more. A track that only the editor has is left
  // alone.
  const isGone = ({ id }: JsonObject) => {
    const key = keys[String(id)]!;
    return Object.hasOwn(before.tracks, key) && !Object.hasOwn(after.tracks, key);
  };
  // A new key gets a track whose id is the key itself, unless one of the editor's tracks stands
  // for that key already.
  const added = Object.keys(after.tracks)
    .filter((key) => !Object.hasOwn(before.tracks, key) && !Object.values(keys).includes(key))
    .map((key) => editorTrack(key, typeOfKey(key), { name: objectOf(after.trackNames)[key] ?? key }));
  const kept = editorTracksOf(project)
    .filter((track) => !isGone(track))
    .map((track) => ({ ...track, clips: listOf(track.clips).filter(stays) }));
  return {
    ...project,
    timeline: { ...objectOf(project.timeline), tracks: [...kept, ...added] },
    textClips: listOf(project.textClips).filter(stays),
  };
}
