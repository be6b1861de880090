// A timeline becomes a film of its own, on a card beside the editor's.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { placeDerived } from '../../../../config/canvas-model/geometry/node-placement.ts';
import { computeNodeSize } from '../../../../config/canvas-model/geometry/node-sizing.ts';
import { defaultNodeSize } from '../../../../config/canvas-model/kinds/kinds.ts';
import { failure, failureOf } from '../../../../config/contracts/failure.ts';
import {
  isDigest,
  isFiniteNumber,
  isPositiveWhole,
  type JsonObject,
  listOf,
  pick,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { filmName } from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { exportDimensions, sizesIn } from '../../../../config/contracts/plugins/clip-project/export-size.ts';
import { randomUUID } from '../../../../config/contracts/values/random-uuid.ts';
import { flushPersistenceScope } from '../../../persistence/persistence-registry.ts';
import { untilWritten } from '../../journal/write-on-newest.ts';
import type { MethodCall, MethodResult } from '../agent-method.ts';
import { requireUnlocked } from '../canvas/canvas-write.ts';
import { instantiatePlugin } from '../canvas/plugin-nodes.ts';
import { hasClipCard, openClipCard } from './clip-card.ts';

const FPS = { least: 1, usual: 24, most: 60 };
const LONGEST_SEC = 86_400;
const WIDEST = 32_768;
const CODEC = /^[\w.-]{1,32}$/;

export async function exportClipTimeline(params: JsonObject, call: MethodCall): Promise<MethodResult> {
  const { place, actionId, backend, signal } = call;
  const { projectId, canvasId } = place;
  const { clipExport: render, projectImportAsset: put } = backend;
  if (!render || !put) throw failure('CLIP_EXPORT_AUTHORITY_UNAVAILABLE');
  await flushPersistenceScope({ projectId });
  const { nodeId, state, document } = await openClipCard(await withTimeline(params, call), call);
  requireUnlocked(document);
  const models = await backend.projectReadModels?.({ projectId });
  const size = exportDimensions(params, state, sizesIn(models?.assets));
  const fps = isFiniteNumber(params.fps)
    ? Math.min(FPS.most, Math.max(FPS.least, Math.round(params.fps)))
    : FPS.usual;
  signal.throwIfAborted();
  const made = await render({ projectId, canvasId, nodeId, format: 'mp4', ...size, fps });
  signal.throwIfAborted();
  const { outputPath, sha256, sourceCount, probe } = made;
  const shape = { ...size, ...pick(probe as JsonObject, ['width', 'height']) };
  const { provenance, ...told } = exportAssetMetadata('mp4', sha256, 'ffmpeg', { ...probe, ...shape });
  const label = `${filmName(state)}.mp4`;
  const film = {
    kind: 'video' as const,
    label,
    assetId: `asset:agent-clip-export:${randomUUID()}`,
    nodeId: `agent_clip_export_${randomUUID()}`,
    sourcePath: outputPath,
    sourceNodeId: nodeId,
    forceCopy: true,
    size: computeNodeSize(shape.width, shape.height) ?? defaultNodeSize('video'),
    metadata: { ...told, provenance: { ...provenance, actionId } },
  };
  // The film has taken its time: others may write as long as they like.
  return untilWritten(async () => {
    const now = await backend.projectOpen!({ projectId, canvasId });
    const timeline = nodesById(now.document).get(nodeId);
    if (!timeline) throw failure('CLIP_SURFACE_NODE_MISSING');
    const position = placeDerived(now.document, timeline, film.size);
    const basis = { projectId, canvasId, expectedRevision: now.revision };
    const answer = await put({ ...film, ...basis, position });
    if (answer.ok) {
      const { revision: canonicalRevision, ledgerId, artifactPath } = answer;
      const historyRef = `project-ledger:${ledgerId}`;
      const ids = {
        name: label,
        assetId: answer.assetId,
        nodeId: answer.nodeId,
        sourceNodeId: nodeId,
        sha256,
      };
      const proof = { projectId, canonicalRevision, ledgerId, historyRef };
      const data = { ok: true, format: 'mp4', outputPath: artifactPath, size: made.size, sourceCount };
      return { data: { ...data, ...ids, probe: { ...probe, ...shape }, ...proof } };
    }
    const refused = failureOf(answer);
    if (refused.code !== 'revision_conflict') throw failure(refused.code, refused.values);
    return undefined;
  }, 'CLIP_EXPORT_REVISION_CONFLICT');
}

/** Where there is no timeline yet, the named cards become one. */
async function withTimeline(
  { surfaceNodeId, sourceNodeIds }: JsonObject,
  call: MethodCall,
): Promise<JsonObject> {
  if (listOf(sourceNodeIds).length === 0) return { surfaceNodeId };
  const { document } = await call.backend.projectOpen!(pick(call.place, ['projectId', 'canvasId']) as never);
  if (surfaceNodeId !== undefined || hasClipCard(document)) {
    throw failure('CLIP_EXPORT_SOURCE_SCOPE_CONFLICT', {
      text: 'This canvas has a timeline: edit its sources first, and export it without sourceNodeIds.',
    });
  }
  const { nodeId } = await instantiatePlugin({ pluginId: 'clip-studio', sourceNodeIds }, call);
  return { surfaceNodeId: nodeId };
}

/** What the canvas is told of a film: nothing that no film can have. */
export function exportAssetMetadata(format: string, digest: string, renderMode: string, probe: JsonObject) {
  const sha256 = digest.toLowerCase();
  if (!isDigest(sha256)) throw failure('CLIP_EXPORT_IDENTITY_INVALID');
  const { duration, width, height, codec } = probe;
  const isSide = (value: unknown) => isPositiveWhole(value) && value <= WIDEST;
  const isLength = isFiniteNumber(duration) && duration > 0 && duration <= LONGEST_SEC;
  return {
    ...(isLength && { duration }),
    ...(isSide(width) && { width }),
    ...(isSide(height) && { height }),
    ...(CODEC.test(textOf(codec)) && { codec }),
    provenance: { producer: 'clip-studio', format, sha256, renderMode },
  };
}
