// What is wrong with a scene, as far as one can tell without looking at it.
import { isFiniteNumber } from '../../json-values.ts';
import { codeModelIdentityIssues } from './code-model.ts';
import { parseMotionDsl } from './motion.ts';
import { builtinMotionSource } from './motions.ts';
import type { DirectorScene } from './scene.ts';
import { isVector } from './scene-data.ts';

/**
 * Without ids the issue concerns the scene as a whole, as with the active camera.
 */
export interface DirectorDiagnosticIssue {
  readonly code: string;
  readonly severity: 'error' | 'warning';
  readonly detail: string;
  /** Of what it concerns. */
  readonly ids?: readonly string[];
}

/**
 * Has no severity of its own; diagnoseDirectorScene gives it one, depending on which list it came
 * from.
 */
export interface ReferenceIssue {
  readonly code: string;
  readonly message: string;
  readonly sourceId: string;
}

/**
 * Both ends are allowed.
 */
const FOV = { least: 10, most: 120 };

/** Whether all that the timeline names is there, and nothing plays over something else. */
export function checkDirectorSceneReferences(
  scene: DirectorScene,
): { ok: true; warnings: ReferenceIssue[] } | { ok: false; errors: ReferenceIssue[] } {
  const { actors = [], props = [], camPaths = [], customMotions = [], camTimeline } = scene;
  const errors: ReferenceIssue[] = [];
  const warnings: ReferenceIssue[] = [];
  const seen = new Set<string>();
  // The four lists share one space of ids, so an actor and a camera path of the same id clash. The
  // second holder is reported, and a third one again.
  for (const { id } of [...actors, ...props, ...camPaths, ...customMotions]) {
    if (seen.has(id)) errors.push({ code: 'DUPLICATE_ID', message: `Id ${id} is used twice.`, sourceId: id });
    seen.add(id);
  }
  // A track can move actors and props, so the other lists don't count as targets.
  const placed = new Set([...actors, ...props].map(({ id }) => id));
  for (const motion of customMotions) {
    if (parseMotionDsl(motion.source).ok) continue;
    errors.push({
      code: 'INVALID_MOTION',
      message: `Motion ${motion.id} can't be read.`,
      sourceId: motion.id,
    });
  }
  // A track without a target gets an empty one, which is reported as missing unless something
  // placed has that id. Camera tracks need no target.
  for (const { id, kind, clips, targetId = '' } of camTimeline?.tracks ?? []) {
    if (kind !== 'camera' && !placed.has(targetId)) {
      errors.push({
        code: 'MISSING_TRACK_TARGET',
        message: `Track ${id} moves nothing: ${targetId}.`,
        sourceId: id,
      });
    }
    for (const clip of clips) {
      const { pathId } = clip;
      // On an anim track the id may name a built-in motion or one of the scene's own; on other
      // kinds of track it names a camera path. Disabled clips are checked too.
      const isThere =
        kind === 'anim'
          ? builtinMotionSource(pathId) !== undefined || customMotions.some((motion) => motion.id === pathId)
          : camPaths.some((path) => path.id === pathId);
      if (isThere) continue;
      const code = kind === 'anim' ? 'MISSING_MOTION' : 'MISSING_PATH';
      errors.push({ code, message: `Clip ${clip.id} plays ${pathId}, which is gone.`, sourceId: clip.id });
    }
    // Filtering makes a new array, so sorting it leaves the order of the clips in the scene alone.
    const ordered = clips.filter(({ enabled }) => enabled).sort((one, other) => one.start - other.start);
    for (const [index, clip] of ordered.entries()) {
      const next = ordered[index + 1];
      // Clips may touch: after one from 0 to 1000, a start at 1000 is fine and one at 999 is
      // reported, under the id of the later clip.
      if (!next || next.start >= clip.start + clip.duration) continue;
      const message = `Clip ${next.id} begins before ${clip.id} has ended.`;
      warnings.push({ code: 'CLIP_OVERLAP', message, sourceId: next.id });
    }
  }
  // Warnings are dropped once there is an error, so overlaps show up after the references are
  // mended.
  return errors.length > 0 ? { ok: false, errors } : { ok: true, warnings };
}

/**
 * Gathers the issues of the code models and of the references, then adds its own checks of
 * placement, camera, paths and groups. It reports faults instead of stopping at the first.
 */
export function diagnoseDirectorScene(scene: DirectorScene): DirectorDiagnosticIssue[] {
  const {
    actors = [],
    props = [],
    camPaths = [],
    codeModels = [],
    camTimeline,
    characterGroups = [],
  } = scene;
  const issues: DirectorDiagnosticIssue[] = codeModelIdentityIssues(scene).map(
    ({ code, severity, detail, sourceId }) => ({ code, severity, detail, ids: [sourceId] }),
  );
  // The ids key is left off entirely when there are none.
  const report = (code: string, severity: 'error' | 'warning', detail: string, ids?: readonly string[]) =>
    issues.push({ code, severity, detail, ...(ids && { ids }) });

  const references = checkDirectorSceneReferences(scene);
  // One severity fits the whole list, since the result holds either errors or warnings.
  const severity = references.ok ? 'warning' : 'error';
  for (const { code, message, sourceId } of references.ok ? references.warnings : references.errors) {
    report(code, severity, message, [sourceId]);
  }
  for (const { id, position, rotationY, uniformScale } of [...actors, ...props]) {
    // The scale may be left out, but position and rotation may not.
    const isSound =
      isVector(position) &&
      isFiniteNumber(rotationY) &&
      (uniformScale === undefined || (isFiniteNumber(uniformScale) && uniformScale > 0));
    const detail = `Entity ${id} has a non-finite position, rotation, or non-positive scale.`;
    if (!isSound) report('INVALID_TRANSFORM', 'error', detail, [id]);
  }
  const { cameraPos, cameraTarget, fov } = scene;
  const seesWell = isFiniteNumber(fov) && fov >= FOV.least && fov <= FOV.most;
  if (!isVector(cameraPos) || !isVector(cameraTarget) || !seesWell) {
    report('INVALID_CAMERA', 'error', 'The active camera has invalid position, target, or field of view.');
  }
  // Just enabled clips count, so a path that is played by a disabled clip alone is still reported
  // as unreferenced.
  const played = new Set(
    (camTimeline?.tracks ?? [])
      .filter(({ kind }) => kind !== 'anim')
      .flatMap(({ clips }) => clips.filter(({ enabled }) => enabled).map(({ pathId }) => pathId)),
  );
  for (const { id, points: given, duration } of camPaths) {
    // Points that aren't a list count as none. That gives PATH_POINT_COUNT, while INVALID_PATH
    // then hangs on the duration alone, because every() is true for an empty list.
    const points = Array.isArray(given) ? given : [];
    if (points.length < 2) {
      report('PATH_POINT_COUNT', 'error', `Path ${id} requires at least two control points.`, [id]);
    }
    if (!isFiniteNumber(duration) || duration <= 0 || !points.every((point) => isVector(point?.position))) {
      report('INVALID_PATH', 'error', `Path ${id} contains invalid timing or control-point coordinates.`, [
        id,
      ]);
    }
    // Height is the second coordinate: -0.5 warns and 0 doesn't. A point without one becomes NaN,
    // which isn't below 0, so it gets no warning here and is left to the check above.
    if (points.some((point) => Number(point?.position?.[1]) < 0)) {
      report('PATH_UNDERGROUND', 'warning', `Path ${id} contains a control point below the ground plane.`, [
        id,
      ]);
    }
    if (!played.has(id)) {
      const detail = `Path ${id} is not referenced by an enabled timeline track.`;
      report('UNREFERENCED_PATH', 'warning', detail, [id]);
    }
  }
  // Group members may be code models too, unlike the targets of tracks.
  const present = new Set([...actors, ...props, ...codeModels].map(({ id }) => id));
  for (const { id, memberIds = [] } of characterGroups) {
    const missing = memberIds.filter((member) => !present.has(member));
    if (missing.length === 0) continue;
    const detail = `Group ${id} references missing members: ${missing.join(', ')}.`;
    // The group comes first, then the members it lacks.
    report('DANGLING_GROUP_MEMBER', 'error', detail, [id, ...missing]);
  }
  // The same finding can be reported more than once, for example for an id that three entities
  // share. Issues with equal code, ids and detail become one; a different detail keeps them apart.
  const unique = new Map(
    issues.map((issue) => [`${issue.code}|${issue.ids?.join(',')}|${issue.detail}`, issue]),
  );
  return [...unique.values()];
}
