// Brings the missing asset of a node back from a file that the user chose.

import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { type Failure, failureOf, renamed, thrown } from '../../../config/contracts/failure.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { ASSET_RECOVERY_MESSAGES } from '../../../config/contracts/messages/asset-recovery.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { onNewestRevision } from '../../backend/on-newest-revision.ts';
import { isMadeAnew } from '../../media/resources/made-anew.ts';
import { relinkAssetToFile } from '../../model/assets/relink-asset.ts';

export type RecoverableKind = 'image' | 'video' | 'audio' | 'file';

export interface AssetRecoveryRequest {
  authority: LocalBackend;
  projectId: string | undefined;
  node: CanvasNode;
  file: File;
  /**
   * Replaces `verifyRecoveredFile`, both for the chosen file and for what is read back.
   */
  verify?: (file: Blob, kind: RecoverableKind) => Promise<void>;
}

export interface AssetRecoveryResult {
  assetId: string;
  blob: Blob;
  /**
   * The backend's answer to the relink, as it came.
   */
  result: unknown;
}

const MEDIA_TIMEOUT_MS = 15_000;
const URL_RELEASE_MS = 1000;
const KINDS: Readonly<Record<string, RecoverableKind>> = {
  image: 'image',
  image_edit: 'image',
  asset: 'image',
  video: 'video',
  clip: 'video',
  output: 'video',
  audio: 'audio',
  audio_edit: 'audio',
  voice_change: 'audio',
};

/** Who looks for a fault in the file then looks in vain. */
const NO_FAULT_OF_FILE: ReadonlySet<string> = new Set(['ENOSPC', 'upload_too_large_for_browser']);

/** What a person is told when missing media could not be put back. */
export function assetRecoveryFailure(error: unknown): Failure {
  // Renamed first, so that these two backend codes are looked up under the names used for
  // recovery.
  const failed = renamed(error, {
    revision_conflict: 'ASSET_RECOVERY_CONFLICT',
    asset_not_found: 'ASSET_RELINK_NOT_FOUND',
  });
  // Codes outside both lists become one general failure. An own-property check keeps inherited
  // names such as 'toString' from passing as known.
  const isKnown = Object.hasOwn(ASSET_RECOVERY_MESSAGES, failed.code) || NO_FAULT_OF_FILE.has(failed.code);
  return isKnown ? failed : failureOf('ASSET_RECOVERY_FAILED');
}

/**
 * A backend must offer at least one of these for a recovery to start.
 */
const RELINKS = [
  'projectRelinkAssetFromFile',
  'projectRelinkAsset',
  'projectRelinkAssetPath',
  'projectRelinkAssetBytes',
] as const;

/**
 * Finds the asset id and kind, verifies the file, relinks it, then reads the asset back and
 * compares. The checks come before the relink, so a file that fails them is not linked. An error
 * after the relink doesn't undo it: the caller sees a failure although the asset may already point
 * to the new file.
 */
export async function recoverNodeAssetFromFile({
  authority,
  projectId,
  node,
  file,
  verify = verifyRecoveredFile,
}: AssetRecoveryRequest): Promise<AssetRecoveryResult> {
  const canRelink = RELINKS.some((name) => authority.offers(name));
  if (!projectId || !canRelink || !authority.offers('projectOpen', 'projectReadWebFile')) {
    throw new Error('ASSET_RECOVERY_UNAVAILABLE');
  }
  const assetId = missingAssetId(node, projectId);
  if (!assetId) throw new Error('ASSET_RECOVERY_ID_MISSING');
  const kind = await assetKind(authority, projectId, assetId, node);
  // What comes back of such a photo is another file, which pages can draw.
  const isOther = await isMadeAnew(file);
  if (!isOther) await verify(file, kind);

  const { document } = await authority.projectOpen({ projectId });
  // Looked up in the stored document, since the node passed in may have been deleted there by now.
  if (!document.nodes.some(({ id }) => id === node.id)) throw new Error('ASSET_RECOVERY_NODE_MISSING');
  // The canvas stores at the same time, at least the sizes of its cards.
  const result = await onNewestRevision(authority, projectId, async (expectedRevision) => {
    const answer = await relinkAssetToFile(authority, { projectId, assetId, expectedRevision, file });
    if (!answer) throw new Error('ASSET_RECOVERY_UNAVAILABLE');
    return answer as { ok: boolean; error?: unknown };
  });
  // A refusal without an error of its own counts as a revision conflict, which
  // `assetRecoveryFailure` turns into ASSET_RECOVERY_CONFLICT.
  if (result.ok === false) throw thrown(result.error ? result : 'revision_conflict');

  const blob = await readBack(authority, projectId, assetId);
  // A photo that is made anew can't match the chosen file byte for byte, so it is left out of the
  // comparison.
  if (!isOther && !(await sameBytes(file, blob))) throw new Error('ASSET_RECOVERY_READ_MISMATCH');
  // For a photo made anew this is the first and only check that it can be shown.
  await verify(blob, kind);
  return { assetId, blob, result };
}

/** Fails when the page can't show the file as that kind of media. */
export async function verifyRecoveredFile(file: Blob, kind: RecoverableKind): Promise<void> {
  if (file.size === 0) throw new Error('ASSET_RECOVERY_FILE_EMPTY');
  if (kind === 'file') return;
  // Vector pictures have no pixels to decode: only an element draws them.
  const hasPixels = kind === 'image' && file.type !== 'image/svg+xml';
  if (hasPixels && typeof createImageBitmap === 'function') {
    const bitmap = await createImageBitmap(file).catch(() => undefined);
    if (!bitmap) throw new Error('ASSET_RECOVERY_DECODE_FAILED');
    // Frees the decoded pixels at once; only the fact that decoding worked matters.
    bitmap.close();
    return;
  }
  const url = URL.createObjectURL(file);
  try {
    await loadMedia(url, kind);
  } finally {
    // Runs after success and failure alike. Without it the URL would keep the file's data alive as
    // long as the page.
    setTimeout(() => URL.revokeObjectURL(url), URL_RELEASE_MS);
  }
}

function loadMedia(url: string, kind: 'image' | 'video' | 'audio'): Promise<void> {
  const element = kind === 'image' ? new Image() : document.createElement(kind);
  return new Promise<void>((resolve, reject) => {
    // Can be called again by the timer after an error event; a promise that has settled ignores
    // that.
    const fail = () => reject(new Error('ASSET_RECOVERY_DECODE_FAILED'));
    // Media that fires neither event would otherwise keep the recovery waiting forever.
    const timer = setTimeout(fail, MEDIA_TIMEOUT_MS);
    const settle = () => {
      clearTimeout(timer);
      // Loading alone isn't enough: a picture without width or height fails, and so does media
      // whose duration is 0, NaN or infinite.
      const isSound =
        element instanceof HTMLImageElement
          ? element.naturalWidth > 0 && element.naturalHeight > 0
          : Number.isFinite(element.duration) && element.duration > 0;
      if (isSound) resolve();
      else fail();
    };
    element.addEventListener('error', fail, { once: true });
    element.addEventListener(kind === 'image' ? 'load' : 'loadedmetadata', settle, { once: true });
    if (element instanceof HTMLMediaElement) element.preload = 'metadata';
    element.src = url;
  }).finally(() => {
    if (!(element instanceof HTMLMediaElement)) return;
    // A media element may go on loading, so its source is taken away and load() makes it let go of
    // it. Pictures need none of this.
    element.pause();
    element.removeAttribute('src');
    element.load();
  });
}

/**
 * Ids reported missing come first, then the node's current asset, then its views; an empty string
 * means that none was found. The project's prefix is cut only before 'asset:': in project 'p',
 * 'p:asset:a' becomes 'asset:a', while 'q:asset:a' stays whole.
 */
function missingAssetId(node: CanvasNode, projectId: string): string {
  const { assetMissingIds = [], assetViews = [] } = dataOf(node);
  const shown = assetMissingIds.find(Boolean) || currentProjectMediaAssetId(node);
  const id = shown || assetViews.find(({ assetId }) => assetId)?.assetId || '';
  const prefix = `${projectId}:`;
  return id.startsWith(`${prefix}asset:`) ? id.slice(prefix.length) : id;
}

async function assetKind(
  authority: LocalBackend,
  projectId: string,
  assetId: string,
  node: CanvasNode,
): Promise<RecoverableKind> {
  const models = objectOf(await authority.projectReadModels({ projectId }));
  const record = objectOf(objectOf(models.assets)[assetId]);
  const stored = (['image', 'video', 'audio', 'file'] as const).find((kind) => kind === record.kind);
  const { mimeType = '' } = dataOf(node);
  const byMime = (['image', 'video', 'audio'] as const).find((kind) => mimeType.startsWith(`${kind}/`));
  // The project's own record wins over the node's type, and that over the MIME type. An
  // 'image_edit' node whose asset is recorded as 'video' is thus checked as a video.
  return stored ?? KINDS[node.type] ?? byMime ?? 'file';
}

async function readBack(authority: LocalBackend, projectId: string, assetKey: string): Promise<Blob> {
  const read = await authority.projectReadWebFile({ projectId, assetKey }).catch(() => undefined);
  // The backend may answer with the blob itself or with an object that holds it. A failed read, a
  // missing blob and an empty one all end in the same error.
  const blob = read instanceof Blob ? read : objectOf(read).blob;
  if (!(blob instanceof Blob) || blob.size === 0) throw new Error('ASSET_RECOVERY_READ_FAILED');
  return blob;
}

async function sameBytes(one: Blob, other: Blob): Promise<boolean> {
  // Spares reading both files when they differ in length, and is needed for the result too: the
  // comparison below walks the left side only, so [1, 2] would pass against [1, 2, 3].
  if (one.size !== other.size) return false;
  const [left, right] = await Promise.all([one.arrayBuffer(), other.arrayBuffer()]);
  const bytes = new Uint8Array(right);
  return new Uint8Array(left).every((byte, index) => byte === bytes[index]);
}
