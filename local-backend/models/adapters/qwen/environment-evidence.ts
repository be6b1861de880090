// A worker proves its Python environment once, which takes long. The proof serves all later requests for as long as no file
// of that environment changes.
import { hash } from 'node:crypto';
import { readFileSync, realpathSync, statSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import {
  isDigest,
  isNonEmptyText,
  isObject,
  type JsonObject,
} from '../../../../config/contracts/json-values.ts';
import type { AdapterManifest, StdioRuntime } from '../../../../config/contracts/models/adapter-manifest.ts';
import {
  configuredPackageDirectories,
  namesIn,
  pathFilesOf,
} from '../../../runtime/interpreters/package-folders.ts';
import { type QwenResources, qwenTtsRuntimeConfiguration, workerArguments } from './runtime-configuration.ts';

/**
 * Wraps the call of a worker so that the evidence in one good answer is added to the input of
 * later calls. The key is a text made of file stamps, and a map leads from it to a promise of
 * evidence. The first caller of a key runs without evidence while others with the same key wait
 * for its outcome. A changed file gives another key, under which the old evidence isn't found.
 */
const MAX_IDENTITIES = 32;

export interface QwenEnvironmentEvidence extends JsonObject {
  qwenApiSha256: string;
  workerSha256: string;
  pythonExecutableSha256: string;
  packages: Record<string, string>;
  packageMetadataSha256: Record<string, string>;
  generationParameters: unknown[];
}

/** A text that changes whenever the interpreter, its packages or the worker do. Nothing for an adapter of another shape. */
export function qwenTtsEnvironmentIdentity(
  resources: QwenResources,
  adapter: Pick<AdapterManifest, 'family' | 'runtime'>,
): string | undefined {
  if (!qwenTtsRuntimeConfiguration(resources, adapter)) return undefined;
  const runtime = adapter.runtime as StdioRuntime;
  // A virtual environment links its interpreter to another one, and has its packages beside the link.
  const executable = resolve(runtime.command);
  const folder = dirname(executable);
  // Files that don't exist belong here too: stampOf records their absence, so creating one changes
  // the identity. A package directory is stamped itself, which shows entries added or removed.
  const files = [
    executable,
    join(folder, 'pyvenv.cfg'),
    join(dirname(folder), 'pyvenv.cfg'),
    ...pathFilesOf(folder),
    ...configuredPackageDirectories(executable).flatMap((directory) => [
      directory,
      join(directory, 'qwen_tts/inference/qwen3_tts_model.py'),
      ...distributionsIn(directory, resources.contract.requiredPackages),
    ]),
  ];
  // The worker is hashed by content, while the other files are only stamped. A worker that can't
  // be read makes this throw.
  const worker = hash('sha256', readFileSync(workerArguments(runtime)[0]!));
  // Both variables change where Python looks for its modules, so they are part of the key.
  const { PYTHONHOME = null, PYTHONPATH = null } = process.env;
  return JSON.stringify([files.map(stampOf), worker, PYTHONHOME, PYTHONPATH]);
}

function distributionsIn(directory: string, required: readonly string[]): string[] {
  // Folder names and package names differ in case and in "_" or "-": "Qwen_TTS-1.0.dist-info"
  // becomes "qwen-tts-1.0.dist-info" and so fits the wanted "qwen-tts".
  const plain = (name: string) => name.toLowerCase().replaceAll('_', '-');
  return namesIn(directory)
    .filter((name) => name.toLowerCase().endsWith('.dist-info'))
    .filter((name) => required.some((wanted) => plain(name).startsWith(`${plain(wanted)}-`)))
    .map((name) => join(directory, name, 'METADATA'));
}

function stampOf(path: string) {
  try {
    // The real path is part of the stamp, so a link that is pointed elsewhere changes the identity
    // even if size and times agree.
    const real = realpathSync.native(path);
    const { size, mtimeMs, ctimeMs } = statSync(real);
    return [real, size, mtimeMs, ctimeMs];
  } catch {
    return [path, null];
  }
}

/** One call of a worker, as the adapter service makes it. */
export type InvokeAdapter<Options, Answer extends { ok?: unknown; metadata?: unknown } | undefined> = (
  adapter: AdapterManifest,
  action: string,
  input: JsonObject,
  options: Options,
) => Promise<Answer>;

export function createQwenEnvironmentInvocation<
  Options,
  Answer extends { ok?: unknown; metadata?: unknown } | undefined,
>(resources: QwenResources, invoke: InvokeAdapter<Options, Answer>): InvokeAdapter<Options, Answer> {
  // Holds promises and not values, so that calls arriving during the first proof can wait for it.
  const environments = new Map<string, Promise<QwenEnvironmentEvidence | undefined>>();

  return async (adapter, action, input, options) => {
    const identity = qwenTtsEnvironmentIdentity(resources, adapter);
    if (identity === undefined) return invoke(adapter, action, input, options);
    // Looks again after a failed proof. If A fails while B and C wait, B finds no entry and
    // becomes the next to prove, and C then finds B's promise. No await may come between the empty
    // lookup and the set below, or both would start.
    for (;;) {
      const pending = environments.get(identity);
      if (!pending) break;
      const checkedEnvironment = await pending;
      if (checkedEnvironment) return invoke(adapter, action, { ...input, checkedEnvironment }, options);
    }
    const { promise, resolve } = Promise.withResolvers<QwenEnvironmentEvidence | undefined>();
    environments.set(identity, promise);
    // A Map keeps the order of insertion, so the 33rd identity drops the one that was added first.
    // Callers already waiting still hold its promise.
    if (environments.size > MAX_IDENTITIES) environments.delete(environments.keys().next().value!);
    let evidence: QwenEnvironmentEvidence | undefined;
    try {
      const answer = await invoke(adapter, action, input, options);
      evidence = answer?.ok ? evidenceIn(answer.metadata, resources.contract.requiredPackages) : undefined;
      return answer;
    } finally {
      // The entry may have been dropped and set anew by another call, hence the comparison.
      // Deletion must come before resolve, so that woken callers don't find the failed promise
      // again.
      if (!evidence && environments.get(identity) === promise) environments.delete(identity);
      // Runs after a throw as well, so waiting callers never hang; the error itself goes only to
      // the caller whose invocation failed.
      resolve(evidence);
    }
  };
}

function evidenceIn(metadata: unknown, required: readonly string[]): QwenEnvironmentEvidence | undefined {
  const runtime = isObject(metadata) ? metadata.runtime : undefined;
  if (!isObject(runtime)) return undefined;
  const { packages, packageMetadataSha256, generationParameters } = runtime;
  // Each required package needs both a version text and a digest. An incomplete answer still
  // reaches its caller but is not kept.
  const isWhole =
    [runtime.qwenApiSha256, runtime.workerSha256, runtime.pythonExecutableSha256].every(isDigest) &&
    isObject(packages) &&
    isObject(packageMetadataSha256) &&
    required.every((name) => isNonEmptyText(packages[name]) && isDigest(packageMetadataSha256[name])) &&
    Array.isArray(generationParameters);
  // The copy keeps later changes to the returned answer out of the stored evidence.
  return isWhole ? (structuredClone(runtime) as QwenEnvironmentEvidence) : undefined;
}
