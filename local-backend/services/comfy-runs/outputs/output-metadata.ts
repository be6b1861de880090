// What an asset tells of the run that it comes from.

import type { ComfyRunOutput, SourceReference } from '../../../../config/contracts/comfy/comfy-run.ts';
import { type JsonObject, pick } from '../../../../config/contracts/json-values.ts';
import { mediaLineageFields, mediaLineageFormat } from '../../../../config/contracts/media/media-lineage.ts';
import type { MediaProbeResult } from '../../../assets/media-probe-service.ts';
import type { ComfyOutputDescriptor } from './output-identity.ts';
import type { OutputEdit, Promotion } from './settled-output.ts';

/**
 * The only fields of a source reference that an asset keeps. Others, such as `preparation` and
 * `stagedSha256`, stay with the run, and a new field has to be added here to be stored.
 */
const REFERENCE_FIELDS: (keyof SourceReference)[] = [
  'assetId',
  'kind',
  'sha256',
  'size',
  'node_id',
  'parameter',
  'role',
  'selection',
  'sourceNodeId',
];

export const mediaFieldsOf = (probed: MediaProbeResult): JsonObject =>
  pick(probed, ['duration', 'width', 'height', 'codec', 'raw']);

/**
 * `staged` is the file as it will be kept. After a voice adjustment its size and digest are those
 * of the adjusted sound, and the raw digest stands in the provenance.
 */
export function metadataOf(
  { run, preserveSource }: Promotion,
  output: ComfyRunOutput,
  { mimeType }: ComfyOutputDescriptor,
  { staged, imageLocalEdit, videoLocalEdit, voiceAdjustment, rawOutputSha256 }: OutputEdit,
  { media, nodeId, assetId }: { media: JsonObject; nodeId: string; assetId: string },
): JsonObject {
  const { runId, promptId, workflowId, sourceNodeId, mediaActionId, audioGenerationRecipe } = run;
  const { mediaType, filename } = output;
  // Only sounds and 3D models list their sources; for other media the list is empty and the field
  // is left out below.
  const references = mediaType === 'audio' || mediaType === '3d' ? (run.sourceReferences ?? []) : [];
  const isSound = mediaType === 'audio';
  // `media` is spread first, so the fields after it win over a probed one of the same name. The
  // action's id is kept only on outputs of its own type: one that starts with `audio.` is left off
  // an image of the same run. A sound without a recipe is marked as having unknown parameters, but
  // only where the source is preserved.
  return {
    ...media,
    ...(mediaActionId?.startsWith(`${mediaType}.`) && { mediaActionId }),
    ...(isSound && audioGenerationRecipe && { generationRecipe: audioGenerationRecipe }),
    ...(isSound && !audioGenerationRecipe && preserveSource && { generationParametersUnknown: true }),
    mediaType,
    lineage: mediaLineageFields({
      stage: 'materialized',
      requestId: runId,
      nodeId,
      assetId,
      source: 'canvas',
      backend: 'comfyui',
      modelId: workflowId,
      filename,
      path: staged.path,
      declaredMime: mimeType,
      bytesMatch: true,
      output: {
        hashStatus: 'full',
        sizeBytes: staged.size,
        detectedFormat: mediaLineageFormat(staged.header),
        sha256: staged.sha256,
      },
    }),
    provenance: {
      source: 'comfyui',
      ...(imageLocalEdit && { imageLocalEdit }),
      ...(videoLocalEdit && { videoLocalEdit }),
      ...(voiceAdjustment && { voiceAdjustment, rawOutputSha256 }),
      ...(sourceNodeId && { sourceNodeId }),
      runId,
      promptId,
      workflowId,
      sourceSha256: run.sourceSha256,
      snapshotSha256: run.snapshotSha256,
      outputNodeId: output.nodeId,
      outputFilename: filename,
      ...(references.length > 0 && {
        sourceReferences: references.map((reference) => pick(reference, REFERENCE_FIELDS)),
      }),
    },
  };
}
