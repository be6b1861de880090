// What marks a local weight file, and how an adapter recognises a model that is a folder of several weights.
import { clone, isObject } from '../json-values.ts';
import * as s from '../schema.ts';
import { isUnsafeName } from '../values/plain-json.ts';

/** In lower case: a file's own extension is lowered before it is looked up here. */
export const MODEL_EXTENSIONS: ReadonlySet<string> = new Set([
  '.safetensors',
  '.ckpt',
  '.gguf',
  '.pth',
  '.onnx',
  '.bin',
]);

const MAX_ENTRIES = 16;
const MAX_VALUE_MEMBERS = 32;
const MAX_VALUE_LEVELS = 8;
const SAFE_KEY = /^[A-Za-z_][A-Za-z0-9_]{0,79}$/;

/** Relative to the package's folder, with "/" between its segments. */
const PATH = s.where(s.textUpTo(160), isPackagePath);
const METADATA = s.closed({
  path: s.where(PATH, (path) => path.endsWith('.json')),
  values: s.where(s.object, (values) => Object.keys(values).length > 0 && isBoundedJson(values, 1)),
});
/** A folder that holds at least one of the named weight files. */
const COMPONENT = s.closed({
  path: PATH,
  role: s.oneOf(
    'model',
    'text-encoder',
    'vae',
    'audio-tokenizer',
    'adapter',
    'diffusion',
    'controlnet',
    'upscale',
  ),
  weights: s.list(s.where(PATH, isWeightName), 1, MAX_ENTRIES),
});
const PACKAGE = s.closed({
  schemaVersion: s.oneOf(1),
  /** JSON files, and what each must hold. */
  metadata: s.list(METADATA, 1, MAX_ENTRIES),
  components: s.where(s.list(COMPONENT, 1, MAX_ENTRIES), areApart),
  requiredFiles: s.optional(s.list(PATH, 0, 32)),
});

export type AdapterPackageComponent = s.Of<typeof COMPONENT>;
export type AdapterComponentRole = AdapterPackageComponent['role'];
/** The layout of a package. */
export type AdapterPackageFacts = s.Of<typeof PACKAGE>;

export function validateAdapterPackage(value: unknown): Readonly<AdapterPackageFacts> | undefined {
  if (value === undefined) return undefined;
  return Object.freeze(clone(s.required(PACKAGE, value, 'model_adapter_package_invalid')));
}

/** Whether a metadata file holds what is expected of it; it may hold more. */
export function packageMetadataMatches(actual: unknown, expected: unknown): boolean {
  if (Array.isArray(expected)) {
    return (
      Array.isArray(actual) &&
      actual.length === expected.length &&
      expected.every((element, index) => packageMetadataMatches(actual[index], element))
    );
  }
  if (!isObject(expected)) return actual === expected;
  return (
    isObject(actual) &&
    Object.entries(expected).every(
      ([key, member]) => Object.hasOwn(actual, key) && packageMetadataMatches(actual[key], member),
    )
  );
}

/** One model, no folder twice, and none inside another. */
function areApart(components: readonly AdapterPackageComponent[]): boolean {
  return (
    components.filter(({ role }) => role === 'model').length === 1 &&
    components.every(({ path }, index) =>
      components.every((other, place) => place === index || !`${path}/`.startsWith(`${other.path}/`)),
    )
  );
}

function isWeightName(name: string): boolean {
  return !name.includes('/') && [...MODEL_EXTENSIONS].some((extension) => name.endsWith(extension));
}

function isPackagePath(path: string): boolean {
  if (/[\\\0:*?]/.test(path)) return false;
  return path.split('/').every((segment) => segment !== '' && segment !== '.' && segment !== '..');
}

function isBoundedJson(value: unknown, level: number): boolean {
  if (value === null || typeof value === 'boolean') return true;
  if (typeof value === 'string') return value.length <= 512;
  if (typeof value === 'number') return Number.isFinite(value);
  if (level > MAX_VALUE_LEVELS || (!Array.isArray(value) && !isObject(value))) return false;
  const members = Object.values(value);
  return (
    members.length <= MAX_VALUE_MEMBERS &&
    (Array.isArray(value) || Object.keys(value).every((key) => SAFE_KEY.test(key) && !isUnsafeName(key))) &&
    members.every((member) => isBoundedJson(member, level + 1))
  );
}
