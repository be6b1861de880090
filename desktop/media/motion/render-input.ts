// What a page may ask of the service that runs motion scripts.
import { failure } from '../../../config/contracts/failure.ts';
import {
  requireIdentifier,
  requirePayload,
  requireProjectId,
} from '../../../config/contracts/identifiers.ts';
import { isNonBlank } from '../../../config/contracts/json-values.ts';
import { isMotionArchiveSize, MOTION_TEXT_BYTES } from '../../../config/contracts/motion/motion-archive.ts';
import {
  type ProControlRequest,
  validateProControlRequest,
} from '../../../config/contracts/motion/pro-controls.ts';
import { type MotionGeometry, renderGeometry } from '../../../config/contracts/motion/render-geometry.ts';
import { utf8Length } from '../../../config/contracts/values/utf8-length.ts';

/**
 * Turns an untyped payload into one of three requests, told apart by `form`, or throws a failure.
 * The ids of the place are checked first, whichever form follows. The fields present then decide:
 * the agent's pair of ids goes before an archive, and whatever has neither must be a script.
 */
interface Place {
  projectId: string;
  canvasId: string;
  sourceNodeId: string;
}

export type MotionRenderRequest = Place &
  (
    | { form: 'agent'; agentActionId: string; motionProjectAssetId: string }
    | { form: 'package'; archive: Uint8Array; preview: boolean; control?: ProControlRequest }
    | { form: 'script'; source: string; preview: boolean; geometry: MotionGeometry }
  );

export function renderInput(raw: unknown): MotionRenderRequest {
  const given = requirePayload(raw);
  const { agentActionId, motionProjectAssetId, archive, source, control } = given;
  const place = {
    projectId: requireProjectId(given.projectId),
    canvasId: requireIdentifier(given.canvasId, 'canvas_id'),
    sourceNodeId: requireIdentifier(given.sourceNodeId, 'node_id'),
  };
  // Both ids or neither: one alone is refused instead of falling through to the archive or script.
  if ((agentActionId === undefined) !== (motionProjectAssetId === undefined)) {
    throw failure('motion_render_source');
  }
  if (agentActionId !== undefined) {
    return {
      ...place,
      form: 'agent',
      agentActionId: requireIdentifier(agentActionId, 'action_id'),
      motionProjectAssetId: requireIdentifier(motionProjectAssetId, 'asset_id'),
    };
  }
  // Only a literal `true` asks for a preview; 1 or 'true' leads to an import into the project.
  const preview = given.preview === true;
  if (archive !== undefined) {
    if (!(archive instanceof Uint8Array) || !isMotionArchiveSize(archive.length)) {
      throw failure('motion_render_archive');
    }
    // The key is left out entirely when no control was asked for.
    const checked = control === undefined ? {} : { control: validateProControlRequest(control) };
    return { ...place, form: 'package', archive, preview, ...checked };
  }
  // The limit counts UTF-8 bytes, not characters: 'é' has length 1 but takes 2.
  if (!isNonBlank(source) || utf8Length(source) > MOTION_TEXT_BYTES) throw failure('motion_render_script');
  // Width, height and the like stand at the top level of the payload, so all of it is handed over.
  return { ...place, form: 'script', source, preview, geometry: renderGeometry(given) };
}
