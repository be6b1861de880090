// Where ffmpeg and ffprobe are: what the user or the packaging names, then the tool folders of the application, then
// whatever the system's path has.
import { readFileSync, statSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { isNonBlank, type JsonObject, objectOf } from '../../config/contracts/json-values.ts';
import { isFile } from '../files/path-facts.ts';

export interface MediaToolOptions {
  /** The folder that holds `config/`. Programs are started from it: never one of the user's projects. */
  projectRoot?: string;
  /** The application's resource folder. */
  resourcesRoot?: string;
  platform?: string;
  arch?: string;
  /** Wins over both files. */
  config?: unknown;
  env?: Readonly<Record<string, string | undefined>>;
  /** Takes the first place; the environment is not asked then. */
  configured?: string;
}

export interface MediaToolsConfig {
  environment: Readonly<Record<string, unknown>>;
  relativeDirectories: readonly unknown[];
  allowPathFallback: boolean;
}

const APPLICATION_ROOT = resolve(import.meta.dirname, '../..');
const MAX_CONFIG_BYTES = 64 * 1024;
const TOOLS = new Set(['ffmpeg', 'ffprobe']);
const DEFAULTS: MediaToolsConfig = {
  environment: { ffmpeg: 'QUILLION_FFMPEG', ffprobe: 'QUILLION_FFPROBE' },
  relativeDirectories: ['resources/bin/{platform}-{arch}', 'resources/bin'],
  allowPathFallback: true,
};

export function binaryFileName(name: string, platform: string = process.platform): string {
  if (!TOOLS.has(name)) throw new Error(`media_binary_unsupported:${name}`);
  return platform === 'win32' ? `${name}.exe` : name;
}

/** Read afresh at each call, so that a change counts at once. */
export function loadMediaToolsConfig(projectRoot = APPLICATION_ROOT, config?: unknown): MediaToolsConfig {
  const folder = join(projectRoot, 'config');
  // The first of them counts most.
  const sources = [
    objectOf(config),
    readConfig(join(folder, 'media-tools.local.json')),
    readConfig(join(folder, 'media-tools.json')),
    { ...DEFAULTS },
  ];
  const first = (key: string, counts: (value: unknown) => boolean) =>
    sources.map((source) => source[key]).find(counts);
  return {
    environment: Object.assign({}, ...sources.map(({ environment }) => environment).reverse()),
    relativeDirectories: first('relativeDirectories', Array.isArray) as unknown[],
    allowPathFallback: Boolean(first('allowPathFallback', (value) => value !== undefined && value !== null)),
  };
}

/** What the shipped file says for one kind of local model. */
export const mediaToolsSection = (name: string, folder = join(APPLICATION_ROOT, 'config')): JsonObject =>
  objectOf(readConfig(join(folder, 'media-tools.json'))[name]);

/** What to try, in this order. */
export function resolveMediaBinaryCandidates(name: string, options: MediaToolOptions = {}): string[] {
  const { projectRoot = APPLICATION_ROOT, resourcesRoot, env = process.env } = options;
  const { platform = process.platform, arch = process.arch } = options;
  const config = loadMediaToolsConfig(projectRoot, options.config);
  const file = binaryFileName(name, platform);
  const configured = options.configured || env[String(config.environment[name])];
  const folders = config.relativeDirectories
    .filter(isNonBlank)
    .map((folder) => folder.replaceAll('{platform}', platform).replaceAll('{arch}', arch));
  const candidates = [
    ...(configured ? [resolve(configured)] : []),
    ...searchRoots(projectRoot, resourcesRoot).flatMap((root) =>
      folders.map((folder) => resolve(root, folder, file)),
    ),
    ...(config.allowPathFallback ? [file, name] : []),
  ];
  const names = candidates.map((path) => (platform === 'win32' ? path.toLowerCase() : path));
  return candidates.filter((_, index) => names.indexOf(names[index]!) === index);
}

/** An existing file, or a bare name for the system to find. */
export function resolveMediaBinary(name: string, options?: MediaToolOptions): string {
  const found = firstUsableBinary(resolveMediaBinaryCandidates(name, options));
  if (found === undefined) throw new Error(`media_binary_unavailable:${name}`);
  return found;
}

export const firstUsableBinary = (candidates: readonly string[]): string | undefined =>
  candidates.find((path) => isAbsolute(path) && isFile(path)) ?? candidates.find((path) => !isAbsolute(path));

function searchRoots(projectRoot: string, resourcesRoot?: string): string[] {
  if (!resourcesRoot) return [projectRoot];
  const pair = [resourcesRoot, dirname(resolve(resourcesRoot))];
  const isNamedSo = basename(resourcesRoot).toLowerCase() === 'resources';
  return [...(isNamedSo ? pair.reverse() : pair), projectRoot];
}

function readConfig(path: string): JsonObject {
  try {
    const found = statSync(path);
    const content: unknown =
      found.isFile() && found.size <= MAX_CONFIG_BYTES && JSON.parse(readFileSync(path, 'utf8'));
    return objectOf(content);
  } catch {
    return {};
  }
}
