// Changes an asset that exists, and carries the change to every node that shows it. New content is a file that the caller
// has put into the asset folder before.
import { pathToFileURL } from 'node:url';
import type { AssetUpdateAnswer, ManagedAssetUpdate } from '../../../config/contracts/asset-operations.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { isObject, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { agentFileWriteFacts, isAgentFileWrite } from '../agents/proofs/file-write-action.ts';
import { noteArrival, recordCanvasHistory } from '../canvases/canvas-history.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import { lastingForm } from '../database/canonical-form.ts';
import type { ProjectDatabase } from '../database/engine.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { trackGeneratedAssetChange } from '../writes/generated-output-epochs.ts';
import { syncReadModels } from '../writes/read-models.ts';
import { revisionedWrite } from '../writes/revisioned-write.ts';
import { type AssetRecord, recoverAssetNode, recoverReferencedValue } from './asset-recovery.ts';
import { readAssetRow, registerAssetBlob, writeAssetRow } from './asset-rows.ts';

/**
 * This is the action when the caller names none, and the only one under which a patched provenance
 * is merged with the stored one. Under the other two, a provenance in the patch replaces the
 * stored one as a whole.
 */
const METADATA = 'asset.metadata.update';
const CONTENT_WRITE = 'file.content.write';
const RELINK = 'asset.relink';

/**
 * Merges the patch into the stored record, shows the result on the canvas nodes and then writes
 * the row, all within one revisioned write. An id without a row throws asset_not_found, while an
 * agent's write that no longer fits the canvas is answered with ok false before anything is
 * written.
 */
export function updateManagedAsset(store: ProjectStore, update: ManagedAssetUpdate): AssetUpdateAnswer {
  const { assetId, patch, action = METADATA, summary } = update;
  const isOfAgent = update.actionId !== undefined;
  let { expectedRevision } = update;
  if (isOfAgent) {
    const current = requireSnapshot(store);
    if (!isAgentFileWrite(store, update, current))
      return { ok: false, error: 'file_content_document_changed' };
    // Others may have written to the project, as long as the canvas is the same.
    expectedRevision = current.revision;
  }
  return revisionedWrite(store, expectedRevision, ({ current, now }) => {
    const { db } = store.image;
    const stored = readAssetRow(db, assetId);
    if (!stored) throw new Error('asset_not_found');
    // The order of the spreads decides who wins: the patch goes over the stored fields, and the id
    // and both times go over the patch. A patch with createdAt 9 for an asset made at 3 still
    // gives 3.
    const record = {
      ...stored,
      ...patch,
      ...(action === METADATA &&
        isObject(patch.provenance) && { provenance: withMaterials(stored, patch.provenance) }),
      assetId,
      createdAt: stored.createdAt,
      updatedAt: now,
    } as JsonObject;
    if (typeof record.artifactPath === 'string') record.url = pathToFileURL(record.artifactPath).href;
    const before = current.stored.document;
    const facts = isOfAgent ? agentFileWriteFacts(update, stored, record, current.revision) : {};
    // Linking a film to its file again must not take the name that somebody gave its card.
    const isRenamed = record.label !== stored.label;
    const document = lastingForm(store, withRecord(db, before, assetId, record, isRenamed, now), before);

    if (action === CONTENT_WRITE && stored.kind === 'file')
      recordCanvasHistory(store, before, [assetId], isOfAgent ? 'byAgent' : undefined);
    else noteArrival(store, before);
    // What comes back here, not the merged record, is what the row, the plug-in values and the
    // answer get, so this has to run before them.
    const asset = registerAssetBlob(db, record, now);
    trackGeneratedAssetChange(store, assetId);
    syncReadModels(store, document, now);
    writeAssetRow(db, assetId, asset, now);
    if (action === RELINK) relinkPluginValues(db, assetId, asset, now);
    return {
      document,
      ledger: { action, summary: summary ?? `更新资产 ${assetId}`, payload: { assetId, ...facts } },
      detail: {
        asset: asset as ProjectAsset,
        ...(isOfAgent && { fileWriteBasis: update.fileWriteBasis, expectedRevision }),
      },
    };
  });
}

/** What it was made of stays, whoever names it anew. */
function withMaterials(stored: AssetRecord, provenance: JsonObject): JsonObject {
  const { sourceReferences } = objectOf(stored.provenance);
  // The stored sourceReferences come first, so a patch that has its own replaces them. Stored
  // {sourceReferences: [a], model: x} with a patch of {prompt: y} gives {sourceReferences: [a],
  // prompt: y}: other stored fields are not carried over.
  return { ...(sourceReferences !== undefined && { sourceReferences }), ...provenance };
}

function withRecord(
  db: ProjectDatabase,
  document: CanvasDocument,
  assetId: string,
  record: AssetRecord,
  replaceLabel: boolean,
  now: number,
): CanvasDocument {
  const rows = db.all<{ id: string; text: string }>(
    'SELECT asset_id AS id, metadata_json AS text FROM assets',
  );
  const assets = new Map(rows.map(({ id, text }) => [id, JSON.parse(text) as AssetRecord]));
  // The table still holds the old row at this point, so the new record has to take its place in
  // the map by hand.
  assets.set(assetId, record);
  const nodes = document.nodes.map((node) =>
    recoverAssetNode(node, assetId, record, assets, { replaceLabel }),
  );
  return { ...document, nodes, lastModified: now };
}

function relinkPluginValues(db: ProjectDatabase, assetId: string, asset: AssetRecord, now: number): void {
  const entries = db.all<{ nodeId: string; key: string; text: string }>(
    'SELECT node_id AS nodeId, storage_key AS key, value_json AS text FROM plugin_node_storage_entries',
  );
  for (const { nodeId, key, text } of entries) {
    // Spares parsing most values that can't be concerned. A hit proves little, as the id may be
    // part of a longer one; the comparison below then leaves such a row and its updated_at alone
    // if nothing changed.
    if (!text.includes(assetId)) continue;
    const next = JSON.stringify(recoverReferencedValue(JSON.parse(text), assetId, asset));
    if (next === text) continue;
    // The size is counted in bytes and not in characters: the value "终稿" with its quotes has 4
    // characters but 8 bytes.
    db.run(
      `UPDATE plugin_node_storage_entries SET value_json = ?, value_bytes = ?, updated_at = ?
       WHERE node_id = ? AND storage_key = ?`,
      next,
      Buffer.byteLength(next),
      now,
      nodeId,
      key,
    );
  }
}
