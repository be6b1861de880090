// Which creative applications this machine has, and where: found in the registry of Windows, or named by the user.
import { readFileSync } from 'node:fs';
import { access } from 'node:fs/promises';
import { isAbsolute, join, win32 } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { isObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { decodedText } from '../../../config/contracts/values/decoded-text.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { isAccessError } from '../../files/error-code.ts';
import { type OwnValues, openOwnValues } from '../../files/own-marks.ts';
import { readSettingsFile, writeSettingsFile } from '../../files/settings-file.ts';
import { runCaptured } from '../../processes/captured-run.ts';
import { createSerialWork } from '../../processes/serial-work.ts';

export interface HostApplication {
  id: string;
  label: string;
  /** The one in use: the user's own where it is there, otherwise the one found. */
  executablePath: string;
  /**
   * Stays filled while a manual path is in use, so there is something to fall back on.
   */
  discoveredPath: string;
  /**
   * What the user chose, kept even while nothing lies there; `source` tells whether it is in use.
   */
  manualPath: string;
  version: string;
  available: boolean;
  source: 'manual' | 'registry' | 'missing';
  iconStatus: 'bundled' | 'fallback';
  iconSignature: string;
  iconCachePath: string;
}

/**
 * What is stored on disk. `manualPaths` is keyed by host id and is the one part that a new search
 * can't bring back.
 */
export interface HostApplicationCache {
  schemaVersion: number;
  manualPaths: Record<string, string>;
  inventoryHash: string;
  applications: HostApplication[];
  discoveredAt?: number;
}

/**
 * The outer `source` says where this answer came from; the `source` of an application says how its
 * path was found.
 */
export interface HostApplicationDiscovery extends HostApplicationCache {
  applications: (HostApplication & { iconDataUrl: string })[];
  source: 'cache' | 'registry';
  cachePath: string;
}

export interface HostApplicationRegistryOptions {
  userDataPath: string;
  /** What a program prints, or nothing when it fails. */
  run?(command: string, args: readonly string[]): Promise<Uint8Array>;
  exists?(path: string): Promise<boolean>;
}

export type HostApplicationRegistry = ReturnType<typeof createHostApplicationRegistry>;

/**
 * Applications are recorded in this order. A further host makes a stored cache outdated by its
 * length alone; a changed `executables` entry doesn't, and needs a higher `SCHEMA_VERSION`. Manual
 * paths survive both.
 */
export const HOSTS = Object.freeze([
  { id: 'after-effects', label: 'Adobe After Effects', executables: ['AfterFX.exe'] },
  { id: 'premiere-pro', label: 'Adobe Premiere Pro', executables: ['Adobe Premiere Pro.exe'] },
  { id: 'photoshop', label: 'Adobe Photoshop', executables: ['Photoshop.exe'] },
  { id: 'blender', label: 'Blender', executables: ['blender.exe'] },
  { id: 'friction', label: 'Friction', executables: ['friction.exe'] },
]);

type Host = (typeof HOSTS)[number];

const SCHEMA_VERSION = 3;
const REGISTRY_KEYS = [
  'HKLM\\SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\App Paths',
  'HKCU\\SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\App Paths',
  'HKLM\\SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Uninstall',
  'HKLM\\SOFTWARE\\WOW6432Node\\Microsoft\\Windows\\CurrentVersion\\Uninstall',
  'HKCU\\SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Uninstall',
];
const QUERY_BOUNDS = { timeout: 60_000, maxBytes: 16 * 1024 * 1024 };
const ICONS = join(import.meta.dirname, 'icons');

/** The registry is asked by a program of its own, while everybody else is served. */
async function runQuietly(command: string, args: readonly string[]): Promise<Uint8Array> {
  const { stdout, exit, endedBy } = await runCaptured(command, args, QUERY_BOUNDS);
  // Output counts only from a run that ended by itself with code 0. A listing cut off at a bound
  // is dropped whole, as its last path could be half a path.
  return exit.code === 0 && !endedBy ? stdout : new Uint8Array();
}

const isThere = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  );

export function createHostApplicationRegistry({
  userDataPath,
  run = runQuietly,
  exists = isThere,
}: HostApplicationRegistryOptions) {
  const file = join(userDataPath, 'host-applications', 'discovery-cache.json');
  // Called for its effect, the result is dropped; `readCache` and `writeCache` open the same marks
  // again.
  ownCaches(file);
  const icons = new Map<string, { signature: string; dataUrl: string }>();
  /** Whoever changes the cache reads it in the same turn, so no path that was chosen meanwhile is lost. */
  const inTurn = createSerialWork();

  function iconOf(id: string) {
    // The id may come from the cache file and becomes part of a file name in `readIcon`, so only
    // ids of known hosts get there. A failed read is remembered too and isn't tried again.
    if (!icons.has(id) && HOSTS.some((host) => host.id === id)) icons.set(id, readIcon(id));
    return icons.get(id) ?? NO_ICON;
  }

  const answer = (cache: HostApplicationCache, source: HostApplicationDiscovery['source']) => ({
    ...cache,
    applications: cache.applications.map((application) => {
      // Icon fields are set anew from the bundled pictures, so a stored signature that no longer
      // fits is replaced in the answer.
      const { signature, dataUrl } = iconOf(application.id);
      return { ...application, ...iconFields(signature), iconDataUrl: dataUrl };
    }),
    source,
    cachePath: file,
  });

  async function isCurrent({ schemaVersion, applications }: HostApplicationCache): Promise<boolean> {
    if (schemaVersion !== SCHEMA_VERSION || applications.length !== HOSTS.length) return false;
    // A host without a path counts as current. A program that is installed later is therefore
    // found only by a forced search, or once something else makes the cache outdated.
    const found = await Promise.all(
      applications.map(({ executablePath }) => !executablePath || exists(executablePath)),
    );
    return found.every(Boolean);
  }

  async function recordOf(host: Host, candidates: readonly string[], manual: string) {
    const isOwn = (path: string) => isExecutableOf(host, path);
    const discoveredPath = (await firstExisting(candidates.filter(isOwn), exists)) ?? '';
    // A manual path that is gone gives way to the one found, but stays in `manualPath`. Once the
    // program is back, the next search takes it again.
    const isManual = manual !== '' && isOwn(manual) && (await exists(manual));
    const executablePath = isManual ? manual : discoveredPath;
    const source = isManual ? 'manual' : executablePath ? 'registry' : 'missing';
    return {
      id: host.id,
      label: host.label,
      executablePath,
      discoveredPath,
      manualPath: manual,
      version: versionIn(executablePath),
      available: executablePath !== '',
      source,
      ...iconFields(iconOf(host.id).signature),
      iconCachePath: '',
    } satisfies HostApplication;
  }

  async function discover(force?: unknown): Promise<HostApplicationDiscovery> {
    const known = readableCache(file);
    // Only a literal true forces a search; other values are treated as not given.
    if (force !== true && known && (await isCurrent(known))) return answer(known, 'cache');
    // The slow queries run outside the turn, so saving a path needn't wait for them. A query that
    // fails counts as empty and leaves the other keys usable.
    const outputs = await Promise.all(
      REGISTRY_KEYS.map((key) => run('reg.exe', ['query', key, '/s']).catch(() => new Uint8Array())),
    );
    // Decoded one by one, and joined by a line break so that the end of one listing doesn't run
    // into the start of the next.
    const listing = outputs.map((output) => decodedText(output)).join('\n');
    const candidates = executablesIn(listing);
    const cache = await inTurn(async () => {
      // Read again instead of using `known`: a path may have been saved while the queries ran, and
      // writing the older state would undo it.
      const stored = readableCache(file);
      const manualPaths = stored?.manualPaths ?? {};
      const found: HostApplicationCache = {
        schemaVersion: SCHEMA_VERSION,
        manualPaths,
        inventoryHash: sha256(listing),
        applications: await Promise.all(
          HOSTS.map((host) => recordOf(host, candidates, textOf(manualPaths[host.id]).trim())),
        ),
        discoveredAt: Date.now(),
      };
      // With an unreadable cache the result is only handed out. The next call then searches again.
      if (stored) writeCache(file, found);
      return found;
    });
    return answer(cache, 'registry');
  }

  return Object.freeze({
    cachePath: file,
    discover,
    async saveManualPath(hostId: unknown, executablePath: unknown): Promise<HostApplicationDiscovery> {
      const host = HOSTS.find(({ id }) => id === hostId);
      if (!host) throw failure('HOST_APPLICATION_UNKNOWN');
      const path = String(executablePath ?? '').trim();
      if (path) {
        // A relative path would depend on the folder the process was started in, so it is refused
        // before the disk is asked.
        if (!isAbsolute(path) || !(await exists(path))) throw failure('HOST_APPLICATION_PATH_INVALID');
        if (!isExecutableOf(host, path)) throw failure('HOST_APPLICATION_EXECUTABLE_MISMATCH');
      }
      await inTurn(async () => {
        const known = readCache(file);
        const manualPaths = { ...known.manualPaths, [host.id]: path };
        writeCache(file, { ...known, schemaVersion: SCHEMA_VERSION, manualPaths, inventoryHash: '' });
      });
      // Follows the turn instead of running inside it: `discover` waits for a turn of its own and
      // would wait for itself. It has to be forced, as the cache just written still holds the
      // applications from before the choice.
      return discover(true);
    },
  });
}

const NO_ICON = { signature: '', dataUrl: '' };

/**
 * A picture that can't be read is no error; its empty signature turns into the status "fallback".
 */
function readIcon(id: string) {
  try {
    const bytes = readFileSync(join(ICONS, `${id}.png`));
    return { signature: sha256(bytes), dataUrl: `data:image/png;base64,${bytes.toString('base64')}` };
  } catch {
    return NO_ICON;
  }
}

const iconFields = (iconSignature: string) => ({
  iconStatus: iconSignature ? ('bundled' as const) : ('fallback' as const),
  iconSignature,
});

/** Nothing while it can't be read: written anew, it would lose the paths of the user. */
function readableCache(file: string): HostApplicationCache | undefined {
  try {
    return readCache(file);
  } catch (error) {
    if (!isAccessError(error)) throw error;
    return undefined;
  }
}

/** Its programs are started: one that came with somebody else's projects doesn't count. */
const ownCaches = (file: string): OwnValues =>
  openOwnValues('own-host-applications', file, () => [readSettingsFile(file)]);

/**
 * A missing file and one that isn't marked as own both give an empty cache. Its zero applications
 * differ from the number of hosts, so `isCurrent` refuses it and a search follows.
 */
function readCache(file: string): HostApplicationCache {
  const stored = readSettingsFile(file);
  if (!stored || !ownCaches(file).has(stored)) {
    return { schemaVersion: SCHEMA_VERSION, manualPaths: {}, inventoryHash: '', applications: [] };
  }
  return {
    ...(stored as unknown as HostApplicationCache),
    manualPaths: objectOf(stored.manualPaths) as Record<string, string>,
    applications: listOf(stored.applications).filter(isObject) as unknown as HostApplication[],
  };
}

function writeCache(file: string, cache: HostApplicationCache): void {
  writeSettingsFile(file, { ...cache });
  // The mark is set on the value as it reads back from disk, because that is what `readCache` will
  // ask about.
  ownCaches(file).add(readSettingsFile(file));
}

/** `win32` takes both kinds of slashes, whatever this system is. */
const isExecutableOf = (host: Host, path: string) =>
  host.executables.some((name) => name.toLowerCase() === win32.basename(path).toLowerCase());

async function firstExisting(paths: readonly string[], exists: (path: string) => Promise<boolean>) {
  // One after the other, as the order decides: paths that the listing names go before those put
  // together from folders.
  for (const path of paths) if (await exists(path)) return path;
  return undefined;
}

const unquoted = (text: string) => text.trim().replace(/^"|"$/g, '');

/** The programs that a listing names, and those that would lie in the folders that it names. */
function executablesIn(listing: string): string[] {
  // Takes the shortest stretch from a drive letter to ".exe" within one line, so
  // `C:\A\blender.exe,0` gives `C:\A\blender.exe`.
  const named = Array.from(listing.matchAll(/[A-Za-z]:\\[^\r\n]*?\.exe/gi), ([path]) => unquoted(path));
  // Takes the rest of the line after REG_SZ, whether it is a folder or a file. Joining a program
  // name to a file gives a path that doesn't exist, which the later check drops.
  const folders = Array.from(listing.matchAll(/REG_SZ\s+("?[A-Za-z]:\\[^\r\n]*)/g), ([, folder = '']) =>
    unquoted(folder),
  );
  const names = HOSTS.flatMap(({ executables }) => executables);
  // With five names, a listing of one named program and two REG_SZ values gives 1 + 2 × 5 = 11
  // candidates.
  const within = folders.flatMap((folder) => names.map((name) => win32.join(folder, name)));
  return [...new Set([...named, ...within])];
}

/** The last year or version number in a path. */
function versionIn(path: string): string {
  // `Blender 4.1` gives "4.1" and `Photoshop 2024` gives "2024". A single number such as 7 isn't
  // taken, as a version needs a dot here; without a match the result is empty.
  return path.match(/20\d\d|\d+(?:\.\d+){1,3}/g)?.at(-1) ?? '';
}
