// Camera paths of a scene: as they come of their source, as one reads them, and the one that the camera's own settings describe.
import { isFiniteNumber, type JsonObject } from '../../json-values.ts';
import { type CompiledCampath, compileCampath, parseCampathDsl, type ResolveTarget } from './campath.ts';
import { type DirectorDslIssue, issueText } from './dsl-lines.ts';
import { resolveByKind } from './entities.ts';
import {
  type DirectorActor,
  type DirectorCameraPath,
  DirectorError,
  type DirectorScene,
  type Vector,
} from './scene.ts';

/** Of a lens on the film that is 24 mm high. */
const FIELDS_OF_VIEW: Readonly<Record<string, number>> = {
  '14mm': 81.2,
  '18mm': 67.4,
  '24mm': 53.1,
  '28mm': 46.4,
  '35mm': 37.8,
  '50mm': 27,
  '85mm': 16.1,
  '135mm': 10.2,
};
/**
 * Stands in when the scene has no finite fov and its lens is not in the table above.
 */
const UNKNOWN_LENS = 63.4;
/**
 * The same bounds as FOV in campath.ts. A number held to them here draws no fov warning when the
 * written text is parsed.
 */
const FOV = { least: 10, most: 120 };
/** The first word that the label holds decides. */
const MOVES: readonly (readonly [word: string, move: string])[] = [
  ['推进', 'dolly in 3.5 3s'],
  ['拉远', 'dolly out 3.5 3s'],
  ['横移', 'truck right 2.5 3s'],
  ['环绕', 'orbit right 120 4s'],
  ['升降', 'crane up 1.5 3s'],
];

/**
 * Writes the camera settings out as Campath text and parses that text at once, so faults come back
 * in the same form as for a path written by hand. Nothing is thrown for them: the caller gets the
 * text together with its errors and must look at these. The target is not resolved here, only
 * named.
 */
export function primaryCameraCampath(
  scene: Partial<DirectorScene>,
  characters: readonly DirectorActor[] = scene.actors ?? [],
): { fov: number; dsl: string; warnings: readonly DirectorDslIssue[]; errors: readonly DirectorDslIssue[] } {
  const { cameraPos = [0, 1.6, 6], cameraTarget = [0, 1, 0], cameraMovement = '', focalLength = '' } = scene;
  // A finite fov wins over the lens: 150 becomes 120, and the lens is then ignored. Without one,
  // '35mm' gives 37.8.
  const fov = isFiniteNumber(scene.fov)
    ? Math.min(FOV.most, Math.max(FOV.least, scene.fov))
    : (FIELDS_OF_VIEW[focalLength] ?? UNKNOWN_LENS);
  // An id that fits nobody falls back to the first character. With no characters at all the path
  // looks at the point of cameraTarget instead.
  const watched = characters.find(({ id }) => id === scene.selectedActorId) ?? characters[0];
  const [x, y, z] = cameraTarget;
  // Ends one above and three in front, along z, of the look point: 0 1 0 gives move to 0 2 3. The
  // floor of 0.02 equals LOWEST in campath.ts. Without the word this is false, and the hold below
  // takes over.
  const following = cameraMovement.includes('跟随') && `move to ${x} ${Math.max(0.02, y + 1)} ${z + 3} 3s`;
  // The order of the table counts, not the order in the label: a label with both 推进 and 环绕 gives
  // the dolly. Following comes after all of these.
  const move = MOVES.find(([word]) => cameraMovement.includes(word))?.[1] ?? (following || 'hold 1s');
  const dsl = [
    'campath "Director Stage"',
    `  look ${watched ? `target "${watched.id}"` : `at ${x} ${y} ${z}`}`,
    '  easing easeInOut',
    `  from ${cameraPos.join(' ')} fov ${fov}`,
    `  ${move}`,
  ].join('\n');
  const { warnings, errors } = parseCampathDsl(dsl);
  return { fov, dsl, warnings, errors };
}

/** What a path of the scene keeps of its source. */
export function campathFromSource(
  source: string,
  resolveTarget?: ResolveTarget,
): Omit<DirectorCameraPath, 'id'> & { warnings: string[] } {
  // A path that looks at a target needs the resolver. Without one the compiler reports
  // TARGET_NOT_FOUND and this throws.
  const result = compileCampath(source, resolveTarget ? { resolveTarget } : {});
  // A failed compile carries at least one error, so the first is there to be told.
  if (!result.ok) throw new DirectorError('DSL_INVALID', issueText(result.errors[0]!));
  const { program, waypoints, resolvedTargetId } = result.program;
  const { look, label, durationMs, easing, loopMode } = program;
  return {
    label,
    points: waypoints.map(({ position }) => ({ position })),
    duration: durationMs,
    source: withTarget(source, result.program),
    ...(look?.mode === 'target' && { lookAtTarget: resolvedTargetId ?? look.targetId }),
    ...(look?.mode === 'at' && { lookAt: look.point }),
    easing,
    loopMode,
    warnings: result.warnings.map(issueText),
  };
}

/** An id that was given by its beginning is written out: another one may begin so tomorrow. */
function withTarget(source: string, { program: { look }, resolvedTargetId }: CompiledCampath): string {
  // A resolver that answers with a bare position gives no id, and the text then stays as it was
  // written.
  if (look?.mode !== 'target' || resolvedTargetId === undefined) return source;
  // Lines count from 1 and the array from 0, hence the minus one below. The rewritten text has
  // plain \n line ends.
  const lines = source.replaceAll('\r', '').split('\n');
  const indentation = /^\s*/.exec(lines[look.line - 1]!)![0];
  lines[look.line - 1] = `${indentation}look target "${resolvedTargetId}"`;
  return lines.join('\n');
}

const SOURCE_HINT =
  'source is the editable Campath truth; update this same id to preserve timeline clip references.';
const POINTS_HINT =
  'source is null because this is a point-authored path; author a DSL replacement with the same id to revise it.';

/**
 * Answers for two sorts of path: one with a source is read from that text, one without from its
 * stored fields. The text is parsed but not compiled, so no resolver is needed and a target id
 * comes back as it stands there.
 */
export function readCampath(scene: DirectorScene, { id: wanted }: JsonObject): JsonObject {
  const path = resolveByKind(scene.camPaths ?? [], wanted, 'campath');
  const { id, label, source, points } = path;
  if (source === undefined) {
    const waypoints: Vector[] = points.map(({ position }) => position);
    const {
      duration: durationMs,
      easing = 'linear',
      loopMode = 'once',
      lookAtTarget = null,
      lookAt = null,
    } = path;
    const told = { id, label, durationMs, easing, loopMode, lookAtTarget, lookAt };
    return { ...told, points: points.length, source: null, waypoints, hint: POINTS_HINT };
  }
  // Look, easing, loop and duration are taken from the text and not from the stored fields, so the
  // text wins where they differ. Only the label prefers the stored one.
  const parsed = parseCampathDsl(source);
  if (!parsed.ok) throw new DirectorError('DSL_INVALID', issueText(parsed.errors[0]!));
  const { look, durationMs, easing, loopMode, label: written } = parsed.program;
  return {
    id,
    label: label || written,
    durationMs,
    easing,
    loopMode,
    lookAtTarget: look?.mode === 'target' ? look.targetId : null,
    lookAt: look?.mode === 'at' ? look.point : null,
    points: points.length,
    source,
    hint: SOURCE_HINT,
  };
}
