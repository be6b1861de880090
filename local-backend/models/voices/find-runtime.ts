// Finds the CosyVoice runtime that the user has installed. Files alone tell: nothing is started for it.
import { join, resolve } from 'node:path';
import type { NativeAudioCloneConfigurationSnapshot } from '../../../config/contracts/models/voice-clone-runtime.ts';
import { isFile, isFolder, realPathOf } from '../../files/path-facts.ts';
import type { CosyVoiceSettings } from './cosyvoice-settings.ts';
import { chooseFound, type IsKnown } from './found-programs.ts';
import type { InstalledRuntime } from './installed-controls.ts';
import { configuredCosyModelDirectory, configuredRuntimeCandidates, notRetried } from './runtime-folders.ts';

export interface CosyVoiceRuntime extends InstalledRuntime {
  /** By which a folder is told to be a runtime. */
  readonly script: string;
  /** The user has named it or its model: no other one may speak in its place. */
  readonly explicit?: boolean;
  /** Of the configuration that names it. */
  readonly sourceDigest?: string;
}

/**
 * Whatever is left out is skipped: without `getRuntimeConfiguration` nothing is taken as
 * configured, and without `getModelRoots` only `runtimeRoot` and the environment can lead to a
 * runtime.
 */
export interface RuntimeSearch {
  readonly settings: () => CosyVoiceSettings;
  readonly runtimeRoot?: string | undefined;
  readonly isKnown: IsKnown;
  getModelRoots?(): Promise<readonly string[]>;
  getRuntimeConfiguration?(): Promise<NativeAudioCloneConfigurationSnapshot>;
}

/** One comes with a package that was made ready to run, the other with the public source. */
export const COSYVOICE_MARKS = ['_osl_tts_server.py', 'cosyvoice/cli/cosyvoice.py'];
/**
 * In the order of trying: `.venv` before `venv`, and in each the Windows layout before the other
 * one.
 */
const USUAL_PYTHONS = ['.venv', 'venv'].flatMap((folder) => [
  `${folder}/Scripts/python.exe`,
  `${folder}/bin/python`,
]);

/**
 * The explicit root comes before the one from the environment, and empty ones are dropped. Doubles
 * are removed after resolving, so `/x/../y` and `/y` count as one.
 */
export function candidateRoots(explicitRoot: string | undefined): string[] {
  const named = [explicitRoot, process.env.FABRIO_COSYVOICE_ROOT];
  return [...new Set(named.filter((root): root is string => Boolean(root)).map((root) => resolve(root)))];
}

/**
 * Takes the first root that has both a mark and a Python; a root with only one of them is passed
 * over. An explicit Python replaces the usual places instead of being added to them.
 */
export function discoverCosyVoiceRuntime(
  explicitRoot: string | undefined,
  includeDefaults = true,
  explicitPython?: string,
): CosyVoiceRuntime | undefined {
  // Without the defaults the environment can't bring in another folder than the one that was asked
  // for.
  const roots = includeDefaults ? candidateRoots(explicitRoot) : explicitRoot ? [explicitRoot] : [];
  for (const root of roots) {
    const script = COSYVOICE_MARKS.map((name) => join(root, name)).find(isFile);
    const pythons = explicitPython ? [explicitPython] : USUAL_PYTHONS.map((name) => join(root, name));
    const python = pythons.find(isFile);
    if (script && python) return { root, script, python };
  }
  return undefined;
}

/**
 * Lazy: a folder is examined when the next runtime is asked for, so `chooseFound` can stop at the
 * first known one without touching the rest. The result can be walked through only once.
 */
export const cosyVoiceRuntimesIn = (roots: readonly unknown[]) =>
  configuredRuntimeCandidates(roots)
    .values()
    .map((folder) => discoverCosyVoiceRuntime(folder, false))
    .filter((runtime) => runtime !== undefined);

export async function findCosyVoiceRuntime(search: RuntimeSearch): Promise<CosyVoiceRuntime | undefined> {
  // The two functions are called without their object, so they must not rely on `this`.
  const { settings, runtimeRoot, getModelRoots, getRuntimeConfiguration } = search;
  const configured = await getRuntimeConfiguration?.();
  const roots = (await getModelRoots?.()) ?? [];
  // Any other status ends the search here. A broken configuration therefore throws instead of
  // quietly giving way to some other runtime.
  if (configured && configured.status !== 'unconfigured')
    return configuredRuntime(configured, roots, settings());
  // `isKnown` is asked only about runtimes found around the model folders. One that `runtimeRoot`
  // or the environment names is not marked as unread.
  const found =
    discoverCosyVoiceRuntime(runtimeRoot) ?? chooseFound(cosyVoiceRuntimesIn(roots), search.isKnown);
  // Looked for only once there is a runtime, since an unfinished or ambiguous model throws. A
  // model that is found makes the runtime explicit, and a mark as unread is kept.
  const modelDirectory = found && configuredCosyModelDirectory(roots, settings());
  return found && modelDirectory ? { ...found, modelDirectory, explicit: true } : found;
}

/**
 * Turns a configuration into a runtime or throws; it never returns nothing, so the caller has no
 * other way to fall back on.
 */
function configuredRuntime(
  { status, configuration, sourceDigest }: NativeAudioCloneConfigurationSnapshot,
  roots: readonly string[],
  settings: CosyVoiceSettings,
): CosyVoiceRuntime {
  if (status !== 'valid' || !configuration) throw notRetried('COSYVOICE_RUNTIME_CONFIGURATION_INVALID');
  // The launcher of a virtual environment knows its packages only under its own name.
  const runtime = discoverCosyVoiceRuntime(
    realPathOf(configuration.root),
    false,
    resolve(configuration.python),
  );
  if (!runtime) throw notRetried('COSYVOICE_CONFIGURED_RUNTIME_NOT_FOUND');
  const named = configuration.modelDirectory;
  // A folder that the configuration names goes before the model roots, which then aren't searched,
  // so a second model there does no harm.
  const modelDirectory = named ? namedModel(named, settings) : configuredCosyModelDirectory(roots, settings);
  return {
    ...runtime,
    explicit: true,
    ...(sourceDigest !== null && { sourceDigest }),
    ...(modelDirectory && { modelDirectory }),
  };
}

function namedModel(folder: string, settings: CosyVoiceSettings): string {
  const real = realPathOf(folder);
  if (!real || !isFolder(real)) throw notRetried('COSYVOICE_LOCAL_MODEL_REQUIRED');
  // The model search serves as a check here, with the named folder as its single root. Its own
  // errors, as for missing files, pass through unchanged.
  if (!configuredCosyModelDirectory([real], settings))
    throw notRetried('COSYVOICE_MODEL_PACKAGE_UNRECOGNIZED');
  return real;
}
