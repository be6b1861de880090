// Which images stand on a project's card.
import { isObject, type JsonObject } from '../../../config/contracts/json-values.ts';
import type { ProjectDatabase } from '../database/engine.ts';
import { NOT_BURIED } from './asset-rows.ts';

export const COVER_FORMAT = 'fabrio-project-cover.v1';
export const MAX_COVER_ASSETS = 4;
export const MAX_ASSET_METADATA_BYTES = 50 * 1024 * 1024;

export interface CoverAssetDescriptor {
  assetId: string;
  artifactPath?: string;
  mimeType?: string;
  kind?: string;
  label?: string;
  name?: string;
  sha256?: string;
  available?: boolean;
  tombstoned?: boolean;
}

/**
 * Hands the assets to the visitor in the order of the table's rows: all of them, or at least the wanted ones and,
 * when none are named, every image.
 */
export type AssetScan = (
  visit: (assetId: unknown, metadataText: string) => void,
  wanted?: readonly string[],
) => void;

// Every save asks for the cover, and few change an asset.
const covers = new WeakMap<ProjectDatabase, { changes: number; cover: CoverAssetDescriptor[] }>();

/** The cover chosen from an open database. */
export function coverAssetsFromDatabase(db: ProjectDatabase): CoverAssetDescriptor[] {
  const changes = db.changesTo('assets');
  const known = covers.get(db);
  if (known?.changes === changes) return known.cover;
  const cover = readCoverAssets(db);
  covers.set(db, { changes, cover });
  return cover;
}

function readCoverAssets(db: ProjectDatabase): CoverAssetDescriptor[] {
  return selectCoverAssets((visit, wanted) => {
    const rows = wanted
      ? db.all(
          `${ASSETS} WHERE asset_id IN (SELECT value FROM json_each(?)) ORDER BY rowid`,
          JSON.stringify(wanted),
        )
      : db.all(`${ASSETS} WHERE ${NOT_BURIED} AND instr(metadata_json, '"image"') ORDER BY rowid`);
    for (const row of rows) visit(row.asset_id, String(row.metadata_json));
  });
}

const ASSETS = 'SELECT asset_id, metadata_json FROM assets';

/** The images of the earliest collage, else the first image. A scan may run twice. */
export function selectCoverAssets(scan: AssetScan): CoverAssetDescriptor[] {
  let firstImage: Candidate | undefined;
  let collageOwner: Candidate | undefined;
  scan((assetId, text) => {
    const metadata = parseMetadata(text);
    if (metadata.tombstoned === true || metadata.kind !== 'image') return;
    const candidate = { assetId: String(assetId), metadata };
    if (!firstImage || precedes(candidate, firstImage)) firstImage = candidate;
    if (Array.isArray(metadata.coverCollage) && metadata.coverCollage.length >= 2) {
      if (!collageOwner || precedes(candidate, collageOwner)) collageOwner = candidate;
    }
  });
  if (collageOwner) return collageAssets(collageOwner.metadata.coverCollage as unknown[], scan);
  return firstImage ? [coverAssetDescriptor(firstImage.metadata, firstImage.assetId)] : [];
}

/** What a card needs of an asset; members of another type are left out. */
export function coverAssetDescriptor(metadata: JsonObject, assetId: unknown): CoverAssetDescriptor {
  const descriptor: Record<string, unknown> = { assetId: String(assetId) };
  for (const [field, type] of DESCRIPTOR_FIELDS) {
    if (typeof metadata[field] === type) descriptor[field] = metadata[field];
  }
  return descriptor as unknown as CoverAssetDescriptor;
}

interface Candidate {
  assetId: string;
  metadata: JsonObject;
}

const DESCRIPTOR_FIELDS = [
  ['artifactPath', 'string'],
  ['mimeType', 'string'],
  ['kind', 'string'],
  ['label', 'string'],
  ['name', 'string'],
  ['sha256', 'string'],
  ['available', 'boolean'],
  ['tombstoned', 'boolean'],
] as const;

function collageAssets(collage: unknown[], scan: AssetScan): CoverAssetDescriptor[] {
  const wanted = collage.map(String);
  const found = new Map<number, CoverAssetDescriptor>();
  scan((assetId, text) => {
    const id = String(assetId);
    if (!wanted.includes(id)) return;
    const descriptor = coverAssetDescriptor(parseMetadata(text), id);
    for (const [position, entry] of wanted.entries()) {
      if (entry === id) found.set(position, descriptor);
    }
  }, wanted);
  return [...found]
    .sort(([a], [b]) => a - b)
    .slice(0, MAX_COVER_ASSETS)
    .map(([, descriptor]) => descriptor);
}

/** Ids that are plain numbers come first, by value; all others keep the order of the scan. */
function precedes(later: Candidate, earlier: Candidate): boolean {
  const a = arrayIndex(later.assetId);
  const b = arrayIndex(earlier.assetId);
  return a !== undefined && (b === undefined || a < b);
}

function arrayIndex(id: string): number | undefined {
  const value = Number(id);
  return /^(0|[1-9][0-9]{0,9})$/.test(id) && value < 4294967295 ? value : undefined;
}

function parseMetadata(text: string): JsonObject {
  if (Buffer.byteLength(text) > MAX_ASSET_METADATA_BYTES) throw new Error('project_metadata_field_too_large');
  let metadata: unknown;
  try {
    metadata = JSON.parse(text);
  } catch {
    metadata = undefined;
  }
  if (!isObject(metadata)) throw new Error('project_asset_metadata_invalid');
  return metadata;
}
