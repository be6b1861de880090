/*
 * Brings the results of a finished run into the project: each becomes an asset and a node, linked to what it was made from,
 * exactly once, also when the call is repeated or an earlier one was cut off.
 */

import { randomUUID } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { canvasModeOf } from '../../../../config/canvas-model/geometry/node-geometry.ts';
import { findPlaceOfResult, rectsInMode } from '../../../../config/canvas-model/geometry/node-placement.ts';
import { computeNodeSize } from '../../../../config/canvas-model/geometry/node-sizing.ts';
import { replaceableEmptyMediaNode } from '../../../../config/canvas-model/kinds/replaceable-media-node.ts';
import { nameOfFurtherResult, nameOfResult } from '../../../../config/canvas-model/kinds/result-name.ts';
import type { UploadCommit, UploadCommitAnswer } from '../../../../config/contracts/asset-operations.ts';
import type { CanvasDocument, Point, Size } from '../../../../config/contracts/canvas-document.ts';
import { isTailFrame } from '../../../../config/contracts/comfy/comfy-clip-run-identity.ts';
import type {
  ComfyRunOutput,
  ComfyRunReceipt,
  PromotedOutput,
  PromotionFailure,
} from '../../../../config/contracts/comfy/comfy-run.ts';
import type { OutputPromotion } from '../../../../config/contracts/comfy/run-requests.ts';
import { failure, failureOf, messageOf } from '../../../../config/contracts/failure.ts';
import { projectIdFrom } from '../../../../config/contracts/identifiers.ts';
import { type JsonObject, objectOf, pick, textOf } from '../../../../config/contracts/json-values.ts';
import { IMAGE_REGION_EDITS } from '../../../../config/contracts/media/media-actions.ts';
import { onNewest } from '../../../../config/contracts/on-newest.ts';
import type { OnCanvas } from '../../../../config/contracts/operations/inputs.ts';
import type { ProjectSnapshot } from '../../../../config/contracts/project-answers.ts';
import type { MediaProbeService } from '../../../assets/media-probe-service.ts';
import { comfyFetch } from '../../../comfy/comfy-endpoint.ts';
import type { FileIdentity } from '../../../files/file-identity.ts';
import { MAX_STREAM_STAGING_BYTES } from '../../../files/project-file-storage.ts';
import type { StagedOutput } from '../../../media/local-edits/local-edit.ts';
import { createTurns } from '../../../processes/turns.ts';
import type { CommitOptions } from '../../files/upload-commits.ts';
import type { ComfyRunRepository } from '../run-repository.ts';
import { collectOutputs, selectReviewedImageOutputs } from '../run-results.ts';
import type { ComfyRunService } from '../run-service.ts';
import type { createAudioSource } from './audio-source.ts';
import { requireClip, verifyClipOwner } from './clip-attachment.ts';
import { adjustVoice, previewSound } from './output-audio.ts';
import {
  type ComfyOutputDescriptor,
  describeOutput,
  outputAssetId,
  outputNodeId,
} from './output-identity.ts';
import { mediaFieldsOf, metadataOf } from './output-metadata.ts';
import { stagedAsPng } from './output-picture.ts';
import { type LocalEditPorts, settleLocalEdit } from './settle-local-edit.ts';
import {
  createSettledOutputs,
  exportedName,
  materialized,
  type OutputEdit,
  type Promotion,
  type SettlementCollaborators,
} from './settled-output.ts';
import { forgetShownFiles, keptShownFile, viewPath } from './shown-files.ts';
import { withoutTypedKeys } from './without-typed-keys.ts';

/**
 * Stands in when no node size can be computed from the result's width and height, so a search for
 * a free place still has a rectangle to work with.
 */
const UNSIZED: Size = { width: 360, height: 280 };

export interface PromotionCollaborators extends SettlementCollaborators, LocalEditPorts {
  runService: Pick<ComfyRunService, 'status' | 'withOutputRuntime' | 'recordPerformanceMilestone'>;
  runRepository: Pick<ComfyRunRepository, 'update' | 'fileOfOutput'>;
  fileService: {
    commit(request: OnCanvas & UploadCommit, options?: CommitOptions): Promise<UploadCommitAnswer>;
  };
  mediaProbe: Pick<MediaProbeService, 'probe' | 'inspect'>;
  audioSource: Pick<ReturnType<typeof createAudioSource>, 'replacementBasis' | 'isGenerationRequired'>;
  fetchImpl?: typeof fetch;
}

/**
 * One signal covers both the request and the streaming into staging, so a slow body counts against
 * the same minute as the answer's headers.
 */
const DOWNLOAD_MS = 60_000;
/** Afterwards both go on: the names of the results follow from the run, so none can come twice. */
const TURN_MS = 5 * 60_000;
/**
 * Error codes of a commit whose chosen node or asset id no longer fits the canvas. They are turned
 * into a revision conflict, but only for commits that may land on any revision.
 */
const PLACE_IS_GONE = ['asset_import_identity_exists', 'asset_import_replace_target_missing'];
/** The same run will always end like this. */
const LASTING =
  /^(?:comfy_output_(?:too_large|missing|download_404)|upload_size_invalid|comfy_audio_primary_output_ambiguous)$/i;
/**
 * Matches SaveAudio, SaveAudioMP3, SaveAudioFLAC and SaveAudioOpus as whole class names, with
 * case. A sound from another node class counts as primary only if it is the run's single sound.
 */
const REVIEWED_AUDIO = /^SaveAudio(?:MP3|FLAC|Opus)?$/;

/**
 * A promotion takes the run's turn, reads its receipt and settles the outputs one after another:
 * download or recover, edit, commit to the canvas, publish the copy. The list of finished outputs
 * is written to the run only after the last one. Until then a repeated call walks through the
 * outputs again and recovers what was committed; afterwards it is answered from that record.
 */
export function createComfyOutputPromotionService(collaborators: PromotionCollaborators) {
  const { runService, runRepository, projectRepository, fileService, fileStorage } = collaborators;
  const { fetchImpl = fetch, mediaProbe, audioSource } = collaborators;
  const settled = createSettledOutputs(collaborators);
  // The turns live in this service instance, so callers wait for one another only when they share
  // it.
  const turns = createTurns();
  const openCanvas = ({ projectId, canvasId }: ComfyRunReceipt) =>
    projectRepository.openProject(projectId, { canvasId });

  async function download(
    run: ComfyRunReceipt,
    output: ComfyRunOutput,
    maxBytes = MAX_STREAM_STAGING_BYTES,
  ): Promise<StagedOutput> {
    const { filename } = output;
    const name = exportedName(filename);
    const kept = keptShownFile(runRepository, run, output);
    // A file kept from showing the result earlier is staged again from disk, so ComfyUI need not
    // be running or still have the output.
    if (kept) {
      const source = createReadStream(kept);
      return withoutTypedKeys(await fileStorage.stageStream(run.projectId, name, source, { maxBytes }));
    }
    return runService.withOutputRuntime(run, async (endpoint) => {
      const signal = AbortSignal.timeout(DOWNLOAD_MS);
      const response = await comfyFetch(fetchImpl, endpoint, viewPath(output), { signal });
      // A missing length counts as 0 and passes here. That is why the limit is also handed to
      // stageStream, which sees the real bytes.
      const isTooLarge = Number(response.headers.get('content-length') ?? 0) > maxBytes;
      if (!response.ok || isTooLarge || !response.body) {
        // The unread body is cancelled before the error is thrown, so the connection isn't held
        // open for bytes that nobody will read.
        await response.body?.cancel();
        // The status becomes part of the code: 404 gives comfy_output_download_404, which counts
        // as lasting, while a 500 does not match and the run stays open for another try.
        throw new Error(response.ok ? 'comfy_output_too_large' : `comfy_output_download_${response.status}`);
      }
      const staged = await fileStorage.stageStream(run.projectId, name, response.body, {
        maxBytes,
        signal,
        ownsPieces: true,
      });
      // The ending is tested on ComfyUI's own file name and without regard to case, so scan.TIFF
      // is converted as well.
      const isTiff = /\.tiff?$/i.test(filename);
      return isTiff ? stagedAsPng(run.projectId, staged, fileStorage) : withoutTypedKeys(staged);
    });
  }

  /** The results in the order that their names count by. */
  function promotable(run: ComfyRunReceipt): ComfyRunOutput[] {
    // The index in this list goes into asset and node ids and pairs outputs with stored records in
    // replay. Plain files are dropped before counting, so a change to the order or the filter
    // would give the results of older runs other ids.
    return selectReviewedImageOutputs(run, run.outputs).filter(({ mediaType }) => mediaType !== 'file');
  }

  // Without a sound among the outputs the audio source isn't asked, and the answer lacks the field
  // altogether instead of carrying false.
  async function soundState(run: ComfyRunReceipt, outputs: PromotedOutput[]) {
    if (!outputs.some(({ mediaType }) => mediaType === 'audio')) return {};
    return { currentGenerationRequired: await audioSource.isGenerationRequired(run, outputs) };
  }

  /** Answered from the record; only missing copies are made again. */
  async function replay(run: ComfyRunReceipt): Promise<JsonObject> {
    const stored = run.materializedOutputs ?? [];
    const missing = () => new Error('MODEL_PRIMARY_OUTPUT_MISSING');
    const wanted = promotable(run);
    if (wanted.length === 0) throw missing();
    const outputs: PromotedOutput[] = [];
    for (const [index, output] of wanted.entries()) {
      const record = stored[index];
      // Records are matched by position, so a gap means that the record doesn't fit the run. It
      // throws instead of downloading again.
      if (!record?.assetId) throw missing();
      outputs.push({ ...record, outputPath: await settled.publishProjectOutput(run, index, output, record) });
      await forgetKeptFiles(run, output);
    }
    // Spreading the record first keeps outputPath at its old place among the keys, so an unchanged
    // path gives the same JSON and no write. If the record holds more entries than are wanted now,
    // it isn't overwritten, so none of them are lost.
    const isChanged = outputs.length === stored.length && JSON.stringify(outputs) !== JSON.stringify(stored);
    const updated = isChanged
      ? await runRepository.update(run.projectId, run.runId, (record) => ({
          ...record,
          materializedOutputs: outputs,
          updatedAt: Date.now(),
        }))
      : run;
    return { ok: true, idempotent: true, run: updated, outputs, ...(await soundState(run, outputs)) };
  }

  // Takes one output from ComfyUI to a committed, published record. The steps up to the commit may
  // be repeated after a failure; once the commit is recorded on the canvas, the recovery at the
  // top answers instead.
  async function settle(
    promotion: Promotion,
    output: ComfyRunOutput,
    index: number,
  ): Promise<PromotedOutput> {
    const { run, attachClipId } = promotion;
    const descriptor = describeOutput(output);
    // Only the run's first film goes into the clip; further outputs become results of their own.
    const clipId = output === promotion.primaryVideo ? attachClipId : undefined;
    // Recovery comes before the download, so an output that was committed before the call was cut
    // off costs no second transfer and gets no second node.
    const known = await settled.recoverCommittedOutput(run, output, index, descriptor, clipId);
    if (known) {
      const outputPath = await settled.publishProjectOutput(run, index, output, known);
      await forgetKeptFiles(run, output);
      return { ...known, outputPath };
    }
    // A file staged by a failed earlier try is preferred, as ComfyUI may have dropped the output
    // since. A failure of the download itself lies outside the try block, because there is no
    // staged file to remember yet.
    const model = (await settled.preservedFile(run, output, 'model')) ?? (await download(run, output));
    // The composite starts out as the model's file, so a failure before the edit is done still
    // records a complete set.
    const files: { model: StagedOutput; trackedMask?: StagedOutput; composite: StagedOutput } = {
      model,
      composite: model,
    };
    try {
      const mask = await trackedMask(run, output);
      if (mask) files.trackedMask = mask;
      const request = { projectId: run.projectId, run, staged: model, ...(mask && { trackedMask: mask }) };
      let edit = await settleLocalEdit(collaborators, request);
      // The adjustment applies to the primary sound alone and starts from the model's file, taking
      // the place of the result of settleLocalEdit.
      if (output === promotion.primaryAudio && run.voiceAdjustment) {
        edit = await adjustVoice(run, output, model, fileStorage);
      }
      // Set before the commit, so if that fails the record names the finished edit and not just
      // the raw model output.
      files.composite = edit.staged;
      const record = await commit(
        promotion,
        output,
        index,
        { ...descriptor, ...(edit.mimeType && { mimeType: edit.mimeType }) },
        edit,
      );
      const outputPath = await settled.publishProjectOutput(run, index, output, record, edit);
      // Staging is cleared only after the copy is published, which still gets the edit. Without an
      // edit the model and the composite are one object, and the Set then removes its path once
      // instead of twice.
      for (const { path } of new Set(Object.values(files).filter((file) => file !== undefined))) {
        fileStorage.removeStaging(run.projectId, path);
      }
      await forgetKeptFiles(run, output);
      return { ...record, outputPath };
    } catch (error) {
      await rememberFailure(run, output, files, error);
      throw error;
    }
  }

  /** An earlier try may have left its files in staging. */
  async function forgetKeptFiles(
    { projectId, outputPromotionFailure }: ComfyRunReceipt,
    output: ComfyRunOutput,
  ) {
    // A run holds one failure record for all its outputs. Node and file name must both match, or
    // settling the first output would delete the files kept for the second.
    if (outputPromotionFailure?.outputNodeId !== output.nodeId) return;
    if (outputPromotionFailure.filename === output.filename) removeKept(projectId, outputPromotionFailure);
  }

  // An absent failure record counts as an empty one. The callback lets a caller spare paths that
  // are still in use; without it the named files all go.
  function removeKept(
    projectId: string,
    { model, trackedMask, composite }: PromotionFailure = {},
    isUnused = (_path: string) => true,
  ): void {
    for (const file of [model, trackedMask, composite]) {
      if (file?.path !== undefined && isUnused(file.path)) fileStorage.removeStaging(projectId, file.path);
    }
  }

  async function trackedMask(
    run: ComfyRunReceipt,
    output: ComfyRunOutput,
  ): Promise<StagedOutput | undefined> {
    // Only a run whose region follows a tracked mask needs this second file; for others the edit
    // gets no mask.
    const { tracking } = run.productExecutionSnapshot?.videoRegionMask ?? {};
    if (!tracking) return undefined;
    const kept = await settled.preservedFile(run, output, 'trackedMask');
    if (kept) return kept;
    const [mask, ...others] = collectOutputs(objectOf(run.history)).filter(
      ({ nodeId, mediaType, type }) =>
        nodeId === tracking.maskOutputNodeId && mediaType === 'video' && type === 'output',
    );
    // Exactly one film from the mask node is accepted. With none or several there would be no
    // telling which mask the edit should use.
    if (!mask || others.length > 0) throw new Error('VIDEO_REPAIR_TRACKED_MASK_OUTPUT_MISSING');
    return download(run, mask);
  }

  // Puts one staged output on the canvas. Measuring comes first because it may take a while; the
  // canvas is opened after it, so target, place and name are chosen on a recent state and
  // committed against that revision.
  async function commit(
    promotion: Promotion,
    output: ComfyRunOutput,
    index: number,
    descriptor: ComfyOutputDescriptor,
    edit: OutputEdit,
  ): Promise<PromotedOutput> {
    // Without a wished place the results line up to the right: index 0 at x 640, index 1 at 1020,
    // index 2 at 1400, with y at 120. For a new node this is only the starting point of the search
    // for free space.
    const { run, attachClipId, preserveSource, position = { x: 640 + 380 * index, y: 120 } } = promotion;
    const { projectId, canvasId, runId, promptId, workflowId, sourceNodeId } = run;
    const { kind } = descriptor;
    const { staged } = edit;
    const isMeasured = output.mediaType === 'video' || output.mediaType === 'audio';
    // An edit that already knows its measures isn't probed again. Pictures skip the probe and get
    // only their width and height below.
    const measured =
      edit.media ?? (isMeasured ? mediaFieldsOf(await mediaProbe.probe(staged.absolutePath)) : undefined);
    const size = measured ? undefined : await pictureSize(output, staged);
    const snapshot = await openCanvas(run);
    // The edit sees the same snapshot that the node is chosen on, and an exception here stops the
    // output before anything is committed.
    await edit.validateSnapshot?.(snapshot);

    const isPrimaryAudio = output === promotion.primaryAudio;
    // Only the primary sound may take over its source, and preserveSource overrules the run's
    // binding. Other outputs of the same run get nodes of their own.
    const replaces = isPrimaryAudio && run.outputBinding === 'replace-source' && !preserveSource;
    const basis = replaces ? await audioSource.replacementBasis(run) : undefined;
    const source = snapshot.document.nodes.find(({ id }) => id === sourceNodeId);
    // A sound that must leave its source alone may not fill it either, even if that source is an
    // empty card.
    const mayFill = source && !(preserveSource && kind === 'audio');
    const empty =
      mayFill && replaceableEmptyMediaNode(source, kind, { generates: true }) ? source.id : undefined;
    // The ratio that a person chose is more than the pixels that the model made of it.
    const media = measured ?? (empty && source?.data.aspectRatio ? {} : (size ?? {}));
    const isClip = attachClipId !== undefined && output === promotion.primaryVideo;
    // The first that applies wins: the replaced source, the clip, the empty card, then an id
    // derived from run, index and kind. The derived id is the same on each try, which keeps a
    // repeated call from adding a second node.
    const nodeId =
      (replaces && sourceNodeId) || (isClip && attachClipId) || empty || outputNodeId(runId, index, kind);
    const assetId = outputAssetId(runId, index);
    const isNew = !snapshot.document.nodes.some(({ id }) => id === nodeId);

    // At most one binding sets sourceNodeId: replacing needs the primary sound, a clip needs the
    // primary film, and filling an empty card is ruled out by both. An existing node isn't moved
    // to a free place, since it would only collide with itself.
    const item = {
      stagingPath: staged.path,
      assetId,
      nodeId,
      ...(replaces && { sourceNodeId }),
      ...(isClip && { bindGeneratedClip: true as const, sourceNodeId: attachClipId }),
      ...(!replaces && !isClip && empty && { replaceEmptyNode: true as const, sourceNodeId: empty }),
      kind,
      name: descriptor.materializedName ?? exportedName(output.filename, edit),
      sha256: staged.sha256,
      mimeType: descriptor.mimeType,
      position: isNew ? freePosition(snapshot.document, position, media) : position,
      metadata: metadataOf(promotion, output, descriptor, edit, { media, nodeId, assetId }),
    };
    const made = nameOfResult(source);
    // The source already holds an asset of this kind and the result lands elsewhere. With one.png
    // in the card, two.png gets its own node and a further name, counted against the names on the
    // canvas.
    const isFurther = source?.type === kind && Boolean(source.data.assetId) && nodeId !== source.id;
    const label =
      isTailFrame(output) && made
        ? `${made} 尾帧`
        : isFurther
          ? nameOfFurtherResult(source, snapshot.document.nodes, Boolean(run.mediaActionId) || undefined)
          : made;
    // The operation id is drawn once per commit call, so tries of the same clip on newer revisions
    // share it.
    const request = {
      projectId,
      ...(canvasId && { canvasId }),
      operationId: randomUUID(),
      items: [{ ...item, ...(label && { label }) }],
      isStep: true as const,
    };
    const audit = { runId, promptId, workflowId };
    // What was checked on one revision may not be saved on another.
    const isFree = !edit.validateSnapshot && !attachClipId && !basis;
    // The clip's owner is checked on the very snapshot whose revision is expected, again for each
    // try, because the clip may have passed to another run in between.
    const commitOn = ({ document, revision }: ProjectSnapshot): Promise<UploadCommitAnswer> => {
      if (attachClipId) verifyClipOwner(document, attachClipId, runId);
      const asked = { ...request, expectedRevision: revision, audit } as OnCanvas & UploadCommit;
      const options = {
        generatedOutput: true as const,
        ...(basis && { generatedOutputBasis: basis }),
        ...(isFree && { onAnyRevision: true as const }),
      };
      // Only a free commit turns a lost place into a revision conflict, with the first error kept
      // as its cause. For clips, replaced sounds and checked edits the error goes on unchanged, as
      // they can't simply move elsewhere.
      return fileService.commit(asked, options).catch((error) => {
        // The node was filled or deleted at this very moment: the next try finds another place.
        const isTaken = isFree && PLACE_IS_GONE.includes(failureOf(error).code);
        throw isTaken ? new Error('revision_conflict', { cause: error }) : error;
      });
    };
    // The place of a film in its clip stays the same. For all else, whoever asks looks for a place anew.
    const answer = attachClipId ? await onNewest(() => openCanvas(run), commitOn) : await commitOn(snapshot);
    // A refused commit comes back as an answer, not an exception. It is thrown here so that settle
    // records the failure and keeps the staged files.
    if (!answer.ok) throw new Error(textOf(objectOf(answer).error) || 'comfy_output_commit_conflict');

    // The committed placement has the last word on the asset id; the derived id serves only if the
    // answer doesn't list this node.
    const placement = answer.committed.find((each) => each.nodeId === nodeId);
    const asset = await projectRepository.getAsset(projectId, placement?.assetId ?? assetId);
    if (!asset) throw new Error('project_output_asset_missing');
    const { revision, ledgerId, document } = answer;
    // Links are written on top of the commit just made, so its own document, revision and ledger
    // id are passed on, not the snapshot from before.
    const written = await settled.linkSources(run, nodeId, descriptor, document, { revision, ledgerId });
    const applied = pick(edit, ['imageLocalEdit', 'videoLocalEdit', 'voiceAdjustment']);
    return materialized(run, output, asset, nodeId, written, { ...media, ...applied });
  }

  /** Without it the card would claim a shape that the picture doesn't have. */
  async function pictureSize(
    { mediaType }: ComfyRunOutput,
    { absolutePath }: StagedOutput,
  ): Promise<JsonObject> {
    if (mediaType !== 'image') return {};
    // An unreadable picture is still brought in, only without a size. Width and height count as a
    // pair: if either is missing or 0, neither is given.
    const found = await mediaProbe.inspect(absolutePath, 'image').catch(() => undefined);
    return found?.width && found.height ? { width: found.width, height: found.height } : {};
  }

  /** The files of an earlier failure that nobody can name any more go. */
  async function rememberFailure(
    { projectId, runId, outputPromotionFailure: earlier }: ComfyRunReceipt,
    output: ComfyRunOutput,
    files: { model: StagedOutput; trackedMask?: StagedOutput; composite: StagedOutput },
    error: unknown,
  ): Promise<void> {
    // Only path, hash and size go into the receipt; the other fields of a staged file are left out
    // of it.
    const kept = ({ path, sha256, size }: FileIdentity & { path: string }) => ({ path, sha256, size });
    const message = messageOf(error);
    const outputPromotionFailure = {
      status: 'prepared-output-preserved',
      retryGeneration: false,
      outputNodeId: output.nodeId,
      filename: output.filename,
      model: kept(files.model),
      ...(files.trackedMask && { trackedMask: kept(files.trackedMask) }),
      composite: kept(files.composite),
      error: message,
      at: Date.now(),
    };
    // The new record is stored before old files are deleted. If the write fails, the earlier
    // record still stands and the files it names still exist.
    try {
      await runRepository.update(projectId, runId, (stored) => ({ ...stored, outputPromotionFailure }));
      // A second try may have reused files of the first. Their paths are in the new record too, so
      // they are spared.
      const named = Object.values(files).map((file) => file?.path);
      removeKept(projectId, earlier, (path) => !named.includes(path));
    } catch (failed) {
      // The failed write is only noted on the original error, which settle throws on, so the
      // caller learns why the output failed.
      if (error instanceof Error) Object.assign(error, { recoveryRecordError: (failed as Error).message });
    }
  }

  /** Nobody waits any more for what can't come. Whoever asks for it all the same gets another try. */
  async function noteLasting({ projectId, runId }: ComfyRunReceipt, error: unknown): Promise<never> {
    const { code: outputUnavailable } = failureOf(error);
    if (LASTING.test(outputUnavailable)) {
      // A failing write is swallowed here so that it can't hide the error that the caller needs to
      // see.
      await runRepository
        .update(projectId, runId, (stored) => ({ ...stored, outputUnavailable }))
        .catch(() => {});
    }
    throw error;
  }

  // Runs within the turn of its run. The checks come first, then the answer from the record, and
  // only then work that downloads or changes the canvas.
  async function promoteRun(request: OutputPromotion, run: ComfyRunReceipt): Promise<JsonObject> {
    const { projectId, runId } = run;
    if (run.status !== 'succeeded') throw new Error(`comfy_run_not_succeeded:${run.status}`);
    // A sound preview returns here, before any output is settled, so it adds no asset or node and
    // marks nothing as finished.
    if (run.audioPreview) {
      return { ...(await previewSound(run, download, fileStorage)) };
    }
    // The clip is checked before the record is consulted, so a repeated call with a clip that
    // doesn't fit is refused as well. The canvas is handed over as a function and opened only if
    // the check asks for it.
    const attachClipId = await requireClip(
      request.attachClipId,
      run,
      async () => (await openCanvas(run)).document,
    );
    // This list is stored only after the last output is settled. A run that broke off after one of
    // two results therefore has none and takes the long way, where the first is recovered.
    if (run.materializedOutputs?.length) return replay(run);

    await runService.recordPerformanceMilestone({ projectId, runId, stage: 'promotion_start' });
    const outputs = promotable(run);
    const promotion = {
      run,
      attachClipId,
      preserveSource: request.preserveSource === true,
      position: request.position,
      ...primaryOutputs(run, outputs),
    };
    // Refuses before the first download, so a run that can't be placed as a whole leaves no part
    // of itself on the canvas.
    requirePromotable(promotion, outputs);
    const done: PromotedOutput[] = [];
    // One at a time and in order: each commit opens the canvas anew and so sees the earlier
    // results, which matters for free places and for numbering names. Side by side they would also
    // compete for revisions.
    for (const [index, output] of outputs.entries()) done.push(await settle(promotion, output, index));
    const updated = await runRepository.update(projectId, runId, (stored) => ({
      ...stored,
      materializedOutputs: done,
      ...(attachClipId && { attachmentClipId: attachClipId }),
      updatedAt: Date.now(),
    }));
    // Shown files can serve as the source of a download, so they go only once the run's record
    // names its finished outputs.
    await forgetShownFiles(runRepository, run);
    await runService.recordPerformanceMilestone({ projectId, runId, stage: 'promotion_complete' });
    return { ok: true, projectId, runId, outputs: done, run: updated, ...(await soundState(run, done)) };
  }

  return Object.freeze({
    /** Who asks while the same results are being settled waits, and gets those. */
    async promote(request: OutputPromotion): Promise<JsonObject> {
      const projectId = projectIdFrom(request);
      // The key joins project and run, so different runs don't wait for one another. The receipt
      // is read after the turn is taken; a caller who waited then finds the finished outputs and
      // gets a replay.
      const turn = await turns.take(`${projectId}:${request.runId}`, TURN_MS);
      try {
        const run = await runService.status({ projectId, runId: request.runId });
        return await promoteRun(request, run).catch((error) => noteLasting(run, error));
      } finally {
        // Ends the turn after success and failure alike, or the next caller would wait until the
        // time limit. There may be no turn to end, hence the optional call.
        turn?.end();
      }
    },
  });
}

/** Not over an earlier result of the same node. */
function freePosition(document: CanvasDocument, wanted: Point, { width, height }: JsonObject): Point {
  // Sounds and unreadable pictures bring no usable width and height, and then 360 by 280 is
  // reserved.
  const size = computeNodeSize(width, height) ?? UNSIZED;
  return findPlaceOfResult(wanted, size, rectsInMode(document, canvasModeOf(document)));
}

/**
 * With one SaveAudio and one sound of another class, the SaveAudio is primary. With two SaveAudio
 * outputs neither is, since both lists then hold more than one. A film needs no such certainty:
 * the first one counts.
 */
function primaryOutputs(run: ComfyRunReceipt, outputs: ComfyRunOutput[]) {
  const sounds = outputs.filter(({ mediaType }) => mediaType === 'audio');
  const reviewed = sounds.filter(({ nodeId }) =>
    REVIEWED_AUDIO.test(run.executionSnapshot?.[nodeId]?.class_type ?? ''),
  );
  const only = (list: ComfyRunOutput[]) => (list.length === 1 ? list[0] : undefined);
  return {
    primaryVideo: outputs.find(({ mediaType }) => mediaType === 'video'),
    primaryAudio: only(reviewed) ?? only(sounds),
  };
}

/**
 * Checks that the outputs as a group fit what the run was asked for, while nothing has been
 * downloaded or committed yet.
 */
function requirePromotable(promotion: Promotion, outputs: ComfyRunOutput[]): void {
  const { run, attachClipId, preserveSource, primaryAudio, primaryVideo } = promotion;
  if (outputs.length === 0) throw new Error('comfy_output_missing');
  const hasAudio = outputs.some(({ mediaType }) => mediaType === 'audio');
  // Replacing needs one clear sound. With preserveSource the sounds become separate nodes, so
  // several are fine.
  if (run.outputBinding === 'replace-source' && !preserveSource && hasAudio && !primaryAudio) {
    throw new Error('COMFY_AUDIO_PRIMARY_OUTPUT_AMBIGUOUS');
  }
  if (attachClipId && !primaryVideo) throw new Error('COMFY_OUTPUT_CLIP_VIDEO_MISSING');
  const isOnePicture = outputs.length === 1 && outputs[0]?.mediaType === 'image';
  // An edited region goes back into one source picture, so two pictures, or a picture with a film,
  // leave open which one to use.
  if (IMAGE_REGION_EDITS.includes(run.mediaActionId) && !isOnePicture) {
    throw failure('picture_edit_output_unclear');
  }
}
