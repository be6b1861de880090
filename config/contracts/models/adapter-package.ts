// What marks a local weight file, and how an adapter recognises a model that is a folder of several weights.
import { clone, hasOnly, isNonEmptyText, isObject, type JsonObject } from '../json-values.ts';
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

const ROLES = [
  'model',
  'text-encoder',
  'vae',
  'audio-tokenizer',
  'adapter',
  'diffusion',
  'controlnet',
  'upscale',
] as const;
export type AdapterComponentRole = (typeof ROLES)[number];

/** The layout of a package. All paths are relative to the package's folder, with "/" between their segments. */
export interface AdapterPackageFacts {
  readonly schemaVersion: 1;
  /** JSON files, and what each must hold. */
  readonly metadata: readonly { readonly path: string; readonly values: JsonObject }[];
  /** Folders that each hold at least one of the named weight files. */
  readonly components: readonly AdapterPackageComponent[];
  readonly requiredFiles?: readonly string[];
}

export interface AdapterPackageComponent {
  readonly path: string;
  readonly role: AdapterComponentRole;
  readonly weights: readonly string[];
}

const MAX_ENTRIES = 16;
const MAX_REQUIRED_FILES = 32;
const MAX_VALUE_MEMBERS = 32;
const MAX_VALUE_LEVELS = 8;
const SAFE_KEY = /^[A-Za-z_][A-Za-z0-9_]{0,79}$/;

export function validateAdapterPackage(value: unknown): Readonly<AdapterPackageFacts> | undefined {
  if (value === undefined) return undefined;
  if (!isAdapterPackage(value)) throw new Error('model_adapter_package_invalid');
  return Object.freeze(clone(value));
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

function isAdapterPackage(value: unknown): value is AdapterPackageFacts {
  if (!hasOnly(value, ['schemaVersion', 'metadata', 'components', 'requiredFiles'])) return false;
  const { schemaVersion, metadata, components, requiredFiles = [] } = value;
  return (
    schemaVersion === 1 &&
    isListUpTo(metadata, MAX_ENTRIES, isMetadata) &&
    isListUpTo(components, MAX_ENTRIES, isComponent) &&
    areApart(components) &&
    components.filter(({ role }) => role === 'model').length === 1 &&
    Array.isArray(requiredFiles) &&
    requiredFiles.length <= MAX_REQUIRED_FILES &&
    requiredFiles.every(isPackagePath)
  );
}

function isMetadata(value: unknown): value is AdapterPackageFacts['metadata'][number] {
  return (
    hasOnly(value, ['path', 'values']) &&
    isPackagePath(value.path) &&
    value.path.endsWith('.json') &&
    isObject(value.values) &&
    Object.keys(value.values).length > 0 &&
    isBoundedJson(value.values, 1)
  );
}

function isComponent(value: unknown): value is AdapterPackageComponent {
  return (
    hasOnly(value, ['path', 'role', 'weights']) &&
    isPackagePath(value.path) &&
    ROLES.some((role) => role === value.role) &&
    isListUpTo(value.weights, MAX_ENTRIES, isWeightName)
  );
}

/** No folder twice, and none inside another. */
function areApart(components: readonly AdapterPackageComponent[]): boolean {
  return components.every(({ path }, index) =>
    components.every((other, place) => place === index || !`${path}/`.startsWith(`${other.path}/`)),
  );
}

function isWeightName(value: unknown): value is string {
  if (!isPackagePath(value) || value.includes('/')) return false;
  return [...MODEL_EXTENSIONS].some((extension) => value.endsWith(extension));
}

function isPackagePath(value: unknown): value is string {
  if (!isNonEmptyText(value) || value.length > 160 || /[\\\0:*?]/.test(value)) return false;
  return value.split('/').every((segment) => segment !== '' && segment !== '.' && segment !== '..');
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

function isListUpTo<T>(value: unknown, limit: number, test: (entry: unknown) => entry is T): value is T[] {
  return Array.isArray(value) && value.length > 0 && value.length <= limit && value.every(test);
}
