// Checks what an adapter's manifest declares, and reads the folders in which manifests lie.

import { lstatSync, readdirSync, readFileSync } from 'node:fs';
import { isAbsolute, join, resolve } from 'node:path';
import {
  isNonBlank,
  isObject,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import {
  ADAPTER_MANIFEST_SCHEMA,
  type AdapterDeclarations,
  type AdapterKind,
  type AdapterManifest,
  type AdapterRuntime,
} from '../../../config/contracts/models/adapter-manifest.ts';
import { validateAdapterPackage } from '../../../config/contracts/models/adapter-package.ts';
import {
  GENERATION_OPERATIONS,
  type GenerationOperation,
} from '../../../config/contracts/models/generation-operations.ts';
import { validateMediaCapabilities } from '../../../config/contracts/models/media-controls.ts';
import { isLoopbackHost } from '../../../config/contracts/values/loopback-url.ts';
import mediaKinds from '../../../config/media-kinds.json' with { type: 'json' };
import { parseCatalogJson } from '../../files/catalog-files.ts';
import { errorCode } from '../../files/error-code.ts';
import { validateConditioningCapabilities } from './conditioning.ts';
import { validateAdapterVoiceCatalog } from './voice-catalog.ts';
import { sharedWorkerContract, type WorkerContract } from './worker-contract.ts';

/**
 * An id or family is 2 to 80 characters long and starts with a letter or digit, so "a" and
 * ".hidden" are both refused.
 */
const ID = /^[a-zA-Z0-9][a-zA-Z0-9._-]{1,79}$/;
/**
 * This checks the shape alone; `ADAPTER_KINDS` then decides, and both steps fail with the same
 * `model_adapter_kind_invalid`.
 */
const KIND = /^[a-z0-9-]{2,16}$/;
/**
 * A worker is a bare file name: no separator fits, and the only dot is the one in `.py`. Joined to
 * a folder, it can't point outside it.
 */
const WORKER = /^[a-z][a-z0-9_]{0,79}\.py$/;
const ADAPTER_KINDS = [...mediaKinds.media, ...mediaKinds.adapterOnly];
const ENGINES = ['independent', 'comfyui-library'];
/**
 * This bounds each list read by `texts`, and also the file and path patterns of one manifest
 * counted together.
 */
const MAX_ENTRIES = 32;
const MAX_ARGUMENTS = 64;
const MAX_FILES = 256;
const MAX_FILE_BYTES = 262144;

/** Told to the agent that writes adapters. */
const RUNTIME_HINT =
  'Read skill.read_file({name:"model-adapter-builder",path:"references/adapter-contract.md"}); use runtime:{transport:"stdio-json",command:<absolute selected interpreter>,args:[<actual wrapper path>]} or runtime:{transport:"loopback-http",endpoint:<HTTP loopback URL>}.';

/** `workerRoot` holds the application's own workers. */
export function validateAdapterManifest(raw: unknown, workerRoot: string, sourceFile = ''): AdapterManifest {
  // The checks run in order and the first failure throws, so a manifest with several mistakes
  // reports one at a time.
  if (!isObject(raw) || raw.$schema !== ADAPTER_MANIFEST_SCHEMA)
    throw new Error('model_adapter_schema_invalid');
  const id = matching(raw, 'id', ID);
  const family = matching(raw, 'family', ID);
  const kind = matching(raw, 'kind', KIND) as AdapterKind;
  if (!ADAPTER_KINDS.includes(kind)) throw new Error('model_adapter_kind_invalid');
  // `texts` has already trimmed the entries, so " .ONNX " ends as "onnx", without its dot and in
  // lower case.
  const formats = texts(raw, 'formats').map((format) => format.toLowerCase().replace(/^\./, ''));
  const operations = texts(raw, 'operations', GENERATION_OPERATIONS) as GenerationOperation[];
  const match = validMatch(objectOf(raw.match));
  const runtime = validateRuntime(raw.runtime);
  const conditioning = validateConditioningCapabilities(raw.conditioning);
  const voiceCatalog = validateAdapterVoiceCatalog(raw.voiceCatalog, kind, conditioning);
  const contract = sharedWorkerContract(runtime, workerRoot);
  // A manifest may claim less than its worker's contract but no more. Where `sharedWorkerContract`
  // yields none, the manifest's own claims stand.
  if (contract) requireWithinContract({ kind, operations, conditioning }, contract);
  const capabilities = validateMediaCapabilities(
    raw.capabilities,
    // Only pictures, films and models have these; the check refuses them for a sound.
    kind as 'image',
    kind === 'audio' ? undefined : contract?.capabilities,
  );
  // Fields that the manifest has beyond these are dropped. The optional ones are left out
  // altogether when there is nothing to hold, and a blank label falls back to the id.
  return Object.freeze({
    $schema: ADAPTER_MANIFEST_SCHEMA,
    id,
    family,
    kind,
    label: textOf(raw.label).trim().slice(0, 120) || id,
    formats: Object.freeze(formats),
    operations: Object.freeze(operations),
    conditioning,
    ...(voiceCatalog && { voiceCatalog }),
    ...(capabilities && { capabilities }),
    match,
    runtime,
    sourceFile,
  });
}

/** A file that can't be used never stops the others. */
export function readAdapterDeclarations(
  directory: string,
  workerRoot: string,
  suffix = '.json',
): AdapterDeclarations {
  // This runs outside the loop's `try`: a folder that can't be listed throws to the caller instead
  // of becoming a rejected entry.
  const names = filesOf(directory, suffix);
  // Over the limit no file is opened at all, and the single rejection names the folder in place of
  // a file.
  if (names.length > MAX_FILES) {
    return { accepted: [], rejected: [{ file: directory, error: 'model_adapter_declaration_limit' }] };
  }
  const accepted: AdapterManifest[] = [];
  const rejected: { file: string; error: string }[] = [];
  for (const name of names) {
    const file = join(directory, name);
    try {
      // `lstatSync` doesn't follow links, so a symbolic link counts as no regular file and is
      // rejected. The size is checked before the content is read into memory.
      const found = lstatSync(file);
      if (!found.isFile() || found.size > MAX_FILE_BYTES) {
        throw new Error('model_adapter_declaration_file_invalid');
      }
      const raw = parseCatalogJson(readFileSync(file));
      // The application keeps other data beside its own manifests.
      if (suffix === '.json' && objectOf(raw).$schema !== ADAPTER_MANIFEST_SCHEMA) continue;
      // The path goes in as `sourceFile`, by which the registry later reports a rejection and
      // looks whether a loopback adapter is still there.
      accepted.push(validateAdapterManifest(raw, workerRoot, file));
    } catch (error) {
      rejected.push({ file, error: (error as Error).message });
    }
  }
  return { accepted, rejected };
}

/**
 * The names are sorted because their order carries through to the accepted adapters, and from
 * there to the ids listed in a conflict.
 */
function filesOf(directory: string, suffix: string): string[] {
  try {
    return readdirSync(directory, { withFileTypes: true })
      .filter((entry) => entry.isFile() && entry.name.endsWith(suffix))
      .map(({ name }) => name)
      .sort(new Intl.Collator().compare);
  } catch (error) {
    // A folder that doesn't exist counts as an empty one; any other failure is passed on.
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  }
}

/**
 * The field's name becomes part of the error, so a bad `family` gives
 * `model_adapter_family_invalid`.
 */
function matching(raw: JsonObject, field: string, pattern: RegExp): string {
  const value = raw[field];
  if (typeof value !== 'string' || !pattern.test(value)) throw new Error(`model_adapter_${field}_invalid`);
  return value;
}

/**
 * Gives a trimmed list without duplicates, or throws. The length is checked before duplicates go,
 * so 33 equal entries are refused. `allowed` is compared with the untrimmed value, so " generate "
 * is no operation.
 */
function texts(raw: JsonObject, field: string, allowed?: readonly string[]): string[] {
  const values = raw[field];
  const isValid =
    Array.isArray(values) &&
    values.length > 0 &&
    values.length <= MAX_ENTRIES &&
    values.every((value) => isNonBlank(value) && (!allowed || allowed.includes(value)));
  if (!isValid) throw new Error(`model_adapter_${field}_invalid`);
  return [...new Set(values.map((value: string) => value.trim()))];
}

/**
 * A manifest has to say which models it takes, by facts about a package or by at least one
 * pattern. A list that isn't an array counts as empty. Both lists share one limit: 20 file
 * patterns and 13 path patterns make 33 and are refused.
 */
function validMatch(match: JsonObject): AdapterManifest['match'] {
  const facts = validateAdapterPackage(match.package);
  const filePatterns = Array.isArray(match.filePatterns) ? [...match.filePatterns] : [];
  const pathPatterns = Array.isArray(match.pathPatterns) ? [...match.pathPatterns] : [];
  const count = filePatterns.length + pathPatterns.length;
  const isValid =
    (facts || count > 0) &&
    count <= MAX_ENTRIES &&
    filePatterns.every(isPattern) &&
    pathPatterns.every((pattern) => isPattern(pattern) || isLiteralPath(pattern));
  if (!isValid) throw new Error('model_adapter_match_invalid');
  return Object.freeze({ filePatterns, pathPatterns, ...(facts && { package: facts }) });
}

const isPattern = (value: unknown) => isNonBlank(value) && value.length <= 160;
/**
 * A path pattern may exceed 160 characters only if it is a plain absolute path, without `*` or
 * `?`.
 */
const isLiteralPath = (value: unknown) =>
  isNonBlank(value) && value.length <= 4096 && isAbsolute(value) && !/[*?]/.test(value);

/**
 * Builds a new frozen runtime from the fields it knows. For stdio and loopback, unknown fields are
 * dropped; `sharedRuntime` refuses them.
 */
export function validateRuntime(value: unknown): AdapterRuntime {
  if (!isObject(value)) throw new Error(`model_adapter_runtime_invalid: ${RUNTIME_HINT}`);
  const { transport, engine } = value;
  // Only 3 to 32 lower-case letters and hyphens get past this, which keeps the value short and
  // plain enough to be quoted in the next message.
  if (typeof transport !== 'string' || !/^[a-z-]{3,32}$/.test(transport)) {
    throw new Error(
      `model_adapter_transport_invalid: runtime.transport must be the literal "stdio-json" or "loopback-http". ${RUNTIME_HINT}`,
    );
  }
  if (!['stdio-json', 'loopback-http', 'shared-python'].includes(transport)) {
    throw new Error(
      `model_adapter_transport_unsupported: "${transport}" is not supported; use "stdio-json", "loopback-http", or installed "shared-python". ${RUNTIME_HINT}`,
    );
  }
  if (engine !== undefined && !ENGINES.includes(textOf(engine))) {
    throw new Error('model_adapter_runtime_engine_invalid');
  }
  if (transport === 'shared-python') return sharedRuntime(value);
  // An engine that wasn't declared leaves no key behind, so that `engineOf` in the registry can
  // choose its default.
  const declared = engine === undefined ? {} : { engine };
  return Object.freeze(
    transport === 'stdio-json'
      ? { transport, ...declared, ...processOf(value) }
      : { transport, ...declared, endpoint: endpointOf(value.endpoint) },
  ) as AdapterRuntime;
}

function sharedRuntime(runtime: JsonObject): AdapterRuntime {
  const { worker, version } = runtime;
  // The three keys are `transport`, `worker` and `version`. An added `engine`, `args` or `cwd`
  // makes four and is refused, and so is a version written as "1".
  if (version !== 1 || !WORKER.test(textOf(worker)) || Object.keys(runtime).length !== 3) {
    throw new Error('model_adapter_shared_runtime_invalid');
  }
  return Object.freeze({ transport: 'shared-python', worker: textOf(worker), version });
}

/**
 * `args` may be left out and then is empty, but the command has to be absolute, so that no search
 * path decides which interpreter starts.
 */
function processOf({ command, args = [], cwd }: JsonObject) {
  if (typeof command !== 'string' || !isAbsolute(command)) {
    throw new Error(
      `model_adapter_command_must_be_absolute: runtime.command must be the actual absolute interpreter used by the successful self-check, not default "python". ${RUNTIME_HINT}`,
    );
  }
  if (
    !Array.isArray(args) ||
    args.length > MAX_ARGUMENTS ||
    !args.every((entry) => typeof entry === 'string')
  ) {
    throw new Error('model_adapter_args_invalid');
  }
  if (cwd !== undefined && (typeof cwd !== 'string' || !isAbsolute(cwd))) {
    throw new Error('model_adapter_cwd_invalid');
  }
  // `resolve` also tidies the paths: "/opt/x/../python" becomes "/opt/python". The arguments are
  // copied as they are, relative ones included.
  return { command: resolve(command), args: [...args], ...(cwd !== undefined && { cwd: resolve(cwd) }) };
}

function endpointOf(value: unknown): string {
  // `URL.parse` returns null for text that is no URL, where the constructor would throw.
  const endpoint = URL.parse(textOf(value));
  if (!endpoint) throw new Error('model_adapter_endpoint_invalid');
  const { protocol, hostname, username, password, hash } = endpoint;
  // Plain HTTP on this machine is accepted, with a path or query if need be; credentials and a
  // fragment are not.
  if (protocol !== 'http:' || !isLoopbackHost(hostname) || username || password || hash) {
    throw new Error('model_adapter_endpoint_must_be_loopback');
  }
  return endpoint.href;
}

function requireWithinContract(
  { kind, operations, conditioning }: Pick<AdapterManifest, 'kind' | 'operations' | 'conditioning'>,
  contract: WorkerContract,
): void {
  if (kind !== contract.kind) throw new Error('model_adapter_worker_kind_mismatch');
  // A single entry of the contract has to cover the whole wish. With a bound of 4 references, a
  // wish for 2 passes and one for 5 fails; two entries are never added up.
  const takes = (wanted: AdapterManifest['conditioning'][number]) =>
    contract.conditioning.some(
      (bound) =>
        bound.kind === wanted.kind &&
        wanted.maxItems <= bound.maxItems &&
        wanted.roles.every((role) => bound.roles.includes(role)),
    );
  // Editing needs a picture to start from, so a manifest with `edit` must itself take an image as
  // `reference`, even if the contract would allow one.
  const takesReference = conditioning.some(
    (entry) => entry.kind === 'image' && entry.roles.includes('reference'),
  );
  const isWithin =
    operations.every((operation) => contract.operations.includes(operation)) &&
    conditioning.every(takes) &&
    (!operations.includes('edit') || takesReference);
  if (!isWithin) throw new Error('model_adapter_worker_operation_conditioning_mismatch');
}
