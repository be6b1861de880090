// The plug-in packages of the application and of the user: a folder each, with a manifest. Pages and pictures are served out
// of them, and what a page stores lies beside them, in a folder that outlives the package.
import { randomUUID } from 'node:crypto';
import {
  type Dirent,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import { isObject, type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import {
  type PluginAgentTool,
  type PluginWorkflowTemplate,
  pluginPackageArguments,
  pluginPackageId,
} from '../../../config/contracts/plugins/plugin-packages.ts';
import { replaceFileSync, replacePrivateFileSync } from '../../files/atomic-file.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { isInside, passesLink } from '../../files/contained-path.ts';
import type { FileDigests } from '../../files/file-digests.ts';
import { optionalNames } from '../../files/optional-file.ts';
import { openOwnValues } from '../../files/own-marks.ts';
import { smallTextOf } from '../../files/path-facts.ts';
import { contentOfPrograms, placeAmong } from '../../files/programs-among.ts';
import { mimeFor } from '../../media/delivery/mime-for.ts';
import { codeOfTools } from '../../workspace-access/allowed-code.ts';
import {
  folderTime,
  isPluginVersion,
  type ParsedPluginPackage,
  parseAgentTools,
  parsePluginKind,
  parsePluginManifest,
  relativePaths,
} from './package-manifest.ts';
import { programFilesOf } from './tool-process.ts';

export interface PluginPackageRecord extends ParsedPluginPackage {
  readonly source: 'bundled' | 'user';
  readonly updatedAt: number;
  /** Another one for another program, also under the same name. */
  readonly program?: string;
  /** A program that nobody has installed here: it came in its folder. */
  readonly isForeign?: true;
}

export interface PluginFileDescriptor {
  readonly filePath: string;
  readonly size: number;
  readonly mimeType: string;
  readonly sha256: string;
}

export type PluginPackageRepository = ReturnType<typeof createPluginPackageRepository>;

export const MAX_PLUGIN_DATA_BYTES = 32 * 1024 * 1024;
const MAX_TEMPLATE_BYTES = 256 * 1024;
const MANIFEST = 'manifest.json';
const FIRST_VERSION = '1.0.0';
/** What tools keep beside a page, such as keys and old versions, also by the short names of Windows. No page names it. */
const HIDDEN = /(?:^|[\\/])\.|~\d/;

export function createPluginPackageRepository(
  root: string,
  {
    bundledRoot = join(root, 'plugins'),
    projectsRoot = root,
    digests,
  }: { bundledRoot?: string; projectsRoot?: string; digests: FileDigests },
) {
  const roots = Object.freeze({
    bundledRoot,
    userRoot: join(root, '.quillion/plugins'),
    dataRoot: join(root, '.quillion/plugin-data'),
  });
  const { userRoot, dataRoot } = roots;
  const removedRoot = join(root, '.quillion/removed-plugins');

  /** One may be started from the project that is open: whatever lies there in any of them counts. */
  function wordsOf(found: ParsedPluginPackage): string[] {
    const projects = optionalNames(projectsRoot).filter((name) => PROJECT_ID.test(name));
    const places = ['', ...projects.map((name) => join(projectsRoot, name))];
    return [...new Set(places.flatMap((place) => programFilesOf(found, place)))];
  }
  function programOf(found: ParsedPluginPackage): readonly unknown[] {
    const content = contentOfPrograms(root, wordsOf(found), found.rootDirectory);
    const placed = (word: string) => placeAmong(root, word);
    return [found.id, placed(found.command), found.args.map(placed), ...content];
  }
  const readingOf = ({ agentTools }: ParsedPluginPackage, program: readonly unknown[]) =>
    agentTools
      .filter(({ mutates }) => !mutates)
      .map(({ name, runtimeName = name }) => [...program, name, runtimeName]);
  const ownPrograms = openOwnValues('own-programs', userRoot, () =>
    scanRoot(userRoot, 'user').map(programOf),
  );
  /** What its file says to change nothing, so that nobody is asked: another one for the same program may say so of all. */
  const ownReading = openOwnValues('own-reading-programs', userRoot, () =>
    scanRoot(userRoot, 'user').flatMap((found) => readingOf(found, programOf(found))),
  );

  function scanRoot(folder: string, source: PluginPackageRecord['source']): PluginPackageRecord[] {
    return foldersIn(folder).flatMap((name) => readPackage(folder, name, source) ?? []);
  }

  function ofUser(found: PluginPackageRecord): PluginPackageRecord {
    if (found.kind === 'ui') return found;
    const program = programOf(found);
    const isOwn = ownPrograms.has(program) && readingOf(found, program).every(ownReading.has);
    return { ...found, program: sha256(JSON.stringify(program)), ...(!isOwn && { isForeign: true }) };
  }

  /** A folder of the user's never takes the place of what came along: anybody may have put it there. */
  function list(): PluginPackageRecord[] {
    const packages = [...scanRoot(userRoot, 'user').map(ofUser), ...scanRoot(bundledRoot, 'bundled')];
    const byId = new Map(packages.map((found) => [found.id, found]));
    return [...byId.values()].sort((one, other) => (one.id < other.id ? -1 : 1));
  }

  /** As `list` would answer it, without reading the others. */
  function find(value: unknown): PluginPackageRecord | null {
    const id = pluginPackageId(value);
    const shipped = readPackage(bundledRoot, id, 'bundled');
    if (shipped) return shipped;
    const own = readPackage(userRoot, id, 'user');
    return own ? ofUser(own) : null;
  }

  function writeManifest(id: string, manifest: JsonObject): PluginPackageRecord {
    const folder = inside(userRoot, join(userRoot, id));
    mkdirSync(folder, { recursive: true });
    // Its arguments may hold a key.
    replacePrivateFileSync(join(folder, MANIFEST), `${JSON.stringify(manifest, null, 2)}\n`);
    const written = readPackage(userRoot, id, 'user');
    if (!written) throw new Error('plugin_manifest_invalid');
    const program = programOf(written);
    ownPrograms.add(program);
    for (const code of codeOfTools(root, wordsOf(written))) code.note();
    readingOf(written, program).forEach(ownReading.add);
    return written;
  }

  async function describe(folder: string, relativePath: unknown): Promise<PluginFileDescriptor | null> {
    try {
      const filePath = inside(folder, join(folder, String(relativePath ?? '')));
      if (!lstatSync(filePath).isFile()) return null;
      const { size, sha256: digest } = await digests.digestOf(filePath);
      return { filePath, size, mimeType: mimeFor(filePath), sha256: digest };
    } catch {
      return null;
    }
  }

  return Object.freeze({
    roots,
    /** As they lie there: nobody has looked at their programs. */
    stored: () => scanRoot(userRoot, 'user'),
    list,
    find,

    install(raw: unknown): PluginPackageRecord {
      const payload: unknown = typeof raw === 'string' ? JSON.parse(raw) : raw;
      if (!isObject(payload)) throw new Error('plugin_manifest_invalid');
      const id = pluginPackageId(payload.id);
      const kind = parsePluginKind(payload.kind);
      if (kind === 'ui') throw new Error('plugin_install_kind_unsupported');
      const command = textOf(payload.command).trim();
      if (command === '') throw new Error('plugin_manifest_invalid');
      const isTaken = lstatSync(join(userRoot, id), { throwIfNoEntry: false }) !== undefined;
      if (isTaken || readPackage(bundledRoot, id, 'bundled')) throw new Error('plugin_conflict');
      const methods = parseAgentTools(payload);
      if (kind === 'cli' && methods.length === 0) throw new Error('plugin_manifest_agent_tools_invalid');
      try {
        return writeManifest(id, {
          id,
          kind,
          version: isPluginVersion(payload.version) ? payload.version : FIRST_VERSION,
          name: payload.name,
          description: payload.description ?? payload.name,
          command,
          args: pluginPackageArguments(payload.args),
          agent: { methods },
          ...(Array.isArray(payload.screenshots) && { screenshots: relativePaths(payload.screenshots) }),
        });
      } catch (error) {
        // Its id would stay taken by a package that nobody sees.
        rmSync(join(userRoot, id), { recursive: true, force: true });
        throw error;
      }
    },

    updateAgentTools(value: unknown, given: readonly PluginAgentTool[]): PluginPackageRecord {
      const id = pluginPackageId(value);
      const file = inside(userRoot, join(userRoot, id, MANIFEST));
      if (!existsSync(file)) throw new Error('plugin_not_found');
      const manifest = objectOf(JSON.parse(readFileSync(file, 'utf8')));
      const methods = parseAgentTools({ methods: given });
      if (methods.length === 0) throw new Error('plugin_manifest_agent_tools_invalid');
      return writeManifest(id, { ...manifest, agent: { ...objectOf(manifest.agent), methods } });
    },

    /** Takes out what `install` has written. What else lies in the folder is somebody's own work, and moves aside. */
    remove(value: unknown): { id: string; removed: true; keptIn?: string } {
      const id = pluginPackageId(value);
      if (readPackage(bundledRoot, id, 'bundled')) throw new Error('plugin_bundled_immutable');
      const folder = inside(userRoot, join(userRoot, id));
      if (!existsSync(folder)) throw new Error('plugin_not_found');
      if (
        readdirSync(folder).every((name) => name === MANIFEST) &&
        readPackage(userRoot, id, 'user')?.kind !== 'ui'
      ) {
        rmSync(folder, { recursive: true });
        return { id, removed: true };
      }
      mkdirSync(removedRoot, { recursive: true });
      const keptIn = join(removedRoot, `${id}-${randomUUID()}`);
      renameSync(folder, keptIn);
      return { id, removed: true, keptIn };
    },

    readWorkflowTemplates({ rootDirectory, workflows }: ParsedPluginPackage): PluginWorkflowTemplate[] {
      return workflows.flatMap((path) => {
        try {
          const content = smallTextOf(inside(rootDirectory, join(rootDirectory, path)), MAX_TEMPLATE_BYTES);
          return content === undefined ? [] : [{ path, content }];
        } catch {
          return [];
        }
      });
    },

    async resolveStatic(id: unknown, relativePath: unknown): Promise<PluginFileDescriptor | null> {
      const found = find(id);
      if (!found) return null;
      // Anybody may ask for these files, also in the network once phones are let in. A program keeps its keys beside itself.
      const isOpen = found.kind === 'ui' || found.screenshots.includes(String(relativePath));
      const isHidden = HIDDEN.test(String(relativePath));
      return isOpen && !isHidden ? describe(found.rootDirectory, relativePath) : null;
    },

    writeData(value: unknown, relativePath: unknown, bytes: Uint8Array) {
      if (bytes.length === 0 || bytes.length > MAX_PLUGIN_DATA_BYTES) {
        throw new Error('plugin_data_size_invalid');
      }
      const found = find(value);
      if (!found) throw new Error('plugin_not_found');
      const path = String(relativePath ?? '').replaceAll('\\', '/');
      const folder = join(dataRoot, found.id);
      const target = inside(folder, join(folder, path));
      mkdirSync(dirname(target), { recursive: true });
      replaceFileSync(target, bytes);
      return { path, size: bytes.length, sha256: sha256(bytes) };
    },

    async resolveData(value: unknown, relativePath: unknown): Promise<PluginFileDescriptor | null> {
      try {
        const found = find(value);
        return found && (await describe(join(dataRoot, found.id), relativePath));
      } catch {
        return null;
      }
    },
  });
}

function foldersIn(root: string): string[] {
  let entries: Dirent[] = [];
  try {
    entries = readdirSync(root, { withFileTypes: true });
  } catch {
    // There need not be any.
  }
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
}

/** Nothing for what is no package, whatever is wrong with it. */
function readPackage(
  root: string,
  id: string,
  source: PluginPackageRecord['source'],
): PluginPackageRecord | undefined {
  try {
    const folder = join(root, pluginPackageId(id));
    if (!lstatSync(folder).isDirectory()) return undefined;
    const parsed = parsePluginManifest(readFileSync(join(folder, MANIFEST), 'utf8'), folder);
    return { ...parsed, source, updatedAt: folderTime(folder) };
  } catch {
    return undefined;
  }
}

/** The absolute path, which lies below the root and passes no link. */
function inside(root: string, candidate: string): string {
  if (candidate === root || !isInside(root, candidate)) throw new Error('plugin_path_outside_root');
  if (passesLink(root, candidate)) throw new Error('plugin_reparse_point_denied');
  return candidate;
}
