// Which packages of the registry a motion project uses: exactly those that its lock file names, by version, address and digest.
// Nothing is looked up, and nothing else is ever fetched.
import { JSON_SCHEMA, load } from 'js-yaml';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isNonEmptyText,
  isObject,
  isText,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type { MotionFiles } from '../../../config/contracts/motion/motion-archive.ts';

export interface LockedPackageRecord {
  name: string;
  version: string;
  /** Of its archive. */
  url: string;
  /** As the lock file has it: the algorithm, a dash, the digest in Base64. */
  integrity: string;
  /** Its key in the lock file. */
  id: string;
  /** By the names under which it imports them. */
  children: Map<string, LockedPackageRecord>;
}

export interface MotionPackageGraph {
  /** Those that the project imports itself. */
  direct: Map<string, LockedPackageRecord>;
  records: Map<string, LockedPackageRecord>;
}

/** What both kinds of lock file can tell. */
interface Lock {
  /** The range for which a root was locked, and its record. */
  root(name: string): { range: unknown; record(): LockedPackageRecord };
  /** The failure of another range than the declared one. */
  differs: string;
}

type Locked = (id: string, name: string, version: unknown, resolution: JsonObject) => LockedPackageRecord;

const PACKAGE_JSON = 'work/package.json';
const PNPM_LOCK = 'work/pnpm-lock.yaml';
const NPM_LOCK = 'work/package-lock.json';
/** All that decides which packages a project gets. */
export const LOCKING_FILES = [PACKAGE_JSON, PNPM_LOCK, NPM_LOCK] as const;

const GROUPS = ['dependencies', 'optionalDependencies', 'devDependencies'] as const;
const MAX_PACKAGES = 200;

const NAME = /^(?:@[a-z0-9_.-]+\/)?[a-z0-9_.-]+$/i;
const VERSION = /^\d+\.\d+\.\d+(?:[-+][0-9a-z][0-9a-z.+-]*)?$/i;
const INTEGRITY = /^sha(?:512|384|256)-[a-zA-Z0-9+/]+={0,2}$/;

/** The package that an import names: of "pkg/sub/file" it is "pkg". */
export function packageName(specifier: unknown): string {
  if (!isText(specifier) || /[\\?:#]/.test(specifier)) throw failure('motion_package_specifier');
  const parts = specifier.split('/');
  if (parts.some((part) => part === '' || part === '.' || part === '..')) {
    throw failure('motion_package_path', { specifier });
  }
  const name = parts.slice(0, specifier.startsWith('@') ? 2 : 1).join('/');
  const isNamed = NAME.test(name) && name.split('/').every((part) => /[a-z0-9]/i.test(part));
  if (!isNamed) throw failure('motion_package_name', { specifier });
  return name;
}

/** `shared` tells what every project gets from Fabrio itself: it is left out wherever it occurs. */
export function readMotionPackageGraph(
  files: MotionFiles,
  specifiers: readonly string[],
  shared: (name: string) => boolean,
  registry: string,
): MotionPackageGraph {
  const textAt = (path: string) => new TextDecoder().decode(files.get(path));
  if (!files.has(PACKAGE_JSON)) throw failure('motion_package_json_missing');
  const declared = grouped(objectOf(JSON.parse(textAt(PACKAGE_JSON))));
  const roots = [...new Set(specifiers.map(packageName))];
  for (const name of roots) {
    if (!Object.hasOwn(declared, name)) throw failure('motion_package_undeclared', { name });
  }

  const records: MotionPackageGraph['records'] = new Map();
  const locked: Locked = (id, name, version, resolution) => {
    const record = { ...lockedArtefact(name, version, resolution, registry), id, children: new Map() };
    records.set(id, record);
    if (records.size > MAX_PACKAGES) throw failure('motion_package_many');
    return record;
  };
  const lock = files.has(PNPM_LOCK)
    ? pnpmLock(load(textAt(PNPM_LOCK), { schema: JSON_SCHEMA }), { records, locked, shared })
    : files.has(NPM_LOCK)
      ? npmLock(JSON.parse(textAt(NPM_LOCK)), { records, locked, shared })
      : undefined;
  if (!lock) throw failure('motion_package_lock_missing');

  const direct: MotionPackageGraph['direct'] = new Map();
  for (const name of roots) {
    const { range, record } = lock.root(name);
    if (range !== declared[name]) throw failure(lock.differs, { name });
    direct.set(name, record());
  }
  return { direct, records };
}

const grouped = (owner: JsonObject): JsonObject =>
  Object.assign(Object.create(null), ...GROUPS.map((group) => objectOf(owner[group])));

function lockedArtefact(name: string, version: unknown, resolution: JsonObject, registry: string) {
  const { integrity, tarball } = resolution;
  const isPinned = isText(version) && VERSION.test(version) && isText(integrity) && INTEGRITY.test(integrity);
  if (!isPinned) throw failure('motion_package_unpinned', { name, version: textOf(version) });
  const expected = new URL(
    `${name}/-/${name.split('/').at(-1)}-${version}.tgz`,
    registry.endsWith('/') ? registry : `${registry}/`,
  );
  const url = tarball === undefined ? expected : URL.parse(textOf(tarball));
  if (!url || !isSameArtefact(url, expected)) throw failure('motion_package_address', { name });
  return { name, version, url: url.href, integrity };
}

/** A folder is made of it, also where its package is known by now. */
function requireCleanName(name: string): void {
  try {
    if (packageName(name) === name) return;
  } catch {
    // Told below.
  }
  throw failure('motion_package_lock_name', { name });
}

function isSameArtefact(url: URL, expected: URL): boolean {
  const { protocol, host, username, password, search, hash, href } = url;
  if (protocol !== 'https:' || host !== expected.host || username || password || search || hash) return false;
  // An empty query or fragment leaves its sign.
  return !/[?#]/.test(href) && decodedPath(url) === decodedPath(expected);
}

function decodedPath({ pathname }: URL): string | undefined {
  try {
    return decodeURIComponent(pathname);
  } catch {
    return undefined;
  }
}

interface Reading {
  records: ReadonlyMap<string, LockedPackageRecord>;
  locked: Locked;
  shared(name: string): boolean;
}

const own = (owner: unknown, name: string): JsonObject | undefined =>
  isObject(owner) && Object.hasOwn(owner, name) && isObject(owner[name]) ? owner[name] : undefined;

/** Names each package by its version and by those of the packages that it stands beside. */
function pnpmLock(raw: unknown, { records, locked, shared }: Reading): Lock {
  const lock = objectOf(raw);
  const importer = own(lock.importers, '.');
  if (String(lock.lockfileVersion) !== '9.0' || !importer) throw failure('motion_package_pnpm_version');

  function reach(name: string, reference: string): LockedPackageRecord {
    requireCleanName(name);
    const id = `${name}@${reference}`;
    const known = records.get(id);
    if (known) return known;
    const snapshot = own(lock.snapshots, id);
    if (!snapshot) throw failure('motion_package_version_missing', { id });
    const version = reference.split('(', 1)[0]!;
    const resolution = objectOf(own(lock.packages, `${name}@${version}`)?.resolution);
    const record = locked(id, name, version, resolution);
    const children = { ...objectOf(snapshot.dependencies), ...objectOf(snapshot.optionalDependencies) };
    for (const [child, childReference] of Object.entries(children)) {
      if (!shared(child)) record.children.set(child, reach(child, String(childReference)));
    }
    return record;
  }

  return {
    differs: 'motion_package_pnpm_differs',
    root(name) {
      const entry = GROUPS.map((group) => own(importer[group], name)).find((found) => found);
      const { version, specifier } = entry ?? {};
      if (!isNonEmptyText(version)) throw failure('motion_package_unlocked', { name });
      return { range: specifier, record: () => reach(name, version) };
    },
  };
}

/** Names each package by the folder in which it would lie. */
function npmLock(raw: unknown, { records, locked, shared }: Reading): Lock {
  const { lockfileVersion, packages } = objectOf(raw);
  const root = own(packages, '');
  if ((lockfileVersion !== 2 && lockfileVersion !== 3) || !root) throw failure('motion_package_npm_version');

  /** Each folder sees the packages beside it, and those beside the folders around it. */
  function placeOf(name: string, from: string): string | undefined {
    for (let parent = from; ; parent = parent.slice(0, Math.max(0, parent.lastIndexOf('/node_modules/')))) {
      const place = `${parent && `${parent}/`}node_modules/${name}`;
      if (own(packages, place)) return place;
      if (parent === '') return undefined;
    }
  }

  function reach(name: string, from: string): LockedPackageRecord {
    requireCleanName(name);
    const id = placeOf(name, from);
    if (id === undefined) throw failure('motion_package_unlocked', { name });
    const known = records.get(id);
    if (known) return known;
    const { version, integrity, resolved, ...entry } = own(packages, id)!;
    const record = locked(id, name, version, { integrity, tarball: resolved });
    const [needed, peers, optional] = [
      entry.dependencies,
      entry.peerDependencies,
      entry.optionalDependencies,
    ].map(objectOf) as [JsonObject, JsonObject, JsonObject];
    for (const child of new Set([needed, peers, optional].flatMap(Object.keys))) {
      if (shared(child)) continue;
      const isOptionalPeer = own(entry.peerDependenciesMeta, child)?.optional === true;
      const isOnlyOptional = !Object.hasOwn(needed, child) && !Object.hasOwn(peers, child);
      // Those of other systems aren't in the lock file.
      if ((isOptionalPeer || isOnlyOptional) && placeOf(child, id) === undefined) continue;
      record.children.set(child, reach(child, id));
    }
    return record;
  }

  return {
    differs: 'motion_package_npm_differs',
    root(name) {
      const ranges = grouped(root);
      const range = Object.hasOwn(ranges, name) ? ranges[name] : undefined;
      return { range, record: () => reach(name, '') };
    },
  };
}
