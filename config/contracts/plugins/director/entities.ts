// Everything on the stage that has an id. Who names a part of the id means the only one that begins so.

import { isText, type JsonObject, textOf } from '../../json-values.ts';
import { type DirectorCodeModel, DirectorError, type DirectorScene } from './scene.ts';

export type EntityKind = 'character' | 'prop' | 'model' | 'codeModel' | 'camPath' | 'motion';

/**
 * The entity is the scene's own object and not a copy, so changing it changes the scene.
 */
export interface SceneEntity {
  readonly id: string;
  readonly label: string;
  readonly kind: EntityKind;
  readonly entity: object;
}

/**
 * Holds for resolveCodeModel; the other lookups here take a prefix of one character.
 */
const SHORTEST_PREFIX = 4;

/**
 * Cameras, groups, tracks and clips aren't listed, so removedBy looks for those elsewhere. A name
 * is preferred to a label.
 */
export function sceneEntityIndex(scene: DirectorScene): SceneEntity[] {
  const of = (kind: EntityKind, list: readonly { id: string; name?: string; label?: string }[] = []) =>
    list.map((entity) => ({ id: entity.id, label: textOf(entity.name ?? entity.label), kind, entity }));
  return [
    ...of('character', scene.actors),
    ...of('prop', scene.props),
    ...of('model', scene.models),
    ...of('codeModel', scene.codeModels),
    ...of('camPath', scene.camPaths),
    ...of('motion', scene.customMotions),
  ];
}

/**
 * A full id wins over a prefix: with a1 and a12 on the stage, "a1" means the first, while "a" is
 * ambiguous and the error lists both as candidates.
 */
export function resolveSceneEntity(
  scene: DirectorScene,
  params: JsonObject,
  key = 'id',
  kinds?: readonly EntityKind[],
): SceneEntity {
  const id = params[key];
  // An empty id must stop here, because every id starts with the empty text.
  if (!isText(id) || id === '') throw new DirectorError('INVALID_PARAMS', `${key} is required`);
  // Narrowed before matching, so an entity of another kind can't make a prefix ambiguous.
  const index = sceneEntityIndex(scene).filter(({ kind }) => !kinds || kinds.includes(kind));
  const exact = index.find((entity) => entity.id === id);
  if (exact) return exact;
  const found = index.filter((entity) => entity.id.startsWith(id));
  if (found.length === 1) return found[0]!;
  if (found.length === 0) throw new DirectorError('OBJECT_NOT_FOUND', `object not found: ${id}`);
  const candidates = found.map((entity) => (entity.label ? `${entity.id} (${entity.label})` : entity.id));
  throw new DirectorError('AMBIGUOUS_ID', `object id prefix is ambiguous: ${id}`, { candidates });
}

/**
 * Stricter than resolveSceneEntity: two items with the very same id are an error here, not a win
 * for the first.
 */
export function resolveByKind<Item extends { id: string }>(
  list: readonly Item[],
  id: unknown,
  kind: string,
): Item {
  if (!isText(id) || id === '') throw new DirectorError('INVALID_PARAMS', 'id is required');
  const exact = list.filter((item) => item.id === id);
  if (exact.length > 1) {
    throw new DirectorError('AMBIGUOUS_ID', `${kind} ${id} has duplicate exact identities`);
  }
  // Prefixes are tried just when no id matched in full.
  const found = exact.length === 1 ? exact : list.filter((item) => item.id.startsWith(id));
  if (found.length === 1) return found[0]!;
  const code = found.length === 0 ? 'OBJECT_NOT_FOUND' : 'AMBIGUOUS_ID';
  throw new DirectorError(code, `${kind} ${id} did not resolve uniquely`);
}

/** What an operation takes off the stage, with a name to know it by; nothing for any other. */
export function removedBy(
  scene: DirectorScene,
  operation: JsonObject,
): Pick<SceneEntity, 'id' | 'label'> | undefined {
  if (operation.type === 'remove') {
    // Cameras and groups are missing from the index, so they are looked up first and by full id.
    // Anything else goes on to the index, where a prefix will do and a miss throws.
    const standing: readonly { id: string; label?: string; name?: string }[] = [
      ...(scene.cameras ?? []),
      ...(scene.characterGroups ?? []),
    ];
    const found = standing.find(({ id }) => id === operation.id);
    return found
      ? { id: found.id, label: textOf(found.label ?? found.name) }
      : resolveSceneEntity(scene, operation);
  }
  if (operation.type !== 'remove_clip') return undefined;
  // Without a timeline the list is empty, and the lookup below throws OBJECT_NOT_FOUND.
  const clips = scene.camTimeline?.tracks.flatMap((track) => track.clips) ?? [];
  const { id, pathId, start, duration } = resolveByKind(clips, operation.id, 'clip');
  // An empty label falls back to the path id too, as does a clip whose path isn't in the index.
  const name = sceneEntityIndex(scene).find((entity) => entity.id === pathId)?.label || pathId;
  // Times are kept in milliseconds: a start of 1500 and a duration of 2000 read as 1.5–3.5 s.
  return { id, label: `${name}, ${start / 1000}–${(start + duration) / 1000} s` };
}

export function resolveCodeModel(codeModels: readonly DirectorCodeModel[], id: string): DirectorCodeModel {
  const exact = codeModels.find((model) => model.id === id);
  if (exact) return exact;
  // Comes after the exact match, so a model whose whole id is shorter than this can still be
  // found.
  if (id.length < SHORTEST_PREFIX) {
    throw new DirectorError('SHORT_MODEL_PREFIX', 'model id prefix must contain at least 4 characters');
  }
  const found = codeModels.filter((model) => model.id.startsWith(id));
  if (found.length === 1) return found[0]!;
  if (found.length === 0) throw new DirectorError('OBJECT_NOT_FOUND', 'code model not found');
  throw new DirectorError('AMBIGUOUS_MODEL_ID', 'model id prefix is ambiguous');
}

/** On a working copy: with all that refers to it and means nothing without it. */
export function removeSceneEntity(scene: DirectorScene, id: string): void {
  // Compares whole ids, so a prefix has to be resolved by the caller first.
  const others = <Item extends { id: string }>(list: Item[]): Item[] => list.filter((item) => item.id !== id);
  scene.actors = others(scene.actors);
  scene.props = others(scene.props);
  // These lists may be absent, and stay so instead of turning into empty ones.
  for (const name of ['models', 'codeModels', 'camPaths', 'customMotions'] as const) {
    const list = scene[name] as { id: string }[] | undefined;
    if (list) Object.assign(scene, { [name]: others(list) });
  }
  if (scene.camTimeline) {
    // The order matters: first the tracks that move the entity go, then the clips that play it,
    // and last the tracks this has left without clips.
    const tracks = scene.camTimeline.tracks
      .filter(({ targetId }) => targetId !== id)
      .map((track) => ({ ...track, clips: track.clips.filter(({ pathId }) => pathId !== id) }))
      .filter(({ clips }) => clips.length > 0);
    scene.camTimeline = { ...scene.camTimeline, tracks };
  }
  // A group needs two members to remain, so a pair that loses one goes as well. When a group has
  // both lists, memberIds decides.
  scene.characterGroups &&= scene.characterGroups
    .map((group) => ({
      ...group,
      ...(group.memberIds && { memberIds: group.memberIds.filter((member) => member !== id) }),
      ...(group.characterIds && { characterIds: group.characterIds.filter((member) => member !== id) }),
    }))
    .filter(({ memberIds, characterIds }) => (memberIds ?? characterIds ?? []).length >= 2);
}
