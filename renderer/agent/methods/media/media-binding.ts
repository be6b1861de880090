// A sound or film card that an agent gives an asset of the project shows the very file that the project has registered for it.
// An address that the agent has written itself is never followed.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { validAssetId } from '../../../../config/canvas-model/kinds/asset-fields.ts';
import { controlledFileUrl } from '../../../../config/canvas-model/kinds/data-rules.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { type Failure, failure } from '../../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isNonBlank,
  isNotNegative,
  isObject,
  type JsonObject,
  listOf,
} from '../../../../config/contracts/json-values.ts';
import { mediaAspectRatio, sidesOfRatio } from '../../../../config/contracts/values/aspect-ratio.ts';
import type { MethodCall } from '../agent-method.ts';

const KINDS = {
  audio: { label: '音频', address: 'audioUrl' },
  video: { label: '视频', address: 'videoUrl' },
} as const;
type Kind = keyof typeof KINDS;

export type RegisteredAssets = Readonly<Record<string, JsonObject>>;

const MAX_NAMED = 20;
const USABLE: readonly unknown[] = ['ready', 'saved'];
const READY: readonly unknown[] = ['ready', 'completed'];

const isMedia = (type: unknown): type is Kind => Object.hasOwn(KINDS, String(type));
const mentionsMedia = (operations: unknown): boolean =>
  listOf(operations).some((operation) =>
    /"(?:assetId|url|audioUrl|videoUrl)":/.test(JSON.stringify(operation)),
  );

/** Nothing where the edits are about no media. */
export async function assetsFor(
  operations: unknown,
  { backend, place: { projectId } }: MethodCall,
): Promise<RegisteredAssets | undefined> {
  if (!mentionsMedia(operations)) return undefined;
  return (await backend.projectReadModels?.({ projectId }))?.assets;
}

export function withBoundMedia(
  before: CanvasDocument,
  after: CanvasDocument,
  assets: RegisteredAssets | undefined,
): CanvasDocument {
  if (!assets) return after;
  const known = nodesById(before);
  const nodes = after.nodes.map((node) => {
    const old = known.get(node.id);
    return old === node || !isMedia(node.type) ? node : bound(node, node.type, old, assets);
  });
  return nodes.some((node, at) => node !== after.nodes[at]) ? { ...after, nodes } : after;
}

function bound(
  node: CanvasNode,
  kind: Kind,
  old: CanvasNode | undefined,
  assets: RegisteredAssets,
): CanvasNode {
  const data: JsonObject = node.data;
  const before: JsonObject = old?.data ?? {};
  const { address } = KINDS[kind];
  const { assetId } = data;
  const written = [address, 'url'].filter((name) => data[name] !== undefined && data[name] !== before[name]);
  const isNew = assetId !== before.assetId || written.length > 0 || data.slots !== before.slots;
  if (!isNew) return node;
  if (!validAssetId(assetId)) {
    if (written.length > 0) throw mismatch(kind, `没有素材的${KINDS[kind].label}`, written[0]!);
    return node;
  }
  if (!READY.includes(data.status) && written.length === 0) return node;
  const asset = registered(kind, assetId, assets);
  for (const name of written) if (data[name] !== asset.url) throw mismatch(kind, assetId, name);
  const { url, artifactPath, duration } = asset;
  const shared = {
    ...data,
    assetSourceId: assetId,
    [address]: url,
    url,
    ...(artifactPath !== undefined && { artifactPath }),
    available: true,
    progress: 100,
  };
  if (kind === 'audio') {
    const own = { status: 'ready', duration: isNotNegative(duration) ? duration : data.duration };
    return { ...node, data: { ...shared, ...own } };
  }
  return { ...node, data: { ...shared, ...filmFacts(data, before, asset, assets) } };
}

function filmFacts(
  data: JsonObject,
  before: JsonObject,
  asset: JsonObject,
  assets: RegisteredAssets,
): JsonObject {
  const { duration, width, height } = asset;
  const facts = Object.entries({ duration, width, height }).filter(([, value]) => isNotNegative(value));
  const isTitled = data.clipTitle !== before.clipTitle && isNonBlank(data.clipTitle);
  const isRenamed = data.title !== before.title && isNonBlank(data.title);
  const ratio = sidesOfRatio(data.ratio) ? undefined : mediaAspectRatio(width, height);
  const start = isNotNegative(data.startTime) ? data.startTime : 0;
  const hasEnd = isFiniteNumber(data.endTime) && data.endTime >= start;
  const slots = listOf(data.slots).map((slot) => {
    if (!isObject(slot) || slot.status !== 'ready' || !validAssetId(slot.assetId)) return slot;
    const { url } = registered('video', slot.assetId, assets);
    if (slot.url !== undefined && slot.url !== url) {
      throw refusal('video', 'URL_MISMATCH', `${slot.assetId} 的 slot URL 与项目登记不一致`);
    }
    return { ...slot, url };
  });
  return {
    ...Object.fromEntries(facts),
    ...(!isTitled && isRenamed && { clipTitle: data.title }),
    ...(ratio && { ratio }),
    ...(!hasEnd && isNotNegative(duration) && { endTime: start + duration }),
    ...(Array.isArray(data.slots) && { slots }),
  };
}

function registered(kind: Kind, assetId: string, assets: RegisteredAssets): JsonObject {
  const asset = Object.hasOwn(assets, assetId) ? assets[assetId] : undefined;
  if (!asset) throw unknown(kind, assetId, assets);
  if (asset.kind !== kind || !USABLE.includes(asset.status)) {
    const text = `${assetId} 不是当前项目可用的${KINDS[kind].label}素材。请读取 media.status 核对 assetId`;
    throw refusal(kind, 'UNAVAILABLE', text);
  }
  if (!controlledFileUrl(asset.url))
    throw refusal(kind, 'URL_INVALID', `${assetId} 没有已登记的项目素材 URL`);
  return asset;
}

function unknown(kind: Kind, assetId: string, assets: RegisteredAssets): Error & Failure {
  const ids = Object.entries(assets)
    .filter(([id, { available, tombstoned }]) => validAssetId(id) && available !== false && !tombstoned)
    .map(([id]) => id)
    .slice(0, MAX_NAMED);
  const named = ids.length > 0 ? ids.join('、') : '（当前项目没有可用素材）';
  const text = `CANVAS_ASSET_UNAVAILABLE: ${kind} 节点引用的 ${assetId} 不是当前项目已登记素材；请逐字复制下列已登记素材 ID（不要按文件名或记忆改写，也不要重新生成）：${named}`;
  return failure('CANVAS_ASSET_UNAVAILABLE', { text });
}

const mismatch = (kind: Kind, assetId: string, field: string) =>
  refusal(kind, 'URL_MISMATCH', `${assetId} 的 ${field} 与项目登记不一致。请仅提供 assetId 让宿主解析`);

const refusal = (kind: Kind, suffix: string, text: string) =>
  failure(`CANVAS_${kind.toUpperCase()}_ASSET_${suffix}`, { text });
