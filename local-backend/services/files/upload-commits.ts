// Uploads in stages: the bytes first, then one commit that places them all. A client that lost the answer sends the same
// commit again and learns what became of it; nothing comes in twice.
import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import { anyRevisionFrom } from '../../../config/contracts/asset-import-request.ts';
import type {
  AssetPlacement,
  StagedUpload,
  UploadCommit,
  UploadCommitAnswer,
  UploadCommitItem,
  UploadCommitReceipt,
  UploadReleased,
} from '../../../config/contracts/asset-operations.ts';
import {
  type UPLOAD_ABORT,
  UPLOAD_OPERATION_ID,
  type UPLOAD_RELEASE,
} from '../../../config/contracts/asset-requests.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { projectIdFrom, requirePayload } from '../../../config/contracts/identifiers.ts';
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  objectOf,
  pick,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { MAX_UPLOAD_ITEMS } from '../../../config/contracts/limits.ts';
import type { OnCanvas } from '../../../config/contracts/operations/inputs.ts';
import type { ProjectSnapshot } from '../../../config/contracts/project-answers.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { type Of, required } from '../../../config/contracts/schema.ts';
import { asRead } from '../../../config/contracts/values/clicked-names.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { hashInBlocks } from '../../files/metered-copy.ts';
import { safeName } from '../../files/safe-file-name.ts';
import { mimeFor, UNKNOWN_TYPE } from '../../media/delivery/mime-for.ts';
import type { GeneratedAssetImport } from '../../repositories/generations/generated-asset-import.ts';
import { bytesFromBase64 } from './base64.ts';
import { type FileServiceContext, releaseStaged } from './project-asset-access.ts';

/** For the backend's own services only; no request can carry them. */
export interface CommitOptions {
  /**
   * Handed to storage when the staged path is resolved, and required by importGenerated.
   */
  generatedOutput?: boolean;
  /**
   * Its presence alone sends a commit through importGenerated instead of importAssets.
   */
  generatedOutputBasis?: object;
  /** Whatever else was edited meanwhile. */
  onAnyRevision?: true;
}

/**
 * The document is left out because a repeated commit reads the project again and answers with its
 * state at that time.
 */
interface StoredReceipt {
  /**
   * Covers the canvas, the node to attach to and the items, but not the expected revision: a
   * repeat may carry a newer one and still counts as the same commit.
   */
  fingerprint: string;
  receipt: Omit<UploadCommitReceipt, 'document'>;
  canvasId: string;
}

const NO_OPERATION = '00000000-0000-4000-8000-000000000000';
/**
 * Beyond this the oldest receipt goes. A repeat of that commit then has to be recognised by
 * committedBefore.
 */
const MAX_UPLOAD_RECEIPTS = 256;

/**
 * The receipts live in this closure, so they end with the process, and a second call of this
 * function would not know those of the first.
 */
export function createUploadCommits(context: FileServiceContext) {
  const { repository, storage } = context;
  const receipts = new Map<string, StoredReceipt>();

  async function upload(request: unknown): Promise<StagedUpload> {
    const { name: given, mimeType, dataBase64, fromPhone, ...payload } = requirePayload(request);
    // A lost phone would leave a program among the project's pictures.
    const called = String(given ?? '');
    const name = fromPhone === true ? asRead(called) : called;
    const projectId = projectIdFrom(payload);
    // Opened before the bytes are decoded and staged, so nothing is written for a project that
    // can't be opened.
    await repository.openProject(projectId);
    const staged = storage.stage(projectId, name, bytesFromBase64(dataBase64));
    const { path, size, sha256: digest } = staged;
    const type = mimeFor(name, mimeType);
    return { ok: true, projectId, path, relative: path, staged: true, size, sha256: digest, mimeType: type };
  }

  // Answers from a receipt if there is one, then from what the project already holds, and only
  // then hashes the staged files and imports them. The receipt is stored before the staged files
  // are released. Items are checked in prepareItems, after both lookups, so the steps before it
  // must cope with malformed ones.
  async function commit(
    request: OnCanvas & UploadCommit,
    options: CommitOptions = {},
  ): Promise<UploadCommitAnswer> {
    const projectId = projectIdFrom(requirePayload(request));
    const { operationId, items, canvasId, expectedRevision, attachToDezuDezuruNodeId, audit, isStep } =
      request;
    required(UPLOAD_OPERATION_ID, operationId, 'upload_operation_id_invalid');
    if (!Array.isArray(items) || items.length < 1 || items.length > MAX_UPLOAD_ITEMS) {
      throw new Error('upload_commit_items_invalid');
    }
    const key = `${projectId}:${operationId}`;
    // An absent canvas and a null one hash alike. JSON.stringify keeps the order of the fields, so
    // a repeat has to send its items with their fields in the same order.
    const fingerprint = sha256(JSON.stringify([canvasId ?? null, attachToDezuDezuruNodeId ?? null, items]));
    const known = receipts.get(key);
    if (known && known.fingerprint !== fingerprint) throw new Error('upload_operation_reused');
    if (known) {
      // The receipt tells what was placed; revision, document and time are those of now. A commit
      // that made revision 5 may be answered with 8 if others have edited since.
      const { revision, document, updatedAt } = await repository.openProject(projectId, {
        canvasId: known.canvasId,
      });
      return { ...known.receipt, revision, document, updatedAt, idempotent: true };
    }
    const stagedPaths = items.map((item) => item?.stagingPath);
    // Has to come before prepareItems: the earlier commit may have removed its staged files, and
    // hashing them again would fail although the work is done.
    const done = await committedBefore(projectId, request);
    if (done) {
      // A process that died after the commit didn't come to this.
      releaseStaged(context, projectId, stagedPaths);
      return done;
    }

    const prepared = await prepareItems(projectId, items, options);
    // The option of a backend service goes first; the request is asked only without it.
    const { onAnyRevision } = options.onAnyRevision ? options : anyRevisionFrom(request);
    const batch = {
      ...(canvasId !== undefined && { canvasId }),
      expectedRevision,
      audit,
      ...(onAnyRevision && { onAnyRevision }),
      ...(isStep === true && { isStep }),
    };
    const answer = options.generatedOutputBasis
      ? await importGenerated(projectId, request, prepared, options)
      : await repository.importAssets(projectId, { ...batch, attachToDezuDezuruNodeId, items: prepared });
    // A refused commit leaves no receipt and keeps its staged files, so the client can send it
    // again with another revision without uploading anew.
    if (!answer.ok) return answer;
    const { document, ...rest } = answer;
    const committed = answer.placements.map(({ requestedAssetId: _, ...placement }) => placement);
    const receipt = { ...rest, operationId, committed };
    receipts.set(key, {
      fingerprint,
      receipt,
      canvasId: canvasId ?? document.canonicalCanvasId ?? projectId,
    });
    // A Map gives its keys in the order they were added, so the first is the oldest. Each commit
    // adds at most one, so removing one is enough: at 257 it goes back to 256.
    if (receipts.size > MAX_UPLOAD_RECEIPTS) receipts.delete(receipts.keys().next().value!);
    releaseStaged(context, projectId, stagedPaths);
    return { ...receipt, document };
  }

  /** What an earlier process committed is told by the assets and nodes that it left. */
  async function committedBefore(
    projectId: string,
    { operationId, items, canvasId }: OnCanvas & UploadCommit,
  ): Promise<UploadCommitReceipt | undefined> {
    // Without an asset id on each item nothing can be looked up, and the commit goes on as a new
    // one. Malformed items also leave here, for prepareItems to refuse.
    if (!items.every((item) => isObject(item) && isNonEmptyText(item.assetId))) return undefined;
    const named = await Promise.all(items.map(({ assetId }) => repository.getAsset(projectId, assetId!)));
    const project = await repository.openProject(projectId, { canvasId });
    // Keeps the order of the items. After the two length checks below, found[at] therefore belongs
    // to items[at], on which the rest of this method relies.
    const assets = await Promise.all(
      items.map((item, at) => named[at] ?? reusedContent(projectId, project, item)),
    );
    const found = assets.filter((asset) => asset !== undefined);
    if (found.length === 0) return undefined;
    // With two of three items found, neither answer would be true: it isn't done, and importing it
    // all would bring two in again.
    if (found.length < items.length) throw new Error('upload_commit_partial_conflict');
    const fits = items.every((item, at) =>
      fitsItem(item, found[at]!, named[at] !== undefined, canvasId === undefined ? undefined : project),
    );
    if (!fits) throw new Error('upload_operation_reused');
    // An asset found under the id asked for names its own node. Reused content may stem from
    // another node, so there the node of the item is told.
    const committed = found.map(({ assetId, sourceNodeId, sha256: digest, size }, at) => ({
      assetId,
      nodeId: (named[at] && sourceNodeId) || items[at]!.nodeId!,
      sha256: digest!,
      size: size!,
    }));
    const { revision, document, updatedAt } = project;
    return {
      ok: true,
      projectId,
      revision,
      document,
      updatedAt,
      operationId,
      committed: committed as AssetPlacement[],
      idempotent: true,
    };
  }

  /** Content that the project had already kept its own asset: then the new node tells that it came in. */
  async function reusedContent(
    projectId: string,
    { document }: ProjectSnapshot,
    item: UploadCommitItem,
  ): Promise<ProjectAsset | undefined> {
    // Looks at the asset that the item's node shows now and compares its hash. Without a hash in
    // the item there is nothing to prove that the content is the same, so it counts as not found.
    const assetId = assetOfNode(document.nodes.find(({ id }) => id === item.nodeId));
    if (item.attachOnly || !item.sha256 || assetId === undefined) return undefined;
    const asset = await repository.getAsset(projectId, assetId);
    return asset?.sha256 === item.sha256.toLowerCase() ? asset : undefined;
  }

  async function prepareItems(
    projectId: string,
    items: UploadCommitItem[],
    { generatedOutput }: CommitOptions,
  ) {
    // One staged file serves one item: the same path twice in a commit is refused.
    const paths = new Set<string>();
    const prepared = [];
    for (const item of items) {
      if (!isObject(item)) throw new Error('upload_commit_item_invalid');
      const { stagingPath, name, ...fields } = item;
      const mimeType = mimeFor(name || stagingPath, item.mimeType);
      if (paths.has(stagingPath)) throw new Error('upload_commit_path_duplicate');
      paths.add(stagingPath);
      const sourcePath = storage.resolveStaging(projectId, stagingPath, { generatedOutput });
      // Others are served meanwhile: thirty files may take a second.
      const identity = await hashInBlocks(sourcePath);
      // The hash is optional, but if the client gave one, the staged bytes must still have it.
      // Upper case is accepted.
      if (item.sha256 && String(item.sha256).toLowerCase() !== identity.sha256) {
        throw new Error('upload_staging_identity_mismatch');
      }
      // The spread comes first so that the label, size and hash worked out here replace what the
      // request said of them.
      prepared.push({
        ...(fields as Required<Pick<UploadCommitItem, 'kind' | 'nodeId'>>),
        sourcePath,
        label: textOf(item.label) || safeName(name || basename(sourcePath)),
        // The project knows more kinds of media: one that is only said to be some file would never be played.
        mimeType: mimeType === UNKNOWN_TYPE ? undefined : mimeType,
        byteSize: identity.size,
        sha256: identity.sha256,
      });
    }
    return prepared;
  }

  async function importGenerated(
    projectId: string,
    { attachToDezuDezuruNodeId, audit }: UploadCommit,
    items: GeneratedAssetImport[],
    { generatedOutput, generatedOutputBasis }: CommitOptions,
  ): ReturnType<typeof repository.importAssets> {
    const [item] = items;
    // This way takes exactly one sound, marked as generated output, and can't attach it to a node
    // as well. Anything else is refused before the repository is called.
    if (!generatedOutput || items.length !== 1 || item?.kind !== 'audio' || attachToDezuDezuruNodeId) {
      throw new Error('generated_output_basis_invalid');
    }
    const payload = { ...item, bindGeneratedAudio: true, forceCopy: true, audit };
    const answer = await repository.importGeneratedAsset(projectId, generatedOutputBasis ?? {}, payload);
    return answer as Awaited<ReturnType<typeof repository.importAssets>>;
  }

  // Forgets the receipt and touches no files. The same operation id sent later is judged by
  // committedBefore alone.
  function finalize(request: Of<typeof UPLOAD_RELEASE>): UploadReleased {
    const { operationId } = request;
    const projectId = projectIdFrom(request);
    receipts.delete(`${projectId}:${operationId}`);
    return { ok: true, projectId, operationId };
  }

  // Removes staged files and leaves receipts alone. Unlike releaseStaged it lets a failed removal
  // through, so the caller learns of it and later paths are not tried.
  function abort(request: Of<typeof UPLOAD_ABORT>): UploadReleased {
    const { operationId = NO_OPERATION, paths } = request;
    const projectId = projectIdFrom(request);
    for (const path of paths) storage.removeStaging(projectId, String(path));
    return { ok: true, projectId, operationId };
  }

  /** One file into one node, in one call. */
  async function uploadToNode(request: JsonObject, view: string): Promise<UploadCommitAnswer> {
    const item = objectOf(request.item);
    const { projectId, canvasId, expectedRevision, fromPhone } = request;
    const isAttachment = view === 'node-attachment';
    const isModel = /\.(?:glb|gltf)$/i.test(String(item.name));
    // An attachment needs no canvas and may be any file. For an empty node the canvas is required,
    // and kind "file" passes only for models: "chair.glb" is taken, "notes.pdf" is not.
    const isValid =
      [projectId, item.nodeId, item.assetId, item.name].every(isNonEmptyText) &&
      (isAttachment || isNonEmptyText(canvasId)) &&
      Number.isSafeInteger(expectedRevision) &&
      ['image', 'video', 'audio', 'file'].includes(String(item.kind)) &&
      (isAttachment || item.kind !== 'file' || isModel);
    if (!isValid) throw new Error('EMPTY_MEDIA_REPLACEMENT_TARGET_INVALID');
    // Each call has a new id, so a repeated call never meets a receipt; only committedBefore can
    // recognise it, by its asset and node.
    const operationId = randomUUID();
    // The bytes are taken out of the item here, or they would go into the fingerprint and on to
    // the repository with the other fields.
    const { dataBase64, metadata: given, ...fields } = item;
    const { name, mimeType } = item;
    // All else of it would stand on the card, as if its user had written it.
    const metadata =
      fromPhone === true && !isAttachment
        ? { ...pick(objectOf(given), ['width', 'height', 'duration']), changedOnPhoneAt: Date.now() }
        : given;
    const staged = await upload({ projectId, name, mimeType, dataBase64, fromPhone });
    const place = isAttachment ? { attachOnly: true } : { replaceEmptyNode: true };
    // Path and hash of the staged file come after the fields of the request and replace any that
    // it sent. An attachment needs the hash: fitsItem doesn't recognise one without it.
    const entry = {
      ...fields,
      stagingPath: staged.path,
      sha256: staged.sha256,
      ...(metadata !== undefined && { metadata }),
      ...place,
    } as UploadCommitItem;
    // Stays false when the commit throws as well as when it is refused. The caller is never told
    // the staging path, so in both cases the file has to be removed here.
    let isDone = false;
    try {
      const answer = await commit({
        projectId,
        canvasId,
        operationId,
        expectedRevision,
        items: [entry],
      } as OnCanvas & UploadCommit);
      isDone = answer.ok;
      return answer;
    } finally {
      if (isDone) finalize({ projectId: staged.projectId, operationId });
      else releaseStaged(context, staged.projectId, [staged.path]);
    }
  }

  return {
    upload(request: unknown): Promise<StagedUpload | UploadCommitAnswer> {
      const { view, ...payload } = requirePayload(request);
      const isForNode = view === 'empty-node' || view === 'node-attachment';
      return isForNode ? uploadToNode(payload, view) : upload(payload);
    },
    commit,
    // Wrapped as async so that what the plain functions throw becomes a rejection, as with the
    // other methods.
    finalize: async (request: Of<typeof UPLOAD_RELEASE>) => finalize(request),
    abort: async (request: Of<typeof UPLOAD_ABORT>) => abort(request),
  };
}

/**
 * Tells whether an asset found in the project can be what this item once brought in. The canvas is
 * looked at only if the request named one; otherwise project is undefined.
 */
function fitsItem(
  item: UploadCommitItem,
  asset: ProjectAsset,
  isItsOwn: boolean,
  project: ProjectSnapshot | undefined,
): boolean {
  const isSame = !item.sha256 || item.sha256.toLowerCase() === asset.sha256;
  if (asset.tombstoned || !isSame) return false;
  // An attachment stands on no node, so only its hash can identify it.
  if (item.attachOnly) return !asset.sourceNodeId && Boolean(item.sha256);
  // Only an asset under the item's own id must stem from its node; reused content may have come in
  // through another.
  if (isItsOwn && asset.sourceNodeId !== item.nodeId) return false;
  // The node must still show the asset. If it has been given another one since, the commit doesn't
  // count as the same.
  return (
    !project || assetOfNode(project.document.nodes.find(({ id }) => id === item.nodeId)) === asset.assetId
  );
}

/**
 * The id may stand on the node or in its data; the node goes first, and an empty one there gives
 * way to the data.
 */
function assetOfNode(node: CanvasNode | undefined): string | undefined {
  const assetId = node?.assetId || node?.data.assetId;
  return isNonEmptyText(assetId) ? assetId : undefined;
}
