// A timeline becomes a film of its own, on a card beside the editor's.

import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { placeBesideNode } from '../../../../config/canvas-model/geometry/beside-node.ts';
import { computeNodeSize } from '../../../../config/canvas-model/geometry/node-sizing.ts';
import { defaultNodeSize } from '../../../../config/canvas-model/kinds/kinds.ts';
import { shownNodeTitle } from '../../../../config/canvas-model/kinds/shown-title.ts';
import { readPluginNodeState } from '../../../../config/canvas-model/plugins/plugin-node-state.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failure, failureOf, messageOf } from '../../../../config/contracts/failure.ts';
import {
  isDigest,
  isFiniteNumber,
  isNonEmptyText,
  isPositiveWhole,
  type JsonObject,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { finiteTimelineNumber as finite } from '../../../../config/contracts/media/clip-caption-presentation.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { isOvertaken, onNewest } from '../../../../config/contracts/on-newest.ts';
import {
  type DezuDezuruTimeline,
  defaultClipState,
} from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { exportDimensions, sizesIn } from '../../../../config/contracts/plugins/clip-project/export-size.ts';
import { filmFileName } from '../../../../config/contracts/plugins/clip-project/film-name.ts';
import { workingCopy } from '../../../../config/contracts/plugins/clip-project/timeline-clips.ts';
import type { TimelineExport } from '../../../../config/contracts/plugins/clip-studio-methods.ts';
import { within } from '../../../../config/contracts/values/number-grid.ts';
import { randomUUID } from '../../../../config/contracts/values/random-uuid.ts';
import { translateHere } from '../../../i18n/translate.ts';
import { chosenNameOf } from '../../../model/project/project-title.ts';
import { flushPersistenceScope } from '../../../persistence/persistence-registry.ts';
import type { MethodCall, MethodResult } from '../agent-method.ts';
import { requireUnlocked } from '../canvas/canvas-write.ts';
import { checkPluginInstantiateParams, instantiatePluginNode } from '../canvas/plugin-nodes.ts';
import { cardsByName } from '../editor-calls.ts';
import { clipCardIn, clipCardsIn } from './clip-card.ts';

/**
 * Requests outside the limits are brought to the nearer one, not refused; usual stands in where
 * none is given.
 */
const FPS = { least: 1, usual: 24, most: 60 };
/**
 * A day. Longer durations are left out of the metadata.
 */
const LONGEST_SEC = 86_400;
const WIDEST = 32_768;
const CODEC = /^[\w.-]{1,32}$/;
/** Others write to the canvas all the time, or it is another one than the call was for. */
const CONFLICTS = ['revision_conflict', 'STALE_PROJECT_AUTHORITY'];

export const exportPreview = Object.freeze({
  status: 'validation_only',
  format: 'mp4',
  note: '执行时会把当前剪辑时间线渲染为 MP4，并作为项目视频资产回填画布。',
});

/**
 * The code stands in the text too, so that whoever sees only the message can still tell the faults
 * apart.
 */
const refused = (code: string, text: string) => failure(code, { text: `${code}: ${text}` });

/**
 * Finds or makes the timeline, settles the picture, renders, and then imports the file as a card.
 * All that can be refused beforehand is refused before rendering, which takes the longest. The
 * canvas may change meanwhile, so the card's place is worked out afterwards on the newest one.
 */
export async function exportClipTimeline(params: TimelineExport, call: MethodCall): Promise<MethodResult> {
  const { place, actionId, backend, signal } = call;
  const { projectId, canvasId } = place;
  const { offers, clipExport: render, projectOpen: open, projectImportAsset: put } = backend;
  // Looked for first: what can't be taken in isn't rendered.
  if (!offers('clipExport', 'projectOpen', 'projectImportAsset'))
    throw failure('CLIP_EXPORT_AUTHORITY_UNAVAILABLE');
  // May put a new timeline on the canvas, which stays there even if a later step fails.
  const { document, node } = await timelineFor(params, call);
  requireUnlocked(document);
  const nodeId = node.id;
  // Defaults fill in what the stored state doesn't have; what it has goes before them.
  const timeline = workingCopy({ ...defaultClipState(), ...readPluginNodeState(node, 'clip-studio') });
  const { format = 'mp4' } = params;
  // False for a sound, and spreading false adds nothing: the renderer then gets no width, height
  // or fps.
  const picture =
    format === 'mp4' &&
    (await pictureOf(params, timeline, call).catch((error) => {
      // With sourceNodeIds the timeline was made a moment ago, so the error has to tell how to go
      // on with it.
      throw params.sourceNodeIds === undefined ? error : namingTimeline(error, nodeId);
    }));
  // Asked on both sides of the rendering: a call stopped before it doesn't start it, and one
  // stopped during it puts no film on the canvas.
  signal.throwIfAborted();
  const made = await render({ projectId, canvasId, nodeId, format, ...picture });
  signal.throwIfAborted();
  const { outputPath, sha256, sourceCount } = made;
  const size = picture && { width: picture.width, height: picture.height };
  // What the renderer measured goes over what was asked for; the asked size remains where the
  // probe has none.
  const probe: JsonObject = { ...size, ...made.probe };
  // Throws on a digest that isn't one, before anything is imported. The probe's values come back
  // without those that are out of range.
  const { provenance, ...told } = exportAssetMetadata(format, sha256, 'ffmpeg', probe);
  const titles = document.nodes.map((card) => dataOf(card).title);
  // The chosen name is only a help for the label; a failure to read it doesn't stop the export.
  const named = await chosenNameOf(place, backend).catch(() => undefined);
  const label = filmFileName(timeline, `.${format}`, titles, named);
  const kind = format === 'mp4' ? 'video' : 'audio';
  // Put together once, outside the attempts below, so each attempt brings the same asset and card
  // ids rather than new ones.
  const film = {
    kind: kind as 'video' | 'audio',
    label,
    assetId: `asset:agent-clip-export:${randomUUID()}`,
    nodeId: `agent_clip_export_${randomUUID()}`,
    sourcePath: outputPath,
    sourceNodeId: nodeId,
    forceCopy: true,
    byAgent: true as const,
    size: computeNodeSize(told.width, told.height) ?? defaultNodeSize(kind),
    metadata: { ...told, provenance: { ...provenance, actionId } },
  };
  // The film has taken its time: others may write as long as they like.
  const answer = await onNewest(
    () => open({ projectId, canvasId }),
    async (now) => {
      // Looked up in each attempt, since the editor's card may have been moved or deleted while
      // the film was rendered. Without it there is nothing to lie beside.
      const source = nodesById(now.document).get(nodeId);
      if (!source) throw failure('CLIP_SURFACE_NODE_MISSING');
      const position = placeBesideNode(now.document, source, film.size);
      // The position and the revision come from the same opening. With an older revision the place
      // could have been taken in the meantime.
      const basis = { projectId, canvasId, expectedRevision: now.revision };
      return put({ ...film, ...basis, position });
    },
  );
  if (!answer.ok) {
    // Being overtaken to the end is told apart from an import that was refused, whose reason is
    // passed on.
    throw isOvertaken(answer)
      ? failure('CLIP_EXPORT_REVISION_CONFLICT')
      : failure('CLIP_EXPORT_ASSET_IMPORT_FAILED', { reason: failureOf(answer) });
  }
  const { revision: canonicalRevision, ledgerId, artifactPath, assetId } = answer;
  const proof = { canonicalRevision, ledgerId, historyRef: `project-ledger:${ledgerId}` };
  // As its user reads it on the card.
  const name = shownNodeTitle(label, kind, translateHere);
  const ids = { name, assetId, nodeId: answer.nodeId, sourceNodeId: nodeId };
  // The project's own path is preferred to the renderer's. sha256 is given here as the renderer
  // wrote it, while the provenance has it in lower case.
  const data = { ok: true, format, outputPath: artifactPath ?? outputPath, sha256, size: made.size };
  return { data: { ...data, ...ids, probe, sourceCount, ...proof } };
}

/** It was made for this call: the next one can't have it made again. */
function namingTimeline(error: unknown, nodeId: string): Error {
  // The code stays as it was and only the text grows. The same call again would end in
  // CLIP_EXPORT_SOURCE_SCOPE_CONFLICT, as there is a timeline now.
  const { code } = failureOf(error);
  return failure(code, {
    text: `${messageOf(error)} The timeline is there now: call again with surfaceNodeId "${nodeId}" in place of sourceNodeIds.`,
  });
}

async function pictureOf(
  params: TimelineExport,
  timeline: DezuDezuruTimeline,
  { backend, place }: MethodCall,
) {
  // The sizes of the media matter only where a side is missing, so the project's models aren't
  // read when both are given.
  const isSized = params.width !== undefined && params.height !== undefined;
  const models = isSized ? undefined : await backend.projectReadModels({ projectId: place.projectId });
  const size = exportDimensions(params, timeline, sizesIn(models?.assets));
  // Rounded first and then held within the limits: none gives 24, 23.976 gives 24, 75 gives 60,
  // and 0.2 becomes 0 and then 1.
  return { ...size, fps: within(Math.round(finite(params.fps, FPS.usual)), FPS.least, FPS.most) };
}

/** The one that is meant; where there is none yet, the named cards become one. */
async function timelineFor(
  { surfaceNodeId, sourceNodeIds }: TimelineExport,
  call: MethodCall,
): Promise<{ document: CanvasDocument; node: CanvasNode }> {
  const { projectId, canvasId } = call.place;
  // Opens the project anew each time it is called; the steps below rely on seeing what has changed
  // since.
  const opened = async () => (await call.backend.projectOpen({ projectId, canvasId })).document;
  const hadTimelines = clipCardsIn(await opened()).length > 0;
  // Sources are only for a canvas without a timeline. Beside a surfaceNodeId, or with a timeline
  // already there, it wouldn't be clear which film is meant.
  if (sourceNodeIds !== undefined && (surfaceNodeId !== undefined || hadTimelines)) {
    throw refused(
      'CLIP_EXPORT_SOURCE_SCOPE_CONFLICT',
      'there are films in the making already. Name the one that is meant by surfaceNodeId alone; for a new one put these sources together by plugin.instantiate first',
    );
  }
  // What is still waiting to be written goes to the project first. The document opened after it is
  // the one the export works from.
  await flushPersistenceScope({ projectId });
  const document = await opened();
  if (sourceNodeIds !== undefined) {
    // Asked a second time, as a timeline may have appeared between the two openings; a second one
    // beside it isn't made.
    if (clipCardsIn(document).length > 0) {
      throw refused('CLIP_EXPORT_SURFACE_CHANGED', 'read the current timeline before exporting');
    }
    const nodeId = await newTimeline(document, sourceNodeIds, call);
    // The document from before doesn't have the new card, so it is opened once more and returned
    // together with the card found in it.
    const current = await opened();
    const node = nodesById(current).get(nodeId);
    if (!node) throw failure('CLIP_EXPORT_TIMELINE_CREATE_FAILED');
    return { document: current, node };
  }
  // Without a surfaceNodeId this finds a card only where there is exactly one.
  const node = clipCardIn(document, surfaceNodeId);
  if (node) return { document, node };
  const cards = clipCardsIn(document);
  // With timelines there, the caller is told their names to choose from; with none, how to make
  // one.
  throw cards.length > 0
    ? refused('AMBIGUOUS_SURFACE', `project.export requires surfaceNodeId, one of ${cardsByName(cards)}`)
    : refused(
        'SURFACE_NOT_ATTACHED',
        'create the current task timeline with plugin.instantiate (clip-studio and the intended sourceNodeIds), then use its returned nodeId',
      );
}

async function newTimeline(
  document: CanvasDocument,
  sourceNodeIds: readonly string[],
  call: MethodCall,
): Promise<string> {
  const wanted = { pluginId: 'clip-studio', sourceNodeIds };
  // Checked before the card is made, so that an empty list leaves no empty timeline on the canvas.
  if (checkPluginInstantiateParams(document, wanted).sourceNodeIds.length === 0) {
    throw failure('CLIP_EXPORT_SOURCE_REQUIRED');
  }
  const made = await instantiatePluginNode(wanted, call).catch((error) => {
    // Both codes become the one conflict that an export reports. Other errors go on unchanged.
    throw CONFLICTS.includes(failureOf(error).code) ? failure('CLIP_EXPORT_REVISION_CONFLICT') : error;
  });
  if (!isNonEmptyText(made.nodeId)) throw failure('CLIP_EXPORT_TIMELINE_CREATE_FAILED');
  return made.nodeId;
}

/** What the canvas is told of a film: nothing that no film can have. */
export function exportAssetMetadata(
  format: string,
  digest: string,
  renderMode = 'project-interchange',
  probe: JsonObject = {},
) {
  // Put into lower case before the check, so a digest in capitals is accepted and the provenance
  // spells it in one way.
  const sha256 = digest.toLowerCase();
  if (!isDigest(sha256)) throw failure('CLIP_EXPORT_IDENTITY_INVALID');
  const { duration, width, height, codec } = probe;
  // A side of 0, 0.5 or 40,000 is left out without a fault, and the other values are still kept.
  const isSide = (value: unknown) => isPositiveWhole(value) && value <= WIDEST;
  // 0 is left out, and exactly 86,400 is still kept.
  const isLength = isFiniteNumber(duration) && duration > 0 && duration <= LONGEST_SEC;
  return {
    ...(isLength && { duration }),
    ...(isSide(width) && { width }),
    ...(isSide(height) && { height }),
    ...(CODEC.test(textOf(codec)) && { codec }),
    provenance: { producer: 'clip-studio', format, sha256, renderMode },
  };
}
