// The project's catalogue of media: assets that exist on their own, and rows that mirror the nodes of a canvas.
import { randomUUID } from 'node:crypto';
import type { CanvasDocument, CanvasNode } from '../../config/contracts/canvas-document.ts';
import { isObject, type JsonObject } from '../../config/contracts/json-values.ts';
import type { ProjectDatabase } from './engine.ts';

export { hashFile } from '../files/file-identity.ts';

const DIGEST = /^[0-9a-fA-F]{64}$/;

/** One text for one content, or null where there is nothing to identify: empty content is never shared. */
export function contentKey(sha256: unknown, size: unknown): string | null {
  const known =
    typeof sha256 === 'string' && DIGEST.test(sha256) && Number.isSafeInteger(size) && (size as number) > 0;
  return known ? `${sha256.toLowerCase()}:${size}` : null;
}

export const newAssetId = (): string => `asset:${randomUUID()}`;

export function nodeAssetId(node: Pick<CanvasNode, 'assetId' | 'data'>): string | null {
  const data = isObject(node.data) ? node.data : {};
  for (const id of [node.assetId, data.assetId, data.assetSourceId]) if (typeof id === 'string') return id;
  return null;
}

export function createAssetBlobSchema(db: ProjectDatabase): void {
  db.exec(`CREATE TABLE IF NOT EXISTS asset_blobs (
    blob_id TEXT PRIMARY KEY,
    sha256 TEXT NOT NULL,
    byte_size INTEGER NOT NULL,
    artifact_path TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    UNIQUE (sha256, byte_size)
  )`);
}

/** Records stored content under its identity and answers the metadata that says so; other metadata is unchanged. */
export function registerAssetBlob(db: ProjectDatabase, metadata: JsonObject, now = Date.now()): JsonObject {
  const { sha256, artifactPath } = metadata;
  const size = Number(metadata.size);
  const isEmptyFile =
    metadata.kind === 'file' && size === 0 && typeof sha256 === 'string' && DIGEST.test(sha256);
  if (!contentKey(sha256, size) && !isEmptyFile) return metadata;
  if (typeof artifactPath !== 'string' || artifactPath === '') return metadata;
  const digest = String(sha256).toLowerCase();
  const blobId = `blob:sha256:${digest}`;
  db.run(
    'INSERT OR IGNORE INTO asset_blobs (blob_id, sha256, byte_size, artifact_path, created_at) VALUES (?, ?, ?, ?, ?)',
    blobId,
    digest,
    size,
    artifactPath,
    now,
  );
  return {
    ...metadata,
    blobId,
    immutableContent: true,
    contentVersion: Number(metadata.contentVersion) || 1,
  };
}

export function reusableAssetByContent(
  db: ProjectDatabase,
  sha256: unknown,
  size: unknown,
): JsonObject | null {
  const wanted = contentKey(sha256, size);
  if (!wanted) return null;
  const rows = db.all<{ metadata_json: string }>(
    `SELECT metadata_json FROM assets WHERE json_valid(metadata_json)
       AND metadata_json ->> '$.lifecycle' = 'independent' AND lower(metadata_json ->> '$.sha256') = ?`,
    String(sha256).toLowerCase(),
  );
  const assets = rows.map((row) => JSON.parse(row.metadata_json) as JsonObject);
  const isSame = (asset: JsonObject) =>
    !asset.tombstoned && contentKey(asset.sha256, Number(asset.size)) === wanted;
  return assets.find(isSame) ?? null;
}

interface AssetRow {
  id: string;
  text: string;
}

/** Brings the rows that mirror nodes in step with the document of the canvas being written. */
export function syncAssetRows(db: ProjectDatabase, document: CanvasDocument, now: number): void {
  const hidden = new Set(Array.isArray(document.hiddenAssetIds) ? document.hiddenAssetIds : []);
  // The mirrors of nodes on other canvases, and of deleted ones, are buried already: there may be very many of them.
  const rows = new Map(
    db
      .all<AssetRow>(
        `SELECT asset_id AS id, metadata_json AS text FROM assets
         WHERE NOT instr(metadata_json, '"tombstoned":true,"lifecycle":"projection"')
           OR asset_id IN (SELECT value FROM json_each(?))`,
        JSON.stringify(document.nodes.map((node) => nodeAssetId(node) || `node:${node.id}`)),
      )
      .map((row) => [row.id, row.text]),
  );
  const metadata = new Map<string, JsonObject>();
  for (const [id, text] of rows) {
    const parsed = parseRow(text);
    if (parsed) metadata.set(id, parsed);
  }
  const write = createRowWriter(db, metadata, now);
  const isIndependent = (id: string) => metadata.get(id)?.lifecycle === 'independent';

  for (const node of document.nodes) {
    const assetId = nodeAssetId(node);
    if (node.meta?.cloneOf || (assetId && isIndependent(assetId))) continue;
    const id = assetId || `node:${node.id}`;
    if (isIndependent(id)) continue;
    // A row that can't be read may be somebody's asset: it is not written over.
    if (rows.has(id) && !metadata.has(id)) JSON.parse(rows.get(id) as string);
    write(id, projectionOf(node, id, hidden.has(id)));
  }

  const nodeIds = new Set<unknown>(document.nodes.map(({ id }) => id));
  for (const [id, asset] of metadata) {
    if (asset.lifecycle === 'independent') {
      const isHidden = hidden.has(id);
      if (asset.hidden !== isHidden) write(id, { ...asset, hidden: isHidden });
    } else if (asset.lifecycle === 'projection' && !nodeIds.has(asset.sourceNodeId)) {
      write(id, { ...asset, assetId: id, tombstoned: true, hidden: true, deletedAt: now });
    }
  }
}

function projectionOf(node: CanvasNode, assetId: string, hidden: boolean): JsonObject {
  const data = isObject(node.data) ? node.data : {};
  const url = [data.finalVideoUrl, data.videoUrl, data.previewImageUrl, data.url].find(
    (value) => typeof value === 'string',
  );
  return {
    assetId,
    sourceNodeId: node.id,
    kind: node.type,
    label: typeof data.title === 'string' ? data.title : node.type,
    ...(url !== undefined && { url }),
    available: Boolean(url),
    hidden,
    tombstoned: false,
    lifecycle: 'projection',
  };
}

/**
 * Writes a row with its time, unless it says the same already. Every edit passes here with every node of the canvas,
 * and every node ever deleted: rewriting them all would make each edit dearer than the last.
 */
function createRowWriter(db: ProjectDatabase, stored: ReadonlyMap<string, JsonObject>, now: number) {
  return (id: string, metadata: JsonObject): void => {
    const { updatedAt: _, deletedAt, ...content } = metadata;
    const before = stored.get(id);
    if (before) {
      const { updatedAt: __, deletedAt: ___, ...known } = before;
      if (JSON.stringify(known) === JSON.stringify(content)) return;
    }
    db.run(
      `INSERT INTO assets (asset_id, metadata_json, updated_at) VALUES (?, ?, ?)
       ON CONFLICT (asset_id) DO UPDATE SET metadata_json = excluded.metadata_json, updated_at = excluded.updated_at`,
      id,
      JSON.stringify({ ...content, ...(deletedAt !== undefined && { deletedAt }), updatedAt: now }),
      now,
    );
  };
}

function parseRow(text: string): JsonObject | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return isObject(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

/** A node that owns an independent asset is listed once, through that asset. */
export function canonicalAssetCatalog(assets: unknown): JsonObject[] {
  const list = Array.isArray(assets) ? (assets as JsonObject[]) : [];
  const owners = new Set(
    list
      .filter((asset) => asset.lifecycle !== 'projection' && typeof asset.sourceNodeId === 'string')
      .map((asset) => asset.sourceNodeId),
  );
  return list.filter((asset) => asset.lifecycle !== 'projection' || !owners.has(asset.sourceNodeId));
}
