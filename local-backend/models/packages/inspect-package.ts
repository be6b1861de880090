// What a folder of model files is, told from its list of files and a few small texts. No weight is opened.
import type { Dirent } from 'node:fs';
import { lstat, readdir, readFile, stat } from 'node:fs/promises';
import { basename, isAbsolute, join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { type JsonObject, objectOf, textOf, withoutAbsent } from '../../../config/contracts/json-values.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { npzVoiceIds, type VoicePackRules, voicePackName } from './voice-pack.ts';

/**
 * The path is relative to the package, with forward slashes on every platform, as walk builds it
 * by hand.
 */
interface ListedFile {
  readonly relative: string;
  readonly size: number;
}

/**
 * A component counts as present if any file lies in its folder, while files holds only its
 * weights. A folder with just a config is present with an empty list.
 */
export interface DiffusersComponent {
  readonly className: string;
  readonly present: boolean;
  readonly files: readonly ListedFile[];
}

export interface KokoroPack {
  readonly model: string;
  readonly voices: string;
  readonly voiceIds: readonly string[];
  readonly worker: 'kokoro_onnx_worker.py';
  readonly adapterId: 'kokoro-onnx-v1-local';
}

export type PackageKind = 'image' | 'video' | 'audio' | '3d';

export type PackageInspection = {
  readonly packageName: string;
  readonly packageRoot: string;
  readonly files: number;
  readonly sizeBytes: number;
  /** Of the names and sizes of all files. */
  readonly fingerprint: string;
  readonly kind?: PackageKind;
} & PackageShape;

/**
 * Told apart by shape. A package has one shape only, the first that shapeOf finds to fit.
 */
export type PackageShape =
  | {
      readonly shape: 'diffusers';
      readonly diffusersClass: string;
      readonly components: Readonly<Record<string, DiffusersComponent>>;
      readonly componentNames: readonly string[];
      readonly hasTextEncoder: boolean;
      readonly hasImageEncoder: boolean;
      readonly invalid?: 'model_index_invalid';
    }
  | {
      readonly shape: 'onnx';
      readonly onnxFiles: readonly string[];
      readonly kokoro?: KokoroPack;
      readonly voicesFile?: string;
      readonly voiceAliases?: unknown;
      readonly speedPriors?: unknown;
      readonly type?: unknown;
      readonly invalid?: true;
    }
  | { readonly shape: 'repo-3d'; readonly hasConfigYaml: true; readonly modelFiles: readonly string[] }
  | { readonly shape: 'checkpoint'; readonly checkpoint: ListedFile }
  | { readonly shape: 'unknown' };

const SKIPPED = ['.cache', '.git'];
/**
 * The root has depth 0, so "a/b/c/x.gguf" is still listed, but a folder "a/b/c/d" isn't entered.
 */
const MAX_DEPTH = 3;
const MAX_FILES = 20_000;
/**
 * Wider than CHECKPOINT: these count as weights inside a component, but a lone .bin or .pt doesn't
 * make a package a checkpoint.
 */
const WEIGHT = /\.(?:safetensors|ckpt|bin|pt|pth|onnx|gguf)$/i;
const CHECKPOINT = /\.(?:safetensors|ckpt|gguf)$/i;

/** The folder itself may be a link, as people keep their models on another disk. */
export async function inspectPackage(root: unknown, voicePacks?: VoicePackRules): Promise<PackageInspection> {
  // stat follows links, which is what lets the root be one. A root that is missing or can't be
  // read gives undefined and fails like a relative path.
  const isFolder =
    typeof root === 'string' && isAbsolute(root) && (await stat(root).catch(() => undefined))?.isDirectory();
  if (!isFolder) throw failure('model_package_root_invalid');
  const files = await listPackage(root);
  // Sorted in a copy, since the order in which a folder is read isn't fixed and would change the
  // fingerprint. A line reads "painter.safetensors:7". The root isn't part of it, so a moved
  // package keeps its fingerprint, and so does a file whose content changes but not its size.
  const lines = [...files]
    .sort((one, other) => one.relative.localeCompare(other.relative))
    .map(({ relative, size }) => `${relative}:${size}`);
  // The kind is taken out so that it can be left off entirely where the shape doesn't tell it, as
  // for a checkpoint.
  const { kind, ...shape } = await shapeOf(root, files, voicePacks);
  return {
    packageName: basename(root),
    packageRoot: root,
    files: files.length,
    sizeBytes: files.reduce((sum, { size }) => sum + size, 0),
    fingerprint: sha256(lines.join('\n')),
    ...(kind && { kind }),
    ...shape,
  };
}

/** Links inside are neither followed nor listed. */
async function listPackage(root: string): Promise<ListedFile[]> {
  const files: ListedFile[] = [];
  async function walk(folder: string, prefix: string, depth: number): Promise<void> {
    // Looked at on entering a folder, so the folder being read is finished, but no further one is
    // opened once the list is over the limit.
    if (files.length > MAX_FILES) return;
    // A folder that can't be read counts as empty and doesn't fail the inspection.
    const entries = await readdir(folder, { withFileTypes: true }).catch((): Dirent[] => []);
    for (const entry of entries) {
      if (SKIPPED.includes(entry.name)) continue;
      const path = join(folder, entry.name);
      const relative = prefix + entry.name;
      if (entry.isDirectory() && depth < MAX_DEPTH) await walk(path, `${relative}/`, depth + 1);
      // The entry of a link is neither a file nor a directory, so both tests pass it over.
      if (!entry.isFile()) continue;
      // A file that vanished since the folder was read has no size and is left out.
      const size = (await lstat(path).catch(() => undefined))?.size;
      if (size !== undefined) files.push({ relative, size });
    }
  }
  await walk(root, '', 0);
  return files;
}

/**
 * The order decides where several shapes would fit. A model index comes first, so a diffusers
 * package that also holds .onnx files isn't taken for an ONNX bundle.
 */
async function shapeOf(
  root: string,
  files: readonly ListedFile[],
  voicePacks: VoicePackRules | undefined,
): Promise<PackageShape & { kind?: PackageKind }> {
  const names = files.map(({ relative }) => relative);
  if (names.includes('model_index.json')) return diffusers(await jsonIn(root, 'model_index.json'), files);
  const onnxFiles = names.filter((name) => name.endsWith('.onnx'));
  if (onnxFiles.length > 0) return onnxBundle(root, names, onnxFiles, voicePacks);
  // These endings count only together with a config.yaml at the top. Without it, a .ckpt can still
  // become a checkpoint below.
  const modelFiles = names.filter((name) => /\.(?:ckpt|pth|pt)$/.test(name));
  if (names.includes('config.yaml') && modelFiles.length > 0) {
    return { shape: 'repo-3d', kind: '3d', hasConfigYaml: true, modelFiles };
  }
  const checkpoints = files.filter(({ relative }) => CHECKPOINT.test(relative));
  // A file at the top goes before one in a folder: of "a/x.gguf" and "y.ckpt", the second is
  // taken. If all lie in folders, the first listed is.
  const checkpoint = checkpoints.find(({ relative }) => !relative.includes('/')) ?? checkpoints[0];
  return checkpoint ? { shape: 'checkpoint', checkpoint } : { shape: 'unknown' };
}

function diffusers(index: unknown, files: readonly ListedFile[]): PackageShape & { kind: PackageKind } {
  // Names with a leading underscore describe the pipeline itself. Of {_class_name:
  // "PaintPipeline", text_encoder: ["transformers", "Encoder"]}, only text_encoder remains, with
  // the class "Encoder" from the second place of its pair.
  const declared = Object.entries(objectOf(index)).filter(
    (entry): entry is [string, unknown[]] => !entry[0].startsWith('_') && Array.isArray(entry[1]),
  );
  const components = Object.fromEntries(
    declared.map(([name, value]): [string, DiffusersComponent] => {
      // The slash keeps "text_encoder_2/model.bin" from being counted for "text_encoder".
      const own = files.filter(({ relative }) => relative.startsWith(`${name}/`));
      const weights = own.filter(({ relative }) => WEIGHT.test(relative));
      return [name, { className: textOf(value[1]), present: own.length > 0, files: weights }];
    }),
  );
  const componentNames = Object.keys(components);
  const diffusersClass = textOf(objectOf(index)._class_name);
  // An image encoder makes the package a video one even if its class name doesn't say so.
  const hasImageEncoder = componentNames.includes('image_encoder');
  return {
    shape: 'diffusers',
    kind: /video/i.test(diffusersClass) || hasImageEncoder ? 'video' : 'image',
    diffusersClass,
    components,
    componentNames,
    hasImageEncoder,
    hasTextEncoder: componentNames.some((name) => /^text_encoder(?:_2)?$/.test(name)),
    ...(index === undefined && { invalid: 'model_index_invalid' }),
  };
}

async function onnxBundle(
  root: string,
  names: readonly string[],
  onnxFiles: readonly string[],
  voicePacks: VoicePackRules | undefined,
): Promise<PackageShape & { kind: PackageKind }> {
  // A missing config is fine and gives an empty object. One that can't be read or parsed gives
  // undefined, which marks the bundle as invalid below.
  const config = names.includes('config.json') ? await jsonIn(root, 'config.json') : {};
  const { voices, voice_aliases: voiceAliases, speed_priors: speedPriors, type } = objectOf(config);
  const kokoro = await kokoroPack(root, names, onnxFiles, voicePacks);
  // The voices file found beside a Kokoro model goes before the one named in the config, which may
  // be absent too.
  const voicesFile = kokoro?.voices ?? (textOf(voices) || undefined);
  return {
    shape: 'onnx',
    kind: 'audio',
    onnxFiles,
    ...(kokoro && { kokoro }),
    ...withoutAbsent({ voicesFile, voiceAliases, speedPriors, type }),
    ...(config === undefined && { invalid: true as const }),
  };
}

/**
 * Takes the first model at the top whose voice pack, by the given rules, is listed beside it. A
 * model without one is passed over, and if none is left the bundle stays a plain ONNX one.
 */
async function kokoroPack(
  root: string,
  names: readonly string[],
  onnxFiles: readonly string[],
  voicePacks: VoicePackRules | undefined,
): Promise<KokoroPack | undefined> {
  for (const model of onnxFiles.filter((name) => !name.includes('/'))) {
    const voices = voicePackName(voicePacks, model);
    if (voices === undefined || !names.includes(voices)) continue;
    // Not caught here: if the voices can't be read, the whole inspection fails.
    const voiceIds = await npzVoiceIds(join(root, voices));
    const runtime = { worker: 'kokoro_onnx_worker.py', adapterId: 'kokoro-onnx-v1-local' } as const;
    return { model, voices, voiceIds, ...runtime };
  }
  return undefined;
}

/** Nothing for a text that isn't JSON, or can't be read. */
async function jsonIn(root: string, name: string): Promise<JsonObject | undefined> {
  try {
    const value: unknown = JSON.parse(await readFile(join(root, name), 'utf8'));
    // Inside the try, so an error from objectOf also ends as undefined.
    return objectOf(value);
  } catch {
    return undefined;
  }
}
