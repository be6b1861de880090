// The catalogue of a project's media, one record an asset. The rows that mirror canvas nodes are not written here.

import { isGeneratedOutputAuditAction } from '../../../config/contracts/audit-actions.ts';
import { isNonBlank, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import type { RecordedWrite, RevisionConflict } from '../../../config/contracts/project-answers.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { trackGeneratedAssetChange } from '../writes/generated-output-epochs.ts';
import { recordedWrite } from '../writes/revisioned-write.ts';
import { readAssetRow, writeAssetRow } from './asset-rows.ts';
import { countAssetReferences } from './asset-views.ts';

/**
 * Values are unknown until checked. The writing functions test assetId themselves, and
 * expectedRevision is passed on as it came.
 */
export interface AssetWriteRequest {
  expectedRevision: unknown;
  assetId: unknown;
  metadata?: unknown;
}

/**
 * The count is worked out at reading and spread last, so a referenceCount stored in the record has
 * no effect.
 */
export type ReferencedAsset = ProjectAsset & { referenceCount: number };

/** Assets and tasks whose ids their creator chose. */
export const RECORD_ID = /^[a-zA-Z0-9][a-zA-Z0-9:_-]{0,119}$/;

/**
 * A status without an entry, such as 'deleted', is final. A failed asset can't become 'ready'
 * directly: it goes through 'generating' first. While generating it can't be deleted.
 */
const NEXT_STATUSES: ReadonlyMap<unknown, readonly unknown[]> = new Map([
  ['created', ['generating', 'ready', 'failed', 'deleted']],
  ['generating', ['ready', 'failed']],
  ['ready', ['generating', 'deleted']],
  ['failed', ['generating', 'deleted']],
]);

/** Replaces the whole record: what the new one leaves out is gone. */
export function upsertAsset(
  store: ProjectStore,
  request: AssetWriteRequest & { action?: string; summary?: string },
): RecordedWrite | RevisionConflict {
  const { assetId, metadata, expectedRevision, summary } = request;
  // An empty action also falls back to the default.
  const action = request.action || 'asset.upsert';
  if (!isNonBlank(assetId)) throw new Error('asset_id_invalid');
  // An entry under such a name would hide the change from a generation that waits for its result.
  if (isGeneratedOutputAuditAction(action)) throw new Error('project_reserved_audit_action');
  return recordedWrite(store, expectedRevision, ({ now }) => {
    replaceAsset(store, assetId, objectOf(metadata), now);
    return { ...entryFor(assetId, action), ...(summary && { summary }) };
  });
}

/**
 * The id is checked inside the write, so a caller with an outdated revision gets the conflict with
 * the current state and not an error about the id.
 */
export function assetCreate(
  store: ProjectStore,
  { assetId, metadata, expectedRevision }: AssetWriteRequest,
): RecordedWrite | RevisionConflict {
  return recordedWrite(store, expectedRevision, ({ now }) => {
    if (typeof assetId !== 'string' || !RECORD_ID.test(assetId)) throw new Error('asset_id_invalid');
    // Rows that mirror canvas nodes are in the same table, so their ids count as taken too.
    if (readAssetRow(store.image.db, assetId)) throw new Error('asset_already_exists');
    const own = { assetId, lifecycle: 'independent', status: 'created', hidden: false, tombstoned: false };
    // The order of the spreads matters: the metadata comes first so that it can't set the id,
    // status, lifecycle or times.
    replaceAsset(store, assetId, { ...objectOf(metadata), ...own, createdAt: now, updatedAt: now }, now);
    return entryFor(assetId, 'asset.create');
  });
}

/**
 * Unlike an upsert this merges: stored fields stay unless the metadata names them, and the fields
 * in own win over both.
 */
export function assetTransition(
  store: ProjectStore,
  { assetId, status, metadata, expectedRevision }: AssetWriteRequest & { status: unknown },
): RecordedWrite | RevisionConflict {
  return recordedWrite(store, expectedRevision, ({ now }) => {
    const stored = typeof assetId === 'string' ? readAssetRow(store.image.db, assetId) : undefined;
    if (typeof assetId !== 'string' || !stored) throw new Error('asset_not_found');
    // Both conditions must hold. From 'ready', 'generating' passes but 'failed' does not, and a
    // second 'ready' is refused as well.
    if (stored.lifecycle !== 'independent' || !NEXT_STATUSES.get(stored.status)?.includes(status)) {
      throw new Error('asset_transition_invalid');
    }
    const own = { assetId, lifecycle: 'independent', status, createdAt: stored.createdAt, updatedAt: now };
    replaceAsset(store, assetId, { ...stored, ...objectOf(metadata), ...own }, now);
    return entryFor(assetId, 'asset.transition');
  });
}

/**
 * The record belongs to the project, the count to the canvas that the store addresses; two
 * canvases can give different counts for one asset.
 */
export function getAsset(store: ProjectStore, assetId: string): ReferencedAsset | undefined {
  const references = countAssetReferences(requireSnapshot(store).stored.document);
  const asset = readAssetRow(store.image.db, assetId);
  return asset && referenced(asset, references);
}

/** The most recently written first. */
export function listAssets(store: ProjectStore): ReferencedAsset[] {
  const references = countAssetReferences(requireSnapshot(store).stored.document);
  // The rowid settles the order of rows with the same updated_at.
  return store.image.db
    .all<{ text: string }>('SELECT metadata_json AS text FROM assets ORDER BY updated_at DESC, rowid DESC')
    .map(({ text }) => referenced(JSON.parse(text) as JsonObject, references));
}

/**
 * Looks up the count by the id inside the record, not by the key of its row; an id without
 * references gets 0.
 */
function referenced(asset: JsonObject, references: ReadonlyMap<unknown, number>): ReferencedAsset {
  return { ...(asset as ProjectAsset), referenceCount: references.get(asset.assetId) ?? 0 };
}

/**
 * The three writing functions go through here, so that none of them changes a row without the
 * change being tracked for a waiting generation.
 */
function replaceAsset(store: ProjectStore, assetId: string, metadata: JsonObject, now: number): void {
  trackGeneratedAssetChange(store, assetId);
  writeAssetRow(store.image.db, assetId, metadata, now);
}

/**
 * The summary is the same for the three kinds of write; the action tells them apart.
 */
function entryFor(assetId: string, action: string) {
  return { action, summary: `登记资产 ${assetId}`, payload: { assetId } };
}
