// A sound or film card that an agent gives an asset of the project shows the very file that the project has registered for it.
// An address that the agent has written itself is never followed.
import { validAssetId } from '../../../../config/canvas-model/kinds/asset-fields.ts';
import { controlledFileUrl } from '../../../../config/canvas-model/kinds/data-rules.ts';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isNonBlank,
  isNotNegative,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import { mediaAspectRatio, sidesOfRatio } from '../../../../config/contracts/values/aspect-ratio.ts';
import type { MethodCall } from '../agent-method.ts';
import type { BindNode } from '../canvas/apply-operations.ts';

const KINDS = {
  audio: { label: '音频', address: 'audioUrl' },
  video: { label: '视频', address: 'videoUrl' },
} as const;
export type BoundKind = keyof typeof KINDS;

/** As the project has them, by their ids. */
export type RegisteredAssets = Readonly<Record<string, JsonObject>>;

export interface MediaAssetBinder {
  resolveRegisteredMediaAsset(kind: BoundKind, assetId: string): JsonObject;
  /** The data of a card with the file of its asset; `written` is what the agent has given of it. */
  bindExistingMediaAsset(kind: BoundKind, data: JsonObject, written: JsonObject): JsonObject;
  requireRegisteredCanvasAsset(assetId: string, label: string): void;
}

const MAX_NAMED = 20;
const USABLE: readonly unknown[] = ['ready', 'saved'];
const READY: readonly unknown[] = ['ready', 'completed'];

/**
 * Asks for own keys only, so a type named like an inherited member, such as "constructor", isn't
 * taken for a medium.
 */
const isMedia = (type: unknown): type is BoundKind => Object.hasOwn(KINDS, String(type));

/** Nothing where the edits are about no media. */
export async function mediaBindingFor(
  operations: unknown,
  { backend, place: { projectId } }: MethodCall,
): Promise<BindNode | undefined> {
  // Searching the JSON text finds the fields at any depth, also inside the slots of a film. A hit
  // on a card of another kind costs no more than one read of the project, as `boundNode` passes
  // such cards through.
  const isAboutMedia = listOf(operations).some((operation) =>
    /"(?:assetId|url|audioUrl|videoUrl)":/.test(JSON.stringify(operation)),
  );
  if (!isAboutMedia) return undefined;
  const models = await backend.projectReadModels({ projectId });
  return boundNode(createMediaAssetBinder(models?.assets));
}

/**
 * `written` decides whether the binder is asked, while `node.data` is what gets bound. A card that
 * is only moved or renamed isn't checked again, even if its asset has since gone. Data that comes
 * back as the same object leaves the node itself unchanged.
 */
export const boundNode =
  (binder: MediaAssetBinder): BindNode =>
  (node, written) => {
    const { type } = node;
    if (!isMedia(type)) return node;
    const isAboutMedia = ['assetId', 'url', 'slots', KINDS[type].address].some((name) => name in written);
    const data = isAboutMedia ? binder.bindExistingMediaAsset(type, node.data, written) : node.data;
    return data === node.data ? node : { ...node, data: data as CanvasNode['data'] };
  };

/** Without assets nobody can tell what the project has: nothing is bound then. */
export function createMediaAssetBinder(assets: RegisteredAssets | undefined): MediaAssetBinder {
  // Own keys only: an id such as "constructor" must not find something inherited from the object.
  const known = (assetId: string) => (assets && Object.hasOwn(assets, assetId) ? assets[assetId] : undefined);

  function resolveRegisteredMediaAsset(kind: BoundKind, assetId: string): JsonObject {
    // This comes before the lookup, since without the table each id would look unknown and the
    // agent would be told that its asset is wrong.
    if (!assets) throw refusal(kind, 'AUTHORITY_UNAVAILABLE', '绑定已有媒体需要当前项目资产登记');
    const asset = known(assetId);
    // An unknown id ends here too, because the kind of a missing asset matches none. A film's id
    // on an audio card is refused in the same way as a sound that isn't ready.
    if (asset?.kind !== kind || !USABLE.includes(asset.status)) {
      const text = `${assetId} 不是当前项目可用的${KINDS[kind].label}素材。请读取 media.status 核对 assetId`;
      throw refusal(kind, 'UNAVAILABLE', text);
    }
    // The registered address must itself pass as a controlled file before it is put on a card.
    if (!controlledFileUrl(asset.url)) {
      throw refusal(kind, 'URL_INVALID', `${assetId} 没有已登记的项目素材 URL`);
    }
    return asset;
  }

  function requireRegisteredCanvasAsset(assetId: string, label: string): void {
    // Asks only whether the id is registered; kind and status are left to
    // `resolveRegisteredMediaAsset`. The refusal names up to 20 ids that can be used, so that the
    // agent can copy one exactly.
    if (known(assetId)) return;
    const ids = Object.entries(assets ?? {})
      .filter(([id, { available, tombstoned }]) => validAssetId(id) && available !== false && !tombstoned)
      .map(([id]) => id)
      .slice(0, MAX_NAMED);
    const named = ids.length > 0 ? ids.join('、') : '（当前项目没有可用素材）';
    const text = `CANVAS_ASSET_UNAVAILABLE: ${label} 节点引用的 ${assetId} 不是当前项目已登记素材；请逐字复制下列已登记素材 ID（不要按文件名或记忆改写，也不要重新生成）：${named}`;
    throw failure('CANVAS_ASSET_UNAVAILABLE', { text });
  }

  function boundSlot(slot: unknown, isWritten: boolean): unknown {
    // A slot that isn't ready or has no valid id claims no file and stays as it is.
    if (!isObject(slot) || slot.status !== 'ready' || !validAssetId(slot.assetId)) return slot;
    const { url } = resolveRegisteredMediaAsset('video', slot.assetId);
    // Only slots given in this edit are held to their address. Stored ones silently take the
    // registered address, so an edit elsewhere on the card doesn't fail over an old one.
    if (isWritten && slot.url !== undefined && slot.url !== url) {
      throw refusal('video', 'URL_MISMATCH', `${slot.assetId} 的 slot URL 与项目登记不一致`);
    }
    return { ...slot, url };
  }

  function filmFacts(data: JsonObject, written: JsonObject, asset: JsonObject): JsonObject {
    const { duration, width, height } = asset;
    // A missing or negative measure is left out, so the card keeps the value it had instead of
    // having it overwritten.
    const facts = Object.entries({ duration, width, height }).filter(([, value]) => isNotNegative(value));
    const takesTitle = !isNonBlank(written.clipTitle) && isNonBlank(written.title);
    // Looks at the written ratio, not the stored one: a ratio left from the previous film gives
    // way to the sides of the new one.
    const ratio = sidesOfRatio(written.ratio) ? undefined : mediaAspectRatio(width, height);
    const start = isNotNegative(data.startTime) ? data.startTime : 0;
    // A given end counts only if it isn't before the start. With a start of 1, a given end of 0.5
    // is dropped and a film of 4 seconds ends at 5.
    const hasEnd = isFiniteNumber(written.endTime) && written.endTime >= start;
    return {
      ...Object.fromEntries(facts),
      ...(takesTitle && { clipTitle: data.title }),
      ...(ratio && { ratio }),
      ...(!hasEnd && isNotNegative(duration) && { endTime: start + duration }),
      ...(Array.isArray(data.slots) && {
        slots: data.slots.map((slot) => boundSlot(slot, written.slots !== undefined)),
      }),
    };
  }

  return Object.freeze({
    resolveRegisteredMediaAsset,
    requireRegisteredCanvasAsset,
    // The order matters: first the id, then registration for audio, then whether the card claims
    // to show something, and last the addresses. Returning `data` itself tells `boundNode` that
    // nothing has changed.
    bindExistingMediaAsset(kind: BoundKind, data: JsonObject, written: JsonObject) {
      const { label, address } = KINDS[kind];
      const { assetId } = data;
      // Only addresses given in this edit are compared. An address already stored on the card is
      // replaced by the registered one without complaint.
      const addresses = [address, 'url'].filter((name) => isNonBlank(written[name]));
      const mismatch = (id: string, field: string) =>
        refusal(kind, 'URL_MISMATCH', `${id} 的 ${field} 与项目登记不一致。请仅提供 assetId 让宿主解析`);
      if (!validAssetId(assetId)) {
        // An address without an asset has nothing to be checked against, so it is refused, not
        // followed.
        if (addresses.length > 0) throw mismatch(`没有素材的${label}`, addresses[0]!);
        return data;
      }
      // Applies even to a card that isn't ready. It is skipped without a table, so that a ready
      // card gets the refusal about the missing table further on.
      if (kind === 'audio' && assets) requireRegisteredCanvasAsset(assetId, kind);
      // An address counts as a claim that there is something to show.
      if (!READY.includes(data.status) && addresses.length === 0) return data;
      const asset = resolveRegisteredMediaAsset(kind, assetId);
      // Compared character for character; another spelling of the same path is refused as well.
      for (const name of addresses) if (written[name] !== asset.url) throw mismatch(assetId, name);
      const { url, artifactPath, duration } = asset;
      // The card's data comes first, so the registered values win over whatever it held under
      // these names.
      const shared = {
        ...data,
        assetSourceId: assetId,
        [address]: url,
        url,
        ...(artifactPath !== undefined && { artifactPath }),
        available: true,
        progress: 100,
      };
      // The film's facts are spread last and may replace title, ratio, end and slots. The status
      // stays as the card had it, whereas a sound is set to ready.
      if (kind === 'video') return { ...shared, ...filmFacts(data, objectOf(written), asset) };
      return { ...shared, status: 'ready', duration: isNotNegative(duration) ? duration : data.duration };
    },
  });
}

/**
 * The kind is part of the code: "audio" with "UNAVAILABLE" gives CANVAS_AUDIO_ASSET_UNAVAILABLE.
 * The text is what the agent reads to correct itself.
 */
const refusal = (kind: BoundKind, suffix: string, text: string) =>
  failure(`CANVAS_${kind.toUpperCase()}_ASSET_${suffix}`, { text });
