// The user's own records, as the file in the catalogues folder holds them: plain, or as an index of shards, an older form
// that is read but no longer written.

import { hash } from 'node:crypto';
import { join } from 'node:path';
import {
  hasOnly,
  isCount,
  isDigest,
  isObject,
  type JsonObject,
  listOf,
} from '../../../config/contracts/json-values.ts';
import {
  type ModelProductFragment,
  unchangedModelProducts,
} from '../../../config/contracts/models/model-product.ts';
import { COLLECTIONS } from '../../../config/contracts/models/registry/check.ts';
import { isDistinctList } from '../../../config/contracts/models/registry/record-values.ts';
import { parseCatalogJson } from '../../files/catalog-files.ts';
import type { PayloadFiles } from '../../repositories/database/payload-files.ts';
import { fileStamp, readOptionalText } from './registry-files.ts';

/**
 * Finds the user's override file and describes it by its text, shards, signature and a deferred
 * `read`, whichever form it has. Broken JSON or a malformed index doesn't throw at once: the error
 * waits in `read`, while the text stays at hand. For an index, the shard texts are collected up
 * front; `read` then gathers their records by id and lays them out in the order that the index
 * gives. Index and shards must agree exactly, so a missing, repeated or unlisted record makes the
 * read fail.
 */
export const CONFIG_FILE_INVALID = 'MODEL_PRODUCT_CONFIG_FILE_INVALID';
const INDEX_INVALID = 'MODEL_PRODUCT_OVERRIDE_INDEX_INVALID';
const SHARD_INVALID = 'MODEL_PRODUCT_OVERRIDE_FRAGMENT_INVALID';
const INDEX_FORMAT = 'fabrio-model-product-overrides.v1';
const SHARD_FOLDER = 'model-products/overrides';
const MAX_SHARDS = 64;
/**
 * The members an index may list in `keys`. Typed as unknown so that `includes` takes values that
 * haven't been checked yet.
 */
const KEYS: readonly unknown[] = [
  'schemaVersion',
  'revision',
  'bundledFragments',
  'disabledProductIds',
  ...COLLECTIONS,
];

export interface ShardText {
  readonly path: string;
  /** Null where the file is gone. */
  readonly text: string | null;
}

/** The user's file as it was found, broken or not, so that nothing of it is lost when it is replaced. */
export interface FoundOverrides {
  readonly text: string;
  readonly shards: readonly ShardText[];
  readonly isIndex: boolean;
  /**
   * Absent when the file holds no valid count; 0 when it is missing or empty.
   */
  readonly revision?: number;
  /** Changes with the file and its shards. */
  readonly signature: string;
  /** What the file says; throws while it can't be read. */
  read(): ModelProductFragment;
}

/**
 * The shape that `isIndex` establishes. `keys` names the members of the composed result, and
 * `order` gives the ids of each list in sequence.
 */
interface OverrideIndex {
  readonly revision: number;
  readonly keys: readonly string[];
  readonly metadata: JsonObject;
  readonly order: Readonly<Record<string, readonly string[]>>;
  readonly fragments: readonly {
    readonly domain: string | null;
    readonly payload: { filePayload: { path: string } };
  }[];
}

/** The stamps of the file and of the shards that it was last seen to name. */
export function overrideSignature(file: string, shardFiles: readonly string[]): string {
  // The result equals the signature from `findOverrides` only if the shard files come in the order
  // of the index's fragments, since the stamps are joined by position.
  return [file, ...shardFiles].map(fileStamp).join('|');
}

export function findOverrides(file: string, payloads: PayloadFiles): FoundOverrides {
  // The stamps are taken first: who changes a file while it is read gives it another one.
  const stamp = fileStamp(file);
  // A missing file and an empty one are treated alike from here on.
  const text = readOptionalText(file, CONFIG_FILE_INVALID) ?? '';
  const plain = (read: () => ModelProductFragment, revision?: number): FoundOverrides => ({
    text,
    shards: [],
    isIndex: false,
    signature: stamp,
    read,
    ...(revision !== undefined && { revision }),
  });
  if (text === '') return plain(unchangedModelProducts, 0);
  let value: unknown;
  try {
    value = parseCatalogJson(text);
  } catch (error) {
    // The parse error is kept and thrown by `read`, so the caller can still get at the broken
    // text.
    return plain(() => {
      throw error;
    });
  }
  // Taken before the format is checked, so that a malformed index still reports its revision.
  const revision = isObject(value) && isCount(value.revision) ? value.revision : undefined;
  if (!isObject(value) || value.format !== INDEX_FORMAT) {
    // The cast checks nothing: plain content goes out as it was parsed, even if it is a list or a
    // number.
    return plain(() => value as ModelProductFragment, revision);
  }
  // A malformed index counts as plain: no shards are listed, and its signature covers the file
  // alone.
  if (!isIndex(value)) {
    return plain(() => {
      throw new Error(INDEX_INVALID);
    }, revision);
  }
  const index = value;
  const paths = index.fragments.map(({ payload }) => payload.filePayload.path);
  const files = paths.map((path) => join(payloads.directory, path));
  // The shards are stamped before their texts are read below, for the same reason as the file
  // itself.
  const signature = [stamp, ...files.map(fileStamp)].join('|');
  const shards = paths.map((path, place) => ({
    path,
    text: readOptionalText(files[place]!, CONFIG_FILE_INVALID) ?? null,
  }));
  return {
    text,
    shards,
    isIndex: true,
    revision: index.revision,
    signature,
    read: () => composed(index, shards, payloads),
  };
}

/** Damaged shards are kept with their text; only the index must be whole to know of them. */
function composed(
  index: OverrideIndex,
  found: readonly ShardText[],
  payloads: PayloadFiles,
): ModelProductFragment {
  const records = new Map<string, Map<string, unknown>>();
  const disabled = new Set<unknown>();
  index.fragments.forEach(({ domain, payload }, place) => {
    const text = payloads.readText(JSON.stringify(payload));
    // The shard is read a second time and must equal the text found earlier. A shard that was gone
    // then has null there, which no text equals, so it can't slip in later.
    if (text !== found[place]?.text) throw new Error('MODEL_PRODUCT_OVERRIDE_CHANGED_DURING_READ');
    collectShard(JSON.parse(text), domain, records, disabled);
  });
  // The result is built from `keys` alone, so records of an unlisted collection would vanish
  // silently. An empty list loses nothing and is let through.
  const hasUnlisted =
    [...records].some(([name, list]) => list.size > 0 && !index.keys.includes(name)) ||
    (disabled.size > 0 && !index.keys.includes('disabledProductIds'));
  if (hasUnlisted) throw new Error(INDEX_INVALID);
  const members = index.keys.map((key) => {
    if (key === 'revision') return [key, index.revision];
    if (Object.hasOwn(index.metadata, key)) return [key, index.metadata[key]];
    // A listed collection without an order counts as empty, and then fails below if the shards
    // hold records for it.
    const order = Object.hasOwn(index.order, key) ? index.order[key]! : [];
    const known =
      key === 'disabledProductIds' ? new Map([...disabled].map((id) => [id, id])) : records.get(key);
    // Equal length, known ids and no repeats together make the order a full arrangement of the
    // records. With records a and b, the order a, a passes the first two tests and is caught only
    // by the set, whose size is 1 and not 2.
    const isWhole = order.length === (known?.size ?? 0) && order.every((id) => known?.has(id));
    if (!isWhole || new Set(order).size !== order.length) throw new Error(INDEX_INVALID);
    return [key, order.map((id) => known!.get(id))];
  });
  return Object.fromEntries(members);
}

function collectShard(
  shard: unknown,
  domain: string | null,
  records: Map<string, Map<string, unknown>>,
  disabled: Set<unknown>,
): void {
  const ensure = (holds: boolean) => {
    if (!holds) throw new Error(SHARD_INVALID);
  };
  // The shard must name the same domain as its index entry, so one shard can't stand in for
  // another.
  ensure(isObject(shard) && shard.domain === domain && isObject(shard.records));
  const { records: lists, disabledProductIds } = shard as {
    records: JsonObject;
    disabledProductIds: unknown;
  };
  ensure(Array.isArray(disabledProductIds));
  for (const [name, list] of Object.entries(lists)) {
    ensure(COLLECTIONS.some((collection) => collection === name) && Array.isArray(list));
    // The map is shared by all shards. A collection may be spread over several of them, but an id
    // may occur in it only once overall.
    const known = records.get(name) ?? new Map<string, unknown>();
    records.set(name, known);
    for (const record of listOf(list)) {
      ensure(isObject(record) && typeof record.id === 'string' && !known.has(record.id));
      known.set((record as { id: string }).id, record);
    }
  }
  for (const id of listOf(disabledProductIds)) {
    // Disabled ids must be unique across the shards too; unlike records, they needn't be strings
    // here.
    ensure(!disabled.has(id));
    disabled.add(id);
  }
}

function isIndex(value: JsonObject): value is JsonObject & OverrideIndex {
  const { revision, keys, metadata, order, fragments } = value;
  // `keys` must be known to be a list before `every` runs, and `isListed` below relies on it as
  // well.
  if (!isCount(revision) || !isDistinctList(keys) || !keys.every((key) => KEYS.includes(key))) return false;
  const isListed = (record: JsonObject) => Object.keys(record).every((key) => keys.includes(key));
  // The order of the tests matters: `isListed` and `Object.values` need the objects that `hasOnly`
  // has checked, and the domains are compared only after each entry has passed. No two shards may
  // have the same domain, null included.
  return (
    hasOnly(metadata, ['schemaVersion', 'bundledFragments']) &&
    isListed(metadata) &&
    hasOnly(order, ['disabledProductIds', ...COLLECTIONS]) &&
    isListed(order) &&
    Object.values(order).every(Array.isArray) &&
    Array.isArray(fragments) &&
    fragments.length <= MAX_SHARDS &&
    fragments.every(isShardEntry) &&
    new Set(fragments.map(({ domain }) => domain)).size === fragments.length
  );
}

function isShardEntry(entry: unknown): entry is OverrideIndex['fragments'][number] {
  if (!isObject(entry) || !isObject(entry.payload) || !isObject(entry.payload.filePayload)) return false;
  const { domain } = entry;
  if (domain !== null && typeof domain !== 'string') return false;
  const { path, sha256 } = entry.payload.filePayload;
  // The path is rebuilt from domain and digest and must match to the letter, so an entry can't
  // point to another place. A null domain with digest d must give
  // model-products/overrides/shared/d.json. Hashing the domain keeps its characters out of the
  // folder name.
  const folder = domain === null ? 'shared' : `domain-${hash('sha256', domain)}`;
  return isDigest(sha256) && path === `${SHARD_FOLDER}/${folder}/${sha256}.json`;
}
