/*
 * Pictures by the Codex tool, which is signed in by its user. Each request has its operation: a folder that says that the tool
 * was asked, and holds what it has made. The tool is asked once; whatever goes wrong afterwards, its picture stays there and can
 * be brought into the project without asking again.
 */
import { existsSync, lstatSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { failure, messageOf } from '../../../config/contracts/failure.ts';
import {
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  pick,
} from '../../../config/contracts/json-values.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import type { MediaProbeService } from '../../assets/media-probe-service.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { makeFolderIn } from '../../files/folder-in.ts';
import { hashInBlocks } from '../../files/metered-copy.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import { prepareImageOutputSize } from '../../media/recipes/output-size.ts';
import {
  createGeneratedOutputSettlement,
  type GeneratedOutputRepository,
  recoverableGeneratedOutputFailure,
} from '../../media/settlement/generated-output.ts';
import { codexHome } from '../providers/cli-command.ts';
import { type CodexImageCli, discoverCodexImageCapabilities, NATIVE_MODEL_ID } from './image-capabilities.ts';
import { type CodexImageCatalog, createCodexImageCatalog, modelFor } from './image-catalog.ts';
import { createCodexImageRecovery } from './image-recovery.ts';
import { type ImageAsked, readImageAsked, readImageRoute, readReferences } from './image-request.ts';
import { MAX_IMAGE_BYTES, runCodexImageGeneration } from './image-turn.ts';
import { holdOperation, type InterruptedPicture, takeInterrupted } from './interrupted-operation.ts';
import type { CodexNativeImageItem } from './native-image-item.ts';
import {
  claimOperation,
  imageIdsOf,
  isImageFile,
  isSavedIn,
  type OperationPlaces,
  type OperationRecord,
  operationPlaces,
  PROVIDER_ID,
  readOperationRecord,
  refusalOf,
  SOURCE,
  writeOperationRecord,
} from './operation-record.ts';
import { readReferenceImages, requireSameReferences } from './reference-images.ts';

/**
 * `run` and `discover` may be replaced, which allows the service to work without starting the real
 * tool. The others are required and checked on creation.
 */
export interface CodexImageCollaborators {
  readonly repository: GeneratedOutputRepository & {
    getAsset(projectId: string, assetId: string): Promise<ProjectAsset | null | undefined>;
  };
  readonly storage: Pick<ProjectFileStorage, 'projectsRoot' | 'roots' | 'resolveAsset'>;
  readonly mediaProbe: Pick<MediaProbeService, 'inspect'>;
  readonly ffmpegCandidates?: readonly string[];
  resolveCli(): CodexImageCli | Promise<CodexImageCli>;
  readonly run?: typeof runCodexImageGeneration;
  readonly discover?: typeof discoverCodexImageCapabilities;
}

interface Saved {
  readonly path: string;
  readonly itemId: string;
}

export type CodexImageGenerationService = ReturnType<typeof createCodexImageGenerationService>;

const BASE64 = /^[A-Za-z0-9+/]+={0,2}$/;
/**
 * Base64 writes every 3 bytes as 4 characters and pads the last group, so 4 bytes need 8
 * characters. This allows the length to be checked before anything is decoded.
 */
const MAX_BASE64 = Math.ceil(MAX_IMAGE_BYTES / 3) * 4;
const CONTROL_MODEL = /^[A-Za-z0-9._:/-]{1,200}$/;
const CODE = /^[A-Z0-9_:.-]{1,160}$/;

export function createCodexImageGenerationService(collaborators: CodexImageCollaborators) {
  const { repository, storage, mediaProbe, ffmpegCandidates, resolveCli } = collaborators;
  const { run = runCodexImageGeneration, discover = discoverCodexImageCapabilities } = collaborators;
  if (!repository || !storage || !mediaProbe || !resolveCli)
    throw new Error('CODEX_IMAGE_AUTHORITY_REQUIRED');
  const { projectsRoot } = storage;
  const catalog = createCodexImageCatalog({ projectsRoot, resolveCli, discover });
  // Keyed by project and operation, and shared with the recovery. An entry lives only while its
  // request runs, and through it `cancelAll` reaches the work.
  const running = new Map<string, AbortController>();
  const settlement = createGeneratedOutputSettlement({ repository, storage, mediaProbe });

  // The request is checked and its operation claimed first; then the picture is drawn or taken
  // over, saved, sized and settled into the project. Failures in the checks before the claim are
  // thrown. Those inside the `try` are returned as a refusal and also written to the record, so
  // callers must handle both ways.
  async function generate(request: unknown): Promise<JsonObject> {
    const route = readImageRoute(request);
    const { projectId, modelId, operation } = route;
    const offered = await catalog.read();
    const model = modelFor(offered, modelId);
    if (!model) throw failure(offered.reason ?? 'CODEX_IMAGE_MODEL_UNAVAILABLE');
    const evidence = evidenceOf(offered, model.id);
    const { controlModel, cliVersion } = offered;
    // Checked here as well, since the catalog may lack the field and the value is handed to the
    // tool as its model.
    if (!isText(controlModel) || !CONTROL_MODEL.test(controlModel)) {
      throw failure('CODEX_IMAGE_CONTROL_MODEL_UNAVAILABLE');
    }
    const asked = readImageAsked(request);
    const { operationId, aspectRatio, size, sourceNodeId, canvasId, position, expectedRevision } = asked;
    // Stands before anything is created below these folders, as a link in their place would send
    // the writes elsewhere.
    refuseLinks([projectsRoot, join(projectsRoot, projectId)]);
    const referenceAssetIds = readReferences(request, route);
    // Looked up with the catalog read above, so a refresh in the meantime can't swap the tool.
    const tool = catalog.toolOf(offered);
    if (!tool?.enabled) throw failure('CODEX_IMAGE_CLI_UNAVAILABLE');

    // These fields decide whether a repeated request is the same one. The prompt is kept only as
    // its hash. The timeout and the expected revision are left out, so a repeat may change them
    // without a conflict.
    const stored = {
      ...(canvasId !== undefined && { canvasId }),
      operation,
      requestedModelId: modelId,
      resolvedModelId: model.id,
      sourceNodeId,
      promptSha256: sha256(asked.prompt),
      aspectRatio: aspectRatio ?? null,
      width: size?.width ?? null,
      height: size?.height ?? null,
      referenceAssetIds,
      position: position ?? null,
    };
    // `JSON.stringify` keeps the order of the keys, so adding, renaming or moving a field above
    // changes the fingerprint, and repeats of operations already on disk would be answered as
    // conflicts.
    const requestFingerprint = sha256(JSON.stringify(stored));
    const places = operationPlaces(storage, projectId, operationId);
    await makeFolderIn(places.project, 'exports');
    // Comes before the basis is captured: a repeat is answered from its record even if the project
    // has moved on since. Without this return the tool would be asked twice for one operation.
    if (existsSync(places.folder)) {
      return answerAgain(places, { projectId, operationId, requestFingerprint });
    }

    // Captured before the drawing, which can take long, and handed to `settle` at the end, so that
    // the picture is settled against the project as it was when asked for.
    const basis = await settlement.capture(projectId, expectedRevision, sourceNodeId, canvasId);
    const files = { repository, storage, mediaProbe };
    const { imageInputs, conditioning } = await readReferenceImages(files, projectId, referenceAssetIds);
    const record: OperationRecord = {
      operationId,
      projectId,
      providerId: PROVIDER_ID,
      requestFingerprint,
      request: stored,
      conditioning,
      outputs: [],
      execution: { modelId: model.id, ...evidence, controlModel, cliVersion },
      status: 'running',
      retryGeneration: false,
    };
    // An earlier picture is sought by the same request and the same state of the references. If
    // there is one, it is taken over below and the tool isn't started.
    const interrupted = await takeInterrupted(storage, repository, places, {
      projectId,
      request: stored,
      conditioning,
    });
    // The refusals for a bad request, a changed project or unreadable references stand above this
    // line, so they don't use up the operation.
    claimOperation(places, record);
    const release = holdOperation(places);
    const key = `${projectId}:${operationId}`;
    const cancelling = new AbortController();
    running.set(key, cancelling);
    const outputs: Saved[] = [];
    // The file is written before the record, so the record never names a picture that isn't there.
    // `record` is changed in place, and the refusal written in `catch` therefore still lists the
    // outputs.
    const keep = async (item: Pick<CodexNativeImageItem, 'id'>, bytes: Buffer) => {
      outputs.push(await saveNativeImage(places, item, outputs.length + 1, bytes));
      Object.assign(record, { outputs, status: 'native-output-saved' });
      writeOperationRecord(places, record);
    };
    // `forget` comes last: if the copy or the record fails, the interrupted picture is still where
    // it was and can be taken over another time.
    const takeOver = async ({ path, itemId, forget }: InterruptedPicture) => {
      await keep({ id: itemId }, await readFile(path));
      forget();
      return { itemId };
    };
    // The picture arrives through `onImage` and not as the result of the run. It comes as text
    // through `nativeBytes` or as a file through `savedBytes`, and both ways end in `keep`.
    const draw = () =>
      run({
        command: tool.command,
        env: tool.env,
        cwd: places.folder,
        model: controlModel,
        imageInputs,
        prompt: promptFor(asked, referenceAssetIds.length),
        timeoutMs: asked.timeoutMs,
        signal: cancelling.signal,
        onImage: async (item) =>
          keep(item, item.result === '' ? await savedBytes(places, tool, item) : nativeBytes(item.result)),
      });
    try {
      const native = await (interrupted ? takeOver(interrupted) : draw());
      // None and two are both refused. With two, both files stay in the folder, and the first is
      // named as recoverable.
      if (outputs.length !== 1) throw failure('CODEX_IMAGE_NATIVE_OUTPUT_MISSING');
      // Checked again because the references may have changed during the drawing. The picture
      // would then claim to be based on something the project no longer holds.
      await requireSameReferences(files, projectId, referenceAssetIds, conditioning);
      // Without a requested size the spread adds nothing. The path that comes back, and not the
      // native file's, is what gets settled.
      const { sourcePath, outputSizing } = await prepareImageOutputSize({
        sourcePath: outputs[0]!.path,
        ...size,
        directory: places.folder,
        mediaProbe,
        signal: cancelling.signal,
        ...(ffmpegCandidates && { ffmpegCandidates }),
      });
      const sized = outputSizing && { outputSizing };
      // The ids are derived from the operation, so they can be worked out again from its id alone.
      // `isStillThere` later compares `source`, `providerId`, `modelId` and `operationId` of this
      // provenance; changing one of them here would keep finished operations from being answered
      // again.
      const settled = await settlement.settle({
        projectId,
        canvasId,
        basis,
        sourceNodeId,
        sourcePath,
        kind: 'image',
        operation,
        position,
        outputName: places.outputName,
        ...imageIdsOf(operationId),
        provenance: {
          source: SOURCE,
          providerId: PROVIDER_ID,
          modelId: model.id,
          ...evidence,
          controlModel,
          cliVersion,
          operationId,
          ...native,
          conditioning,
          ...sized,
        },
      });
      // The whole answer goes into the record, since `answerAgain` returns it from there. It must
      // therefore survive being written as JSON.
      const result = {
        ...settled,
        metadata: { ...settled.metadata, ...sized },
        operationId,
        providerId: PROVIDER_ID,
        modelId: model.id,
        ...evidence,
        historyRef: `project-ledger:${settled.ledgerId}`,
        native,
      };
      writeOperationRecord(places, { ...record, status: 'succeeded', result });
      return result;
    } catch (error) {
      // `outputs[0]` is set as soon as a picture was saved, so a failure in sizing or settling
      // still tells where it lies.
      const refusal = refusalOf(operationId, {
        ...failureFields(error, outputs[0]?.path),
        operationRecordPath: places.record,
      });
      try {
        writeOperationRecord(places, { ...record, ...refusal });
      } catch {
        // The answer says the same.
      }
      return refusal;
    } finally {
      // Runs on success and refusal alike; an entry left behind would make the operation look as
      // if it were still running.
      running.delete(key);
      release?.();
    }
  }

  /** The tool was asked already. What came of it is answered once more, if it is still what it was. */
  async function answerAgain(
    places: OperationPlaces,
    {
      projectId,
      operationId,
      requestFingerprint,
    }: { projectId: string; operationId: string; requestFingerprint: string },
  ): Promise<JsonObject> {
    const record = readOperationRecord(places);
    // A record that is missing or names another operation, project or provider says nothing
    // reliable, but its folder still shows an attempt, so the tool is not asked.
    const isOwn =
      record?.operationId === operationId &&
      record.projectId === projectId &&
      record.providerId === PROVIDER_ID;
    const refused = (errorCode: string, fields: JsonObject = {}) =>
      refusalOf(operationId, { error: errorCode, errorCode, ...fields, operationRecordPath: places.record });
    if (!isOwn) return refused('CODEX_IMAGE_OPERATION_ALREADY_ATTEMPTED');
    // The same operation id with another prompt, size or reference is a conflict, and the earlier
    // result is not handed out for it.
    if (record.requestFingerprint !== requestFingerprint) return refused('CODEX_IMAGE_OPERATION_ID_CONFLICT');
    const result = objectOf(record.result);
    if (record.status === 'succeeded' && (await isStillThere(places, projectId, operationId, result))) {
      return { ...result, reusedOperation: true };
    }
    // The path named by a refusal comes before the first saved output. Each must still be an image
    // file in the project before it is offered for recovery.
    const kept = [record.recoverableOutputPath, objectOf(listOf(record.outputs)[0]).path];
    const recoverableOutputPath = kept.find((path) => isImageFile(places.project, path));
    return refused(
      'CODEX_IMAGE_OPERATION_ALREADY_ATTEMPTED',
      recoverableOutputPath ? { recoverableOutputPath } : {},
    );
  }

  async function isStillThere(
    { project }: OperationPlaces,
    projectId: string,
    operationId: string,
    { ok, outputPath, sha256: digest, assetId, modelId }: JsonObject,
  ): Promise<boolean> {
    // The cheap checks come first, then the hash of the whole file, and the repository last. The
    // file and the asset must both carry the recorded digest, so a picture replaced on either side
    // is not answered as the old result.
    if (ok !== true || !isImageFile(project, outputPath)) return false;
    if ((await hashInBlocks(outputPath)).sha256 !== digest) return false;
    const asset = await repository.getAsset(projectId, String(assetId));
    const made = objectOf((asset as JsonObject | undefined)?.provenance);
    // Only an explicit `false` counts as unavailable; an asset without the field passes.
    return (
      Boolean(asset) &&
      !asset!.tombstoned &&
      asset!.available !== false &&
      asset!.sha256 === digest &&
      made.source === SOURCE &&
      made.providerId === PROVIDER_ID &&
      made.operationId === operationId &&
      made.modelId === modelId
    );
  }

  /** Of a picture that the tool has left in a file. Its home holds more than pictures, and nothing else may come from there. */
  async function savedBytes(
    { folder }: OperationPlaces,
    { env }: CodexImageCli,
    { savedPath }: CodexNativeImageItem,
  ): Promise<Buffer> {
    // A relative path is taken from the operation's folder, which is the working folder of the
    // tool.
    const path = resolve(folder, savedPath || '.');
    const isOwn = isSavedIn(folder, path);
    // A file in the operation's own folder is accepted by its place alone. One in the tool's home
    // must also be recognised as an image by the probe, and a probe that fails counts as no.
    const isPicture =
      !isOwn &&
      isSavedIn(codexHome(env), path) &&
      (await mediaProbe.inspect(path, 'image').then(
        () => true,
        () => false,
      ));
    if (!isOwn && !isPicture) throw failure('CODEX_IMAGE_SAVED_OUTPUT_INVALID');
    return readFile(path);
  }

  return Object.freeze({
    async catalog({ view }: { view?: unknown } = {}): Promise<CodexImageCatalog | JsonObject> {
      const found = await catalog.read();
      // The node picker gets these four fields only, so the command, its path and the workspace
      // root stay out of that view.
      const shown = ['schema', 'providerId', 'models', 'nativeImageGeneration'];
      return view === 'node-picker' ? pick(found, shown) : found;
    },
    generate,
    recover: createCodexImageRecovery({
      repository,
      storage,
      settlement,
      mediaProbe,
      running,
      ...(ffmpegCandidates && { ffmpegCandidates }),
    }),
    cancelAll(): void {
      // This only signals. Each request then ends by itself, writes its refusal and removes its
      // own entry.
      for (const cancelling of running.values()) cancelling.abort();
    },
  });
}

/** Only what is known of the model that has drawn. */
function evidenceOf({ fixedModelContract: fixed }: CodexImageCatalog, modelId: string): JsonObject {
  // For the native id the answer depends on the version: `0.144.5` has a contract and gives
  // `gpt-image-2`, while a version without one gives only `tool-managed-not-exposed`. Any other id
  // is reported as it is.
  const actualImageModelId = modelId === NATIVE_MODEL_ID ? fixed?.id : modelId;
  return actualImageModelId === undefined
    ? { imageModelSource: 'tool-managed-not-exposed' }
    : { actualImageModelId, imageModelSource: fixed?.source ?? 'codex-image-catalog' };
}

function refuseLinks(folders: readonly string[]): void {
  if (folders.some((folder) => lstatSync(folder).isSymbolicLink()))
    throw failure('file_reparse_point_denied');
}

function promptFor({ prompt, aspectRatio, size }: ImageAsked, references: number): string {
  // These are wishes to the model. A size of 1024 by 768 adds `Requested dimensions: 1024x768.`,
  // but the pixels are dealt with afterwards by `prepareImageOutputSize`.
  const constraints = [
    'Generate exactly one image.',
    aspectRatio ? `Requested aspect ratio: ${aspectRatio}.` : '',
    size ? `Requested dimensions: ${size.width}x${size.height}.` : '',
    references > 0 ? `Use the ${references} supplied project image references faithfully.` : '',
  ];
  return `${constraints.join(' ')}\n\n${prompt}`;
}

async function saveNativeImage(
  places: OperationPlaces,
  { id: itemId }: Pick<CodexNativeImageItem, 'id'>,
  count: number,
  bytes: Buffer,
): Promise<Saved> {
  // Counted from 1, so the first picture is `native-1.bin`. The `wx` flag makes the write fail if
  // the file exists, so a saved picture is never overwritten.
  const path = join(places.folder, `native-${count}.bin`);
  // Flushed, since the record will say that the picture is here, and the tool is not asked for it again.
  await writeFile(path, bytes, { flag: 'wx', flush: true });
  return { path, itemId };
}

/** Of the one text that stands for these bytes. */
export function nativeBytes(result: unknown): Buffer {
  // Length and alphabet are checked before decoding, because `Buffer.from` skips characters that
  // aren't base64 instead of failing.
  const isCoded = isText(result) && result.length <= MAX_BASE64 && BASE64.test(result);
  const bytes = Buffer.from(isCoded ? result : '', 'base64');
  // Encoding the bytes again must give the same text. `QQ==` and `QR==` both decode to the single
  // byte 0x41, but only `QQ==` comes back, so `QR==` is refused, as is `QQ` without its padding.
  if (bytes.length < 1 || bytes.length > MAX_IMAGE_BYTES || bytes.toString('base64') !== result) {
    throw failure('CODEX_IMAGE_BYTES_INVALID');
  }
  return bytes;
}

function failureFields(error: unknown, nativeOutput: string | undefined): JsonObject {
  // A failure of the settlement that can be recovered brings its own fields, and they are passed
  // on unchanged.
  const kept = recoverableGeneratedOutputFailure(error);
  if (kept) return kept;
  const message = messageOf(error);
  // `CODEX_IMAGE_BYTES_INVALID` passes as it is, while a system message such as `ENOENT: no such
  // file` has spaces and small letters and becomes `CODEX_IMAGE_HOST_FAILED`.
  const errorCode = CODE.test(message) ? message : 'CODEX_IMAGE_HOST_FAILED';
  const { nativeError } = error as { nativeError?: unknown };
  return {
    error: errorCode,
    errorCode,
    ...(isObject(nativeError) && { nativeError }),
    ...(nativeOutput !== undefined && { recoverableOutputPath: nativeOutput }),
  };
}
