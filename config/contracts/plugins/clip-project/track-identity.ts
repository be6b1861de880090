// Which of our tracks each track of the clip editor is. Its ids are its own; ours say the kind: "v1", "a1", "t1".
import { isNonEmptyText, isObject, type JsonObject, listOf, objectOf } from '../../json-values.ts';

export type TrackKeys = Readonly<Record<string, string>>;

export const COMPACT_KEY = /^[vat]\d+$/;
const LETTERS: Readonly<Record<string, string>> = { video: 'v', audio: 'a', text: 't' };

export const editorTracksOf = (project: JsonObject): JsonObject[] =>
  listOf(objectOf(project.timeline).tracks).filter(isObject);

/** No key is given twice. What the tracks were called before counts first, unless their own ids are keys. */
export function assignTrackKeys(
  project: JsonObject,
  previous: TrackKeys = {},
  preferEditorIds = true,
): Record<string, string> {
  const tracks = editorTracksOf(project).map((track) => ({
    id: String(track.id),
    letter: LETTERS[String(track.type)] ?? 'v',
  }));
  const keys = new Map<string, string>();
  const taken = new Set<string>();
  const give = (id: string, letter: string, key: string | undefined): boolean => {
    const wanted = key?.toLowerCase() ?? '';
    const isFree =
      !keys.has(id) && wanted.startsWith(letter) && COMPACT_KEY.test(wanted) && !taken.has(wanted);
    if (!isFree) return keys.has(id);
    keys.set(id, wanted);
    taken.add(wanted);
    return true;
  };
  const before = (id: string) => (Object.hasOwn(previous, id) ? previous[id] : undefined);
  if (preferEditorIds) for (const { id, letter } of tracks) give(id, letter, id);
  // Before any other is given out: a track that changed its key would take its clips along.
  for (const { id, letter } of tracks) give(id, letter, before(id));
  for (const { id, letter } of tracks) {
    if (give(id, letter, id)) continue;
    const key = nextKey(letter, taken);
    keys.set(id, key);
    taken.add(key);
  }
  return Object.fromEntries(keys);
}

/** Tracks keep the keys that they have, and new ones of the editor get theirs. */
export function trackKeysOf(project: JsonObject, state: JsonObject): Record<string, string> {
  const saved = objectOf(state.brevloTrackIds) as TrackKeys;
  return withLooseTracks(assignTrackKeys(project, saved, Object.keys(saved).length === 0), project);
}

/** Captions and shapes may name a track that the timeline doesn't list. */
function withLooseTracks(keys: Record<string, string>, project: JsonObject): Record<string, string> {
  const taken = new Set(Object.values(keys));
  const loose: [members: unknown, letter: string][] = [
    [project.textClips, 't'],
    [project.shapeClips, 'v'],
    [project.stickerClips, 'v'],
  ];
  for (const [members, letter] of loose) {
    for (const { trackId } of listOf(members).filter(isObject)) {
      if (!isNonEmptyText(trackId) || Object.hasOwn(keys, trackId)) continue;
      keys[trackId] = nextKey(letter, taken);
      taken.add(keys[trackId]);
    }
  }
  return keys;
}

export function nextKey(letter: string, taken: ReadonlySet<string>): string {
  let number = 1;
  while (taken.has(`${letter}${number}`)) number += 1;
  return `${letter}${number}`;
}
