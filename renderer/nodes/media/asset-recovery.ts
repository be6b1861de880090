// Brings the missing asset of a node back from a file that the user chose.

import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';

export type RecoverableKind = 'image' | 'video' | 'audio' | 'file';

export interface AssetRecoveryRequest {
  authority: LocalBackend | undefined;
  projectId: string | undefined;
  node: CanvasNode;
  file: File;
  verify?: (file: Blob, kind: RecoverableKind) => Promise<void>;
}

export interface AssetRecoveryResult {
  assetId: string;
  blob: Blob;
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

const MESSAGES: ReadonlyMap<string, string> = new Map([
  ['ASSET_RECOVERY_UNAVAILABLE', '当前无法找回资产，请稍后重试。'],
  ['ASSET_RECOVERY_ID_MISSING', '此节点没有可找回的资产记录，请重新导入工程。'],
  ['ASSET_RECOVERY_FILE_EMPTY', '所选文件为空，请选择完整的原始文件。'],
  ['ASSET_RECOVERY_DECODE_FAILED', '所选文件无法预览，请选择可正常打开的素材。'],
  ['ASSET_RECOVERY_READ_FAILED', '文件已保存，但暂时无法读回，请再次找回资产。'],
  ['ASSET_RECOVERY_READ_MISMATCH', '读回的文件与所选素材不一致，请再次找回资产。'],
  ['ASSET_RECOVERY_NODE_MISSING', '节点已被删除，请重新选择要找回资产的节点。'],
  ['revision_conflict', '项目刚刚发生变化，请再次找回资产。'],
  ['ASSET_RELINK_EXTENSION_INVALID', '文件类型不匹配，请选择与原资产同类的文件。'],
  ['asset_relink_extension_invalid', '文件类型不匹配，请选择与原资产同类的文件。'],
  ['ASSET_RELINK_SIZE_INVALID', '文件为空或过大，请选择不超过 100 MB 的完整文件。'],
  ['ASSET_RELINK_NOT_FOUND', '找不到原资产记录，请重新导入工程。'],
  ['asset_not_found', '找不到原资产记录，请重新导入工程。'],
  ['ASSET_RELINK_SOURCE_MISSING', '无法读取所选文件，请重新选择。'],
]);

export function assetRecoveryMessage(error: unknown): string {
  const code = error instanceof Error ? error.message : '';
  return MESSAGES.get(code) ?? '找回资产失败，请检查所选文件后重试。';
}

export async function recoverNodeAssetFromFile({
  authority,
  projectId,
  node,
  file,
  verify = verifyRecoveredFile,
}: AssetRecoveryRequest): Promise<AssetRecoveryResult> {
  const relinks = ['FromFile', '', 'Path', 'Bytes'].map((how) => authority?.[`projectRelinkAsset${how}`]);
  if (!projectId || !authority?.projectOpen || !authority.projectReadWebFile || !relinks.some(Boolean)) {
    throw new Error('ASSET_RECOVERY_UNAVAILABLE');
  }
  const assetId = missingAssetId(node, projectId);
  if (!assetId) throw new Error('ASSET_RECOVERY_ID_MISSING');
  const kind = await assetKind(authority, projectId, assetId, node);
  await verify(file, kind);

  const { revision, document } = await authority.projectOpen({ projectId });
  if (!document.nodes.some(({ id }) => id === node.id)) throw new Error('ASSET_RECOVERY_NODE_MISSING');
  const result = await relink(authority, { projectId, assetId, expectedRevision: revision }, file);
  if (!result) throw new Error('ASSET_RECOVERY_UNAVAILABLE');
  const answer = objectOf(result);
  if (answer.ok === false) throw new Error(textOf(answer.error) || 'revision_conflict');

  const blob = await readBack(authority, projectId, assetId);
  if (!(await sameBytes(file, blob))) throw new Error('ASSET_RECOVERY_READ_MISMATCH');
  await verify(blob, kind);
  return { assetId, blob, result };
}

/** Fails when the page can't show the file as that kind of media. */
export async function verifyRecoveredFile(file: Blob, kind: RecoverableKind): Promise<void> {
  if (file.size === 0) throw new Error('ASSET_RECOVERY_FILE_EMPTY');
  if (kind === 'file') return;
  if (kind === 'image' && typeof createImageBitmap === 'function') {
    const bitmap = await createImageBitmap(file).catch(() => undefined);
    if (!bitmap) throw new Error('ASSET_RECOVERY_DECODE_FAILED');
    bitmap.close();
    return;
  }
  const url = URL.createObjectURL(file);
  try {
    await loadMedia(url, kind);
  } finally {
    setTimeout(() => URL.revokeObjectURL(url), URL_RELEASE_MS);
  }
}

function loadMedia(url: string, kind: 'image' | 'video' | 'audio'): Promise<void> {
  const element = kind === 'image' ? new Image() : document.createElement(kind);
  return new Promise<void>((resolve, reject) => {
    const fail = () => reject(new Error('ASSET_RECOVERY_DECODE_FAILED'));
    const timer = setTimeout(fail, MEDIA_TIMEOUT_MS);
    const settle = () => {
      clearTimeout(timer);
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
    element.pause();
    element.removeAttribute('src');
    element.load();
  });
}

function missingAssetId(node: CanvasNode, projectId: string): string {
  const data = objectOf(node.data);
  const missing = listOf(data.assetMissingIds).find((id) => typeof id === 'string' && id !== '');
  const views = listOf(data.assetViews).map((view) => textOf(objectOf(view).assetId));
  const id = textOf(missing) || currentProjectMediaAssetId(node) || views.find(Boolean) || '';
  const prefix = `${projectId}:`;
  return id.startsWith(`${prefix}asset:`) ? id.slice(prefix.length) : id;
}

async function assetKind(
  authority: LocalBackend,
  projectId: string,
  assetId: string,
  node: CanvasNode,
): Promise<RecoverableKind> {
  const models = objectOf(await authority.projectReadModels?.({ projectId }));
  const record = listOf(models.assets)
    .map(objectOf)
    .find((asset) => asset.assetId === assetId);
  const stored = (['image', 'video', 'audio', 'file'] as const).find((kind) => kind === record?.kind);
  const mimeType = textOf(objectOf(node.data).mimeType);
  const byMime = (['image', 'video', 'audio'] as const).find((kind) => mimeType.startsWith(`${kind}/`));
  return stored ?? KINDS[node.type] ?? byMime ?? 'file';
}

async function relink(
  authority: LocalBackend,
  target: Record<string, unknown>,
  file: File,
): Promise<unknown> {
  const direct = authority.projectRelinkAssetFromFile ?? authority.projectRelinkAsset;
  if (direct) return direct({ ...target, file });
  if (authority.projectRelinkAssetPath) {
    const sourcePath = await Promise.resolve(authority.resolveSelectedFilePath?.(file)).catch(
      () => undefined,
    );
    const answer = sourcePath && (await authority.projectRelinkAssetPath({ ...target, sourcePath }));
    if (answer) return answer;
  }
  if (!authority.projectRelinkAssetBytes) return undefined;
  const dataBase64 = new Uint8Array(await file.arrayBuffer()).toBase64();
  return authority.projectRelinkAssetBytes({ ...target, name: file.name, dataBase64 });
}

async function readBack(authority: LocalBackend, projectId: string, assetKey: string): Promise<Blob> {
  const read = await Promise.resolve(authority.projectReadWebFile?.({ projectId, assetKey })).catch(
    () => undefined,
  );
  const blob = read instanceof Blob ? read : objectOf(read).blob;
  if (!(blob instanceof Blob) || blob.size === 0) throw new Error('ASSET_RECOVERY_READ_FAILED');
  return blob;
}

async function sameBytes(one: Blob, other: Blob): Promise<boolean> {
  if (one.size !== other.size) return false;
  const [left, right] = await Promise.all([one.arrayBuffer(), other.arrayBuffer()]);
  const bytes = new Uint8Array(right);
  return new Uint8Array(left).every((byte, index) => byte === bytes[index]);
}
