// The editor's user and an agent may have changed the same project at the same time, each from what it was before.
import { failure } from '../../failure.ts';
import { equalJson, isObject, type JsonObject, listOf, objectOf } from '../../json-values.ts';
import { rebaseEditorProject, shownBrevloProject } from './project-from-clip-state.ts';
import { editorTracksOf } from './track-identity.ts';

/** What an editor shows, and what was stored when it got or told that. */
export interface EditorBasis {
  readonly project: JsonObject;
  readonly state: JsonObject;
  /** More is stored than it shows: it gets that as soon as it has nothing new. */
  readonly isBehind: boolean;
}

/** What a card holds beside its clips and media. */
const BESIDE = ['markers', 'transitions', 'trackStates', 'trackNames'];

/** Whose work holds where both have changed the very same. */
export type Holder = 'users' | 'others';

/**
 * What the editor reports, with what others have done to the card since. Where both have changed the same of a clip it is refused
 * until its user has said whose holds.
 */
export function joinedProject(
  reported: JsonObject,
  { project, state, isBehind }: EditorBasis,
  current: JsonObject,
  key: string,
  holder?: Holder,
): JsonObject {
  try {
    const isBeside = BESIDE.every((name) => equalJson(state[name], current[name]));
    if (!isBehind && isBeside) return rebaseEditorProject(reported, state, current, key);
  } catch {
    // Others have changed more than they have added.
  }
  return agreedProject(project, reported, shownBrevloProject(current, key), holder);
}

export function agreedProject(
  before: JsonObject,
  users: JsonObject,
  others: JsonObject,
  holder?: Holder,
): JsonObject {
  const [clip] = holder ? [] : contestedClips(before, users, others);
  if (clip) throw failure('clip_changed_elsewhere', { clipId: String(clip) });
  return holder === 'others' ? mergedProjects(before, others, users) : mergedProjects(before, users, others);
}

/** Those of which it matters whose work holds. */
function contestedClips(...projects: [before: JsonObject, users: JsonObject, others: JsonObject]): unknown[] {
  const [before, users, others] = projects.map(
    (project) => new Map([...placedClips(project), ...textClips(project)].map((clip) => [clip.id, clip])),
  ) as unknown as Lists;
  return [...before.keys()].filter((id) => {
    const [was, own, theirs] = [before.get(id), users.get(id), others.get(id)];
    return !equalJson(merged(was, own, theirs), merged(was, theirs, own));
  });
}

const textClips = ({ textClips: clips }: JsonObject): JsonObject[] => listOf(clips).filter(isObject);

/** A clip may have changed its track, so it isn't looked for on one. */
const placedClips = (project: JsonObject): JsonObject[] =>
  editorTracksOf(project).flatMap(({ id: trackId, clips }) =>
    listOf(clips)
      .filter(isObject)
      .map((clip) => ({ id: clip.id, trackId, clip })),
  );

/** What both have done. Where they have changed the very same, what the user made of it stands. */
export function mergedProjects(before: JsonObject, users: JsonObject, others: JsonObject): JsonObject {
  const apart = (project: JsonObject): JsonObject => {
    const tracks = editorTracksOf(project).map(({ clips, ...track }) => track);
    return { ...project, timeline: { ...objectOf(project.timeline), tracks }, placed: placedClips(project) };
  };
  const { placed, ...project } = mergedRecords(apart(before), apart(users), apart(others));
  const clips = listOf(placed) as JsonObject[];
  const timeline = objectOf(project.timeline);
  const kept = editorTracksOf(project);
  // One has taken a track away on which the other has put something.
  const missed = [...editorTracksOf(users), ...editorTracksOf(others)].filter(
    ({ id }, index, all) =>
      clips.some(({ trackId }) => trackId === id) &&
      [...kept, ...all.slice(0, index)].every((track) => track.id !== id),
  );
  const tracks = [...kept, ...missed].map((track) => ({
    ...track,
    clips: clips.filter(({ trackId }) => trackId === track.id).map(({ clip }) => clip),
  }));
  return { ...project, timeline: { ...timeline, tracks } };
}

function mergedRecords(before: JsonObject, users: JsonObject, others: JsonObject): JsonObject {
  const names = new Set([...Object.keys(others), ...Object.keys(users)]);
  const members = [...names].map((name) => [name, merged(before[name], users[name], others[name])]);
  return Object.fromEntries(members.filter(([, value]) => value !== undefined));
}

function merged(before: unknown, users: unknown, others: unknown): unknown {
  if (equalJson(before, users)) return others;
  if (equalJson(before, others)) return users;
  if (isObject(before) && isObject(users) && isObject(others)) return mergedRecords(before, users, others);
  const lists = [before, users, others].map(byId);
  return lists.every((list) => list !== undefined) ? mergedLists(...(lists as Lists)) : users;
}

type Records = ReadonlyMap<unknown, JsonObject>;
type Lists = [before: Records, users: Records, others: Records];

/** In the order of the others; what the user has added comes last. */
const mergedLists = (before: Records, users: Records, others: Records): unknown[] =>
  [...new Set([...others.keys(), ...users.keys()])]
    .map((id) => merged(before.get(id), users.get(id), others.get(id)))
    .filter((record) => record !== undefined);

/** Nothing for a list whose records can't be told apart. */
function byId(list: unknown): Records | undefined {
  if (!Array.isArray(list) || !list.every((each) => isObject(each) && each.id !== undefined))
    return undefined;
  const records = new Map(list.map((each) => [each.id, each]));
  return records.size === list.length ? records : undefined;
}
