// The folders in which a speech runtime may lie: the ones that the user named, and those right around them.
import { existsSync, lstatSync, readdirSync } from 'node:fs';
import { dirname, isAbsolute, join, resolve } from 'node:path';
import { isInside } from '../../files/contained-path.ts';
import { realPathOf } from '../../files/path-facts.ts';
import type { CosyVoiceSettings } from './cosyvoice-settings.ts';

const MAX_ROOTS = 32;
const LEVELS_UP = 4;
const LEVELS_DOWN = 2;
const MAX_ENTRIES = 256;
const MAX_CANDIDATES = 4096;

/** Each root, those above it, then those below it. */
export function configuredRuntimeCandidates(roots: readonly unknown[]): string[] {
  const candidates = new Set<string>();
  for (const root of roots.slice(0, MAX_ROOTS)) {
    if (typeof root !== 'string' || !isAbsolute(root)) continue;
    const start = resolve(root);
    for (let folder = start, level = 0; level < LEVELS_UP; level += 1) {
      candidates.add(folder);
      if (dirname(folder) === folder) break;
      folder = dirname(folder);
    }
    let level = [start];
    for (let depth = 0; depth < LEVELS_DOWN; depth += 1) {
      const below: string[] = [];
      for (const child of level.flatMap(foldersIn)) {
        if (candidates.size >= MAX_CANDIDATES) break;
        candidates.add(child);
        below.push(child);
      }
      level = below;
    }
  }
  return [...candidates];
}

/** Nothing for a folder that can't be read, or that holds too much to be a place for programs. */
function foldersIn(folder: string): string[] {
  try {
    const entries = readdirSync(folder, { withFileTypes: true });
    if (entries.length > MAX_ENTRIES) return [];
    return entries
      .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
      .map(({ name }) => join(folder, name));
  } catch {
    return [];
  }
}

interface FoundModel {
  modelDirectory: string;
  modelClass: string;
  /** What the folder lacks. */
  missing: string[];
}

/** The one folder with a CosyVoice model at or below the roots. Between two of them only the user can choose. */
export function configuredCosyModelDirectory(
  given: readonly unknown[],
  { modelPackages, requiredPackageFiles }: Pick<CosyVoiceSettings, 'modelPackages' | 'requiredPackageFiles'>,
): string | undefined {
  const roots = given
    .filter((root): root is string => typeof root === 'string' && isAbsolute(root))
    .map((root) => resolve(root));
  const found = new Map<string, FoundModel>();
  for (const folder of configuredRuntimeCandidates(roots)) {
    if (!roots.some((root) => isInside(root, folder))) continue;
    for (const { yaml, speechTokenizer, modelClass } of modelPackages) {
      if (!isUsable(join(folder, yaml))) continue;
      const modelDirectory = realPathOf(folder) ?? folder;
      const missing = [yaml, speechTokenizer, ...requiredPackageFiles].filter(
        (name) => !isUsable(join(folder, name)),
      );
      found.set(JSON.stringify([modelDirectory, modelClass]), { modelDirectory, modelClass, missing });
    }
  }
  const candidates = [...found.values()];
  const [model] = candidates;
  if (candidates.length > 1) {
    throw notRetried('COSYVOICE_MODEL_DIRECTORY_SELECTION_REQUIRED', { candidates });
  }
  if (model && model.missing.length > 0) throw notRetried('COSYVOICE_MODEL_COMPONENTS_MISSING', { ...model });
  return model?.modelDirectory;
}

/** A failure that another try would only meet again. */
export const notRetried = (code: string, more: object = {}, message = code) =>
  Object.assign(new Error(message), { code, retryGeneration: false, ...more });

function isUsable(file: string): boolean {
  if (!existsSync(file)) return false;
  const found = lstatSync(file);
  return found.isFile() && found.size > 0;
}
