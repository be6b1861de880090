// A Qwen3-TTS model becomes an adapter by a short form: interpreter, folder, device, precision and language. An adapter
// made that way can be shown as the form again; one that was changed by hand into another shape can't.
import { readFileSync, realpathSync, statSync } from 'node:fs';
import { isAbsolute, join, resolve } from 'node:path';
import { isObject, textOf } from '../../../../config/contracts/json-values.ts';
import {
  ADAPTER_MANIFEST_SCHEMA,
  type AdapterManifest,
  type AdapterVoiceCatalog,
  type StdioRuntime,
} from '../../../../config/contracts/models/adapter-manifest.ts';
import { configurationDefaults } from '../../../../config/contracts/values/configuration-fields.ts';
import { sha256 } from '../../../files/catalog-files.ts';
import { isFile } from '../../../files/path-facts.ts';
import { validateAdapterManifest } from '../adapter-manifest.ts';
import {
  QWEN_TTS_CLONE_RUNTIME_SCHEMA,
  QWEN_WORKER,
  type QwenCloneContract,
  type QwenTask,
  type QwenTaskFacts,
  taskOfFamily,
} from './clone-contract.ts';
import { inspectQwenTtsModel, type QwenTtsModelInspection } from './model-package.ts';

/**
 * Bounds what is read into memory when a worker is compared by its content.
 */
const MAX_WORKER_BYTES = 1024 * 1024;
/**
 * A longer path makes the build fail; it is never shortened.
 */
const MAX_MATCH_LENGTH = 160;
/** May open an interpreter's arguments: no user packages, no byte code files, UTF-8. */
export const INTERPRETER_FLAGS = ['-s', '-B', '-X', 'utf8'] as const;
/**
 * The order is part of the format. Building writes the pairs in this order and
 * `qwenTtsRuntimeConfiguration` reads them by position, so a change on one side alone makes
 * adapters unreadable as a form.
 */
const FLAGS = ['--model-root', '--device', '--dtype', '--language'];

/**
 * As validation returns it, the form is complete: defaults are filled in and both paths are
 * absolute and normalised.
 */
export interface QwenTtsRuntimeConfiguration {
  $schema: typeof QWEN_TTS_CLONE_RUNTIME_SCHEMA;
  python: string;
  modelRoot: string;
  device: string;
  dtype: string;
  language: string;
}

/** What the rules need of the application's own files. */
export interface QwenResources {
  contract: QwenCloneContract;
  workerRoot: string;
}

/**
 * Goes from cheap to costly: the shape, then the single values, then the interpreter, and the
 * model's files last. The first rule that is broken throws, with a code as its message.
 */
export function validateQwenTtsRuntime(
  { contract }: QwenResources,
  raw: unknown,
  expectedType?: QwenTask,
): QwenTtsRuntimeConfiguration & { model: QwenTtsModelInspection } {
  const { schema } = contract;
  // An unknown key is refused and not dropped. Otherwise a misspelt `dtpye` would quietly leave
  // the default precision in force.
  const isForm =
    isObject(raw) &&
    raw.$schema === QWEN_TTS_CLONE_RUNTIME_SCHEMA &&
    Object.keys(raw).every((key) => Object.hasOwn(schema.properties, key));
  if (!isForm) throw new Error('QWEN_TTS_RUNTIME_CONFIG_INVALID');
  const filled = configurationDefaults(schema, raw);
  const { python, modelRoot, language = schema.properties.language.default } = filled;
  if (!isAbsolute(textOf(python))) throw new Error('QWEN_TTS_PYTHON_ABSOLUTE_REQUIRED');
  if (!isAbsolute(textOf(modelRoot))) throw new Error('QWEN_TTS_MODEL_ROOT_ABSOLUTE_REQUIRED');
  const [device, dtype] = [textOf(filled.device), textOf(filled.dtype)];
  // The pair counts as well as each value: whatever precisions the schema lists, `cpu` goes only
  // with `float32`.
  const isDeviceValid =
    new RegExp(schema.properties.device.pattern).test(device) &&
    schema.properties.dtype.enum.includes(dtype) &&
    (device !== 'cpu' || dtype === 'float32');
  if (!isDeviceValid) throw new Error('QWEN_TTS_DEVICE_DTYPE_INVALID');
  if (!schema.properties.language.enum.includes(textOf(language)))
    throw new Error('QWEN_TTS_LANGUAGE_INVALID');
  // `resolve` tidies the path but doesn't follow links. That matters for a virtual environment,
  // whose `bin/python` is often a link: Python finds the environment by the path it was started
  // with.
  const executable = resolve(textOf(python));
  if (!isFile(executable)) throw new Error('QWEN_TTS_PYTHON_UNAVAILABLE');
  return {
    $schema: QWEN_TTS_CLONE_RUNTIME_SCHEMA,
    python: executable,
    modelRoot: resolve(textOf(modelRoot)),
    device,
    dtype,
    language: textOf(language),
    model: inspectQwenTtsModel(contract, modelRoot, expectedType),
  };
}

/**
 * The task comes from the inspected model and not from the form; `expectedType` can only narrow
 * what is accepted. The arguments written here are what `qwenTtsRuntimeConfiguration` takes apart
 * again, so the two have to change together.
 */
export function buildQwenTtsAdapterManifest(
  resources: QwenResources,
  raw: unknown,
  {
    workerPath = join(resources.workerRoot, QWEN_WORKER),
    expectedType,
  }: { workerPath?: string; expectedType?: QwenTask } = {},
): AdapterManifest {
  const { contract, workerRoot } = resources;
  const { python, modelRoot, device, dtype, language, model } = validateQwenTtsRuntime(
    resources,
    raw,
    expectedType,
  );
  // The process runs in the model's folder, where a relative script path would be looked up.
  if (!isAbsolute(workerPath) || !isFile(workerPath)) throw new Error('QWEN_TTS_WORKER_UNAVAILABLE');
  // The `!` relies on the inspection giving a family that the contract lists.
  const task = taskOfFamily(contract, model.family)!;
  const facts = contract.tasks[task];
  const args = [
    workerPath,
    '--model-root',
    modelRoot,
    '--device',
    device,
    '--dtype',
    dtype,
    '--language',
    language,
  ];
  // The id depends on family and folder alone, so another device or precision gives the same id,
  // and a moved model gives a new one. A `base` model clones from one reference recording and uses
  // the contract's voices; the other tasks offer the model's own speakers and add `--model-type`.
  const manifest = {
    $schema: ADAPTER_MANIFEST_SCHEMA,
    id: `${model.family}-${sha256(model.root).slice(0, 12)}`,
    family: model.family,
    kind: 'audio',
    label: `Qwen3-TTS ${contract.supportedModelSizes[String(model.identity.tts_model_size)]} ${facts.label}`,
    formats: ['safetensors'],
    operations: ['generate'],
    match: { filePatterns: [], pathPatterns: matchPaths(model, modelRoot) },
    conditioning: task === 'base' ? [{ kind: 'audio', roles: ['reference'], maxItems: 1 }] : [],
    voiceCatalog: task === 'base' ? contract.voiceCatalog : speakerCatalog(contract, facts, model.speakers),
    runtime: {
      transport: 'stdio-json',
      engine: 'independent',
      command: python,
      args: task === 'base' ? args : [...args, '--model-type', task],
      cwd: model.root,
    },
  };
  return validateAdapterManifest(manifest, workerRoot);
}

/** The form that an adapter was made from; nothing when it isn't in that shape any more. */
export function qwenTtsRuntimeConfiguration(
  { contract, workerRoot }: QwenResources,
  { family, runtime }: Pick<AdapterManifest, 'family' | 'runtime'>,
): QwenTtsRuntimeConfiguration | undefined {
  const task = taskOfFamily(contract, family);
  if (!task || runtime.transport !== 'stdio-json') return undefined;
  // Four pairs for `base` and five for the others, so eight or ten arguments after the worker.
  const flags = task === 'base' ? FLAGS : [...FLAGS, '--model-type'];
  const [worker, ...rest] = workerArguments(runtime);
  // Flags stand at the even places and values at the odd ones: `--dtype` is at 4 and its value at
  // 5. The length check turns away anything missing or added at the end.
  const isInOrder =
    rest.length === 2 * flags.length && flags.every((flag, index) => rest[2 * index] === flag);
  if (!isInOrder || !isShippedWorker(worker, workerRoot)) return undefined;
  // For `base` there is no fifth flag, and `type` stays undefined. The values are taken as they
  // are written and not validated again.
  const [modelRoot, device, dtype, language, type] = flags.map((_, index) => rest[2 * index + 1]!);
  // An adapter whose family says one task and whose arguments say another has no form.
  if (task !== 'base' && type !== task) return undefined;
  return {
    $schema: QWEN_TTS_CLONE_RUNTIME_SCHEMA,
    python: runtime.command,
    modelRoot: modelRoot!,
    device: device!,
    dtype: dtype!,
    language: language!,
  };
}

/** Whether an adapter runs the application's own worker, with whatever arguments. */
export function isReviewedQwenTtsAdapter(
  { contract, workerRoot }: QwenResources,
  { kind, family, runtime }: Pick<AdapterManifest, 'kind' | 'family' | 'runtime'>,
): boolean {
  return (
    kind === 'audio' &&
    taskOfFamily(contract, family) !== undefined &&
    runtime.transport === 'stdio-json' &&
    isShippedWorker(workerArguments(runtime)[0], workerRoot)
  );
}

/**
 * Takes the interpreter's flags off only when all four stand there in order. With just some of
 * them the list stays whole, its first entry is then `-s`, and that is not accepted as a worker.
 */
export function workerArguments({ args }: StdioRuntime): readonly string[] {
  return INTERPRETER_FLAGS.every((flag, index) => args[index] === flag)
    ? args.slice(INTERPRETER_FLAGS.length)
    : args;
}

/** Also a copy of it, as an earlier installation left one. */
function isShippedWorker(file: string | undefined, workerRoot: string): boolean {
  // Undefined when the adapter has no arguments at all.
  if (file === undefined || !isAbsolute(file)) return false;
  const shipped = join(workerRoot, QWEN_WORKER);
  try {
    // The same file by way of links counts without a look at its content or size.
    if (realpathSync.native(file) === realpathSync.native(shipped)) return true;
    // Sizes are compared first, so files that can't be equal, or are too large, are never read.
    const [size, shippedSize] = [file, shipped].map((path) => statSync(path).size);
    return (
      size === shippedSize && size! <= MAX_WORKER_BYTES && readFileSync(file).equals(readFileSync(shipped))
    );
  } catch {
    // Either file may be missing or unreadable; the adapter then counts as one with a foreign
    // worker.
    return false;
  }
}

/** The exact files of this one package, by both ways that lead to them. */
function matchPaths({ root, modelFiles }: QwenTtsModelInspection, modelRoot: string): string[] {
  // With the root `/data/v` and the form's folder `/home/v`, the file `/data/v/model.safetensors`
  // also gives `/home/v/model.safetensors`. A file outside the root has only its own path.
  const paths = modelFiles.flatMap((file) =>
    file.startsWith(root) ? [file, join(modelRoot, file.slice(root.length))] : [file],
  );
  // One unfit path fails the whole build, because a list without it would no longer cover the
  // package.
  if (paths.some((path) => path.length > MAX_MATCH_LENGTH || /[*?]/.test(path))) {
    throw new Error('QWEN_TTS_MODEL_MATCH_PATH_INVALID');
  }
  // Both ways are often the same, and then one entry for each file is left.
  return [...new Set(paths)];
}

function speakerCatalog(
  { voiceCatalog }: QwenCloneContract,
  { defaultVoice }: QwenTaskFacts,
  speakers: readonly string[],
): AdapterVoiceCatalog {
  const { capabilities } = voiceCatalog;
  // The contract's default counts only if this model has that speaker; otherwise it is the first
  // one. Without speakers there is no default, and the catalogue says `voiceRequired: false`,
  // which its validation allows for speech with an empty voice list.
  const preferred = speakers.find((name) => name === defaultVoice) ?? speakers[0];
  return {
    task: 'speech',
    voices: speakers.map((name) => ({ id: name, name, kind: 'builtin' })),
    referenceAudio: false,
    discovery: 'metadata',
    ...(preferred === undefined ? { voiceRequired: false } : { defaultVoiceId: preferred }),
    ...(capabilities && { capabilities }),
  };
}
