// The catalogue of a project's media as agents, the phone and the page's client see it.
import type { ManagedAssetUpdate } from '../../../config/contracts/asset-operations.ts';
import type { AssetListing, AssetNews, AssetReading } from '../../../config/contracts/asset-requests.ts';
import { projectIdFrom, requirePayload } from '../../../config/contracts/identifiers.ts';
import { isNonEmptyText, type JsonObject, pick, textOf } from '../../../config/contracts/json-values.ts';
import type { InProject } from '../../../config/contracts/operations/inputs.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import { canonicalAssetCatalog } from '../../repositories/assets/asset-rows.ts';
import type { ProjectStoreManager } from '../../repositories/manager/manager.ts';
import type { ProjectEventBus } from '../projects/project-event-bus.ts';

/**
 * What callers get of an asset unless they ask for metadata. A field of the record that isn't
 * named here, such as artifactPath, stays out of the plain answer.
 */
export const PUBLIC_ASSET_FIELDS = [
  'assetId',
  'sourceNodeId',
  'kind',
  'label',
  'mimeType',
  'size',
  'sha256',
  'webAssetKey',
  'available',
  'hidden',
  'tombstoned',
  'lifecycle',
  'status',
  'duration',
  'width',
  'height',
  'codec',
  'provenance',
  'attachments',
  'createdAt',
  'updatedAt',
  'promotedNodeId',
  'contentVersion',
];

/**
 * Matches the start of an event's kind: 'assets.reconciled' passes, 'dependencies.changed'
 * doesn't. A new kind of asset event needs one of these beginnings to show up in changes.
 */
const ASSET_EVENT = /^(?:assets?|file)[.:]/;

/** The store's own operations, by the names that this service gives them. */
const FORWARDED = {
  upsert: 'upsertAsset',
  importOwnedFile: 'importOwnedFile',
  create: 'assetCreate',
  transition: 'assetTransition',
  setHidden: 'setAssetHidden',
  promote: 'promoteAsset',
  purge: 'purgeAsset',
  createFolder: 'createAssetFolder',
  renameFolder: 'renameAssetFolder',
  deleteFolder: 'deleteAssetFolder',
  setFolder: 'setAssetFolder',
  purgeBlobs: 'purgeAssetBlobs',
} as const satisfies Record<string, keyof ProjectStoreManager>;

type Forwarded = Record<keyof typeof FORWARDED, (request: unknown) => Promise<unknown>>;

export function createAssetService(
  repository: ProjectStoreManager,
  storage: ProjectFileStorage,
  eventBus: ProjectEventBus,
) {
  // Gives every name in FORWARDED the same wrapper: the payload is checked, its project id is
  // read, and the store's method gets the id and the whole payload. To forward one more operation,
  // a new entry in the table is enough.
  const forwarded = Object.fromEntries(
    Object.entries(FORWARDED).map(([name, method]) => [
      name,
      async (request: unknown) => {
        const payload = requirePayload(request);
        // The method is called without its repository as receiver, so a forwarded store method
        // must not depend on this.
        const operation = repository[method] as (projectId: string, payload: unknown) => Promise<unknown>;
        return operation(projectIdFrom(payload), payload);
      },
    ]),
  ) as Forwarded;

  return Object.freeze({
    ...forwarded,

    async list({ path, include, projectId: named }: AssetListing) {
      // An empty project id is treated like one that wasn't given.
      const projectId = projectIdFrom({ projectId: named || undefined });
      // The path is compared with ids and labels as a whole, not as a prefix. An empty or blank
      // one lists the entire catalogue.
      const wanted = textOf(path).trim();
      const assets = canonicalAssetCatalog(await repository.listAssets(projectId))
        .filter(({ assetId, label }) => wanted === '' || assetId === wanted || label === wanted)
        .map((asset) => publicAsset(asset, include === 'metadata'));
      return { projectId, assets };
    },

    async get(request: AssetReading) {
      const projectId = projectIdFrom(request);
      const asset = await repository.getAsset(projectId, request.assetId);
      if (!asset) throw new Error('asset_not_found');
      return { projectId, asset: publicAsset(asset, Boolean(request.includeMetadata)) };
    },

    /** What may be changed was checked with the request. */
    updateMetadata: async ({ projectId, ...update }: { projectId: string } & ManagedAssetUpdate) =>
      repository.updateManagedAsset(projectId, { ...update, action: 'asset.metadata.update' }),

    /** Tells which assets have lost their file; changes nothing in the project. */
    async reconcile(request: InProject) {
      const projectId = projectIdFrom(request);
      const assets = await repository.listAssets(projectId);
      // Deleted assets and those without a path of their own have no file to lose, so they are
      // never reported as missing.
      const missingAssetIds = assets
        .filter(({ tombstoned, artifactPath }) => !tombstoned && isNonEmptyText(artifactPath))
        .filter(({ artifactPath }) => !isThere(storage, projectId, artifactPath!))
        .map(({ assetId }) => assetId);
      // Published also when nothing is missing, with an empty list.
      eventBus.publish(projectId, 'assets.reconciled', { missingAssetIds });
      return { ok: true, projectId, missingAssetIds };
    },

    planBlobGc: async (request: InProject) => repository.planAssetBlobGc(projectIdFrom(request)),

    async changes({ projectId, workspace_id: workspaceId, after_seq: after, event_epoch: epoch }: AssetNews) {
      // projectId goes before workspace_id; empty texts count as absent in both.
      const named = projectIdFrom({ projectId: projectId || workspaceId || undefined });
      // A sequence number that is missing or can't be read becomes 0, because NaN is falsy.
      const resumed = eventBus.resume(named, Number(after) || 0, epoch || undefined);
      // Only the events are filtered. The other fields of the resumed answer stay as the bus gave
      // them, so they may cover events that were left out here.
      return { ...resumed, events: resumed.events.filter(({ kind }) => ASSET_EVENT.test(kind)) };
    },
  });
}

function publicAsset(asset: JsonObject | ProjectAsset, includeMetadata: boolean): JsonObject {
  // Without metadata the key is absent, not undefined, since spreading false adds nothing. With
  // it, the whole record goes along.
  return { ...pick(asset, PUBLIC_ASSET_FIELDS), ...(includeMetadata && { metadata: asset }) };
}

/**
 * The storage answers by throwing, and the path that it finds isn't needed. Whatever the error is,
 * the file counts as missing.
 */
function isThere(storage: ProjectFileStorage, projectId: string, artifactPath: string): boolean {
  try {
    storage.resolveAsset(projectId, artifactPath);
    return true;
  } catch {
    return false;
  }
}
