// The project's catalogue of media: assets that exist on their own, and rows that mirror the nodes of a canvas.

import { randomUUID } from 'node:crypto';
import { isTheirs } from '../../../config/canvas-model/document/words-of-others.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { isObject, isPositiveWhole, type JsonObject } from '../../../config/contracts/json-values.ts';
import type { ProjectDatabase } from '../database/engine.ts';

const DIGEST = /^[0-9a-fA-F]{64}$/;

/** One text for one content, or null where there is nothing to identify: empty content is never shared. */
export function contentKey(sha256: unknown, size: unknown): string | null {
  const known = typeof sha256 === 'string' && DIGEST.test(sha256) && isPositiveWhole(size);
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

/**
 * Rows that mirror a node are never removed, only buried when their node goes. This leaves the buried ones out, so
 * that thousands of deleted nodes cost next to nothing.
 */
export const NOT_BURIED = `instr(metadata_json, '"tombstoned":true,"lifecycle":"projection"') = 0`;

/** Brings the rows that mirror nodes in step with the document of the canvas being written. */
export function syncAssetRows(db: ProjectDatabase, document: CanvasDocument, now: number): void {
  const hidden = new Set(Array.isArray(document.hiddenAssetIds) ? document.hiddenAssetIds : []);
  const rows = new Map(
    db
      .all<AssetRow>(
        `SELECT asset_id AS id, metadata_json AS text, updated_at AS time
         FROM assets WHERE ${NOT_BURIED}`,
      )
      .map((row) => [row.id, row]),
  );
  // Nodes that name the same asset share its row, which shows the last of them.
  const mirrored = new Map<string, CanvasNode>();
  for (const node of document.nodes) {
    if (!node.meta?.cloneOf) mirrored.set(mirrorId(node), node);
  }
  for (const [id, node] of mirrored) {
    const row = rows.get(id);
    const isHidden = hidden.has(id);
    // But for its time, the row says the same already.
    if (row?.text !== JSON.stringify(projectionOf(node, id, isHidden, row?.time))) {
      // A row that can't be read may be somebody's asset: this fails, and it is not written over.
      if (row && JSON.parse(row.text)?.lifecycle === 'independent') continue;
      writeAssetRow(db, id, projectionOf(node, id, isHidden, now), now);
    }
    rows.delete(id);
  }

  const nodeIds = new Set<unknown>(document.nodes.map(({ id }) => id));
  for (const { id, text } of rows.values()) {
    const asset = parseRow(text);
    const change = (members: JsonObject) =>
      writeAssetRow(db, id, { ...asset, ...members, updatedAt: now }, now);
    if (asset?.lifecycle === 'independent') {
      if (asset.hidden !== hidden.has(id)) change({ hidden: hidden.has(id) });
    } else if (asset?.lifecycle === 'projection' && !asset.tombstoned && !nodeIds.has(asset.sourceNodeId)) {
      change({ assetId: id, tombstoned: true, hidden: true, deletedAt: now });
    }
  }
}

/** What of a node the rows depend on. */
export function mirroredAsset(node: CanvasNode): unknown {
  return !node.meta?.cloneOf && projectionOf(node, mirrorId(node), false, 0);
}

function mirrorId(node: CanvasNode): string {
  return nodeAssetId(node) || `node:${node.id}`;
}

interface AssetRow {
  id: string;
  text: string;
  time: number;
}

function projectionOf(
  node: CanvasNode,
  assetId: string,
  hidden: boolean,
  updatedAt: number | undefined,
): JsonObject {
  const data = node.data ?? {};
  const url = [data.finalVideoUrl, data.videoUrl, data.previewImageUrl, data.url].find(
    (value) => typeof value === 'string',
  );
  return {
    assetId,
    sourceNodeId: node.id,
    kind: node.type,
    label: typeof data.title === 'string' ? data.title : node.type,
    url,
    available: Boolean(url),
    hidden,
    tombstoned: false,
    lifecycle: 'projection',
    ...(isTheirs(node) && { ofOthers: true }),
    updatedAt,
  };
}

export function readAssetRow(db: ProjectDatabase, id: string): JsonObject | undefined {
  const row = db.get<{ text: string }>('SELECT metadata_json AS text FROM assets WHERE asset_id = ?', id);
  return row && (JSON.parse(row.text) as JsonObject);
}

export function writeAssetRow(db: ProjectDatabase, id: string, metadata: JsonObject, now: number): void {
  db.run(
    `INSERT INTO assets (asset_id, metadata_json, updated_at) VALUES (?, ?, ?)
     ON CONFLICT (asset_id) DO UPDATE SET metadata_json = excluded.metadata_json, updated_at = excluded.updated_at`,
    id,
    JSON.stringify(metadata),
    now,
  );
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
