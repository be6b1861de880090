// The editor's user and an agent may have changed the same project at the same time, each from what it was before.
import { equalJson, isObject, type JsonObject, listOf } from '../../json-values.ts';
import { clipsById } from './clip-state-from-project.ts';
import { rebaseEditorProject, repairBrevloProject } from './project-from-clip-state.ts';
import { editorTracksOf } from './track-identity.ts';

/** What an editor shows, and what was stored when it got or told that. */
export interface EditorBasis {
  readonly project: JsonObject;
  readonly state: JsonObject;
  /** More is stored than it shows: it gets that as soon as it has nothing new. */
  readonly isBehind: boolean;
}

/** What the editor reports, with what others have done to the card since. Only a clip that both have changed is refused. */
export function joinedProject(
  reported: JsonObject,
  { project, state, isBehind }: EditorBasis,
  current: JsonObject,
  key: string,
): JsonObject {
  let refusal: unknown;
  try {
    if (!isBehind) return rebaseEditorProject(reported, state, current, key);
  } catch (error) {
    refusal = error;
  }
  const others = changedIds(clipsById(state), clipsById(current));
  const users = changedIds(clipsIn(project), clipsIn(reported));
  const stored = current.brevloProject;
  if (!isObject(stored) || !others.isDisjointFrom(users))
    throw refusal ?? new Error('clip_changed_elsewhere');
  return mergedProjects(project, reported, repairBrevloProject(stored, current, key));
}

const clipsIn = (project: JsonObject): ReadonlyMap<unknown, JsonObject> =>
  new Map(
    [...editorTracksOf(project).flatMap(({ clips }) => listOf(clips)), ...listOf(project.textClips)]
      .filter(isObject)
      .map((clip) => [clip.id, clip]),
  );

const changedIds = (
  before: ReadonlyMap<unknown, JsonObject>,
  now: ReadonlyMap<unknown, JsonObject>,
): Set<unknown> =>
  new Set([...before].filter(([id, clip]) => !equalJson(clip, now.get(id))).map(([id]) => id));

/** What both have done. Where they have changed the very same, what the user made of it stands. */
export function mergedProjects(before: JsonObject, users: JsonObject, others: JsonObject): JsonObject {
  const names = new Set([...Object.keys(others), ...Object.keys(users)]);
  const members = [...names].map((name) => [name, merged(before[name], users[name], others[name])]);
  return Object.fromEntries(members.filter(([, value]) => value !== undefined));
}

function merged(before: unknown, users: unknown, others: unknown): unknown {
  if (equalJson(before, users)) return others;
  if (equalJson(before, others)) return users;
  if (isObject(before) && isObject(users) && isObject(others)) return mergedProjects(before, users, others);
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
