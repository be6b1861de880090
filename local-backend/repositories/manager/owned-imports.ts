// Imports of files that lie in the project's folder already: what an agent wrote there, and what a failed generation left.
import { lstatSync } from 'node:fs';
import { relative } from 'node:path';
import type { OwnedFileImport, SingleAssetImport } from '../../../config/contracts/asset-operations.ts';
import { isObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { importOwnedProjectFile, type OwnedFileProbe } from '../../assets/owned-file-import.ts';
import { ensureContained } from '../../files/contained-path.ts';
import { nodeAssetId } from '../assets/asset-rows.ts';
import { scopedCanvasStore } from '../canvases/canvas-snapshots.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import { importAsset } from '../imports/asset-import.ts';
import { isPreservedOutput } from '../imports/recovered-audio.ts';
import { isUntypedOutput } from '../imports/staged-content.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import type { ProjectAccess } from './project-access.ts';

type OnCanvas<Payload> = Payload & { canvasId?: string };
type Announce = <Answer>(store: ProjectStore, answer: Answer) => Answer;

export interface OwnedImports {
  access: ProjectAccess;
  probe?: OwnedFileProbe;
  /** Tells the project's followers of a successful import. */
  announce: Announce;
}

const LOCKED = 'asset_owned_import_canvas_locked';

export async function importOwnedFile(
  { access, probe, announce }: OwnedImports,
  projectId: string,
  { canvasId, ...payload }: OnCanvas<OwnedFileImport>,
) {
  // The file is read and looked into between the two: the canvas may be locked, or gone, by then.
  const view = () => scopedCanvasStore(access.requireExisting(projectId), canvasId);
  if (canvasId !== undefined) requireSnapshot(view());
  return importOwnedProjectFile({
    projectId,
    payload,
    projectDirectory: access.projectDirectory,
    probe,
    importAsset(item) {
      const store = view();
      if (requireSnapshot(store).stored.document.canvasLocked) throw new Error(LOCKED);
      return announce(store, importAsset(store, item));
    },
  });
}

/** Such a picture or film is meant for the node whose generation broke off. All else that was kept comes in as any file. */
export const isKeptOutput = (item: SingleAssetImport): boolean =>
  isUntypedOutput(item) &&
  item.nodeId === item.sourceNodeId &&
  (item.kind === 'image' || item.kind === 'video');

/**
 * A project that came from somebody else may name any file of this machine as what a generation had left. Only the
 * project's own folder holds such files; others are not even looked into.
 */
export function requireKeptFile({ metadata, sourcePath }: SingleAssetImport, projectDirectory: string): void {
  if (!isPreservedOutput(objectOf(metadata))) return;
  const unavailable = 'media_recovery_preserved_file_unavailable';
  try {
    if (lstatSync(ensureContained(projectDirectory, textOf(sourcePath))).isFile()) return;
  } catch (error) {
    throw new Error(unavailable, { cause: error });
  }
  throw new Error(unavailable);
}

/** Brings what a generation had made before it failed into the node that it was made for. */
export async function importKeptOutput(
  { access, probe, announce }: OwnedImports,
  projectId: string,
  payload: OnCanvas<SingleAssetImport>,
) {
  const store = scopedCanvasStore(access.requireExisting(projectId), payload.canvasId);
  const { revision, document, updatedAt } = requireSnapshot(store);
  const { nodeId, kind, sourcePath, sourceNodeId, replaceEmptyNode, metadata, expectedRevision } = payload;
  if (document.canvasLocked) throw new Error(LOCKED);
  if (expectedRevision !== revision) {
    return { ok: false, error: 'revision_conflict', current: { revision, document, updatedAt } };
  }
  const node = document.nodes.find(({ id }) => id === nodeId);
  const failure = dataOf(node).generationFailure ?? {};
  const slashed = (path: unknown) => textOf(path).replaceAll('\\', '/');
  const isMeant =
    node &&
    node.type === kind &&
    !nodeAssetId({ assetId: node.assetId, data: { assetId: node.data.assetId } }) &&
    replaceEmptyNode === true &&
    sourceNodeId === node.id &&
    isObject(metadata?.provenance) &&
    metadata.provenance.sourceNodeId === node.id &&
    failure.status === 'recoverable-output' &&
    typeof failure.recoverableOutputPath === 'string' &&
    slashed(failure.recoverableOutputPath) === slashed(sourcePath);
  if (!isMeant) throw new Error('media_recovery_preserved_receipt_mismatch');
  const path = relative(access.projectDirectory(projectId), sourcePath).replaceAll('\\', '/');
  return importOwnedProjectFile({
    projectId,
    payload: { projectId, path, expectedRevision, position: node.position },
    projectDirectory: access.projectDirectory,
    recoveryNode: node,
    probe,
    importAsset: (item) => announce(store, importAsset(store, item)),
  });
}
