// The model files of this machine: which folders to look into, and the index of what lies there. Readers get the stored
// index; the folders are walked only when it no longer fits them, or when somebody asks for it.
import { existsSync, mkdirSync, statSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import type { ModelCatalogConfig } from '../../../config/contracts/models/catalog-config.ts';
import type { ModelCatalogEntry } from '../../../config/contracts/models/catalog-entry.ts';
import { bindModelCatalogRoots } from '../../../config/contracts/models/catalog-roots.ts';
import { openOwnModelFolders } from '../../comfy/own-model-folders.ts';
import { comparablePath } from '../../files/contained-path.ts';
import { errorCode } from '../../files/error-code.ts';
import { type WatchFolder, watchFolder } from '../../files/folder-watch.ts';
import { createProjectFileLock } from '../../repositories/projects/project-lock.ts';
import { applicationData } from '../../runtime/application-resources.ts';
import {
  configuredRootsOf,
  createCatalogStateFile,
  type ModelCatalogState,
  normalizeModelRoots,
} from './catalog-state.ts';
import { createChangeTracking } from './change-tracking.ts';
import { type ConfigurationSource, createConfigurationWatch } from './configuration-watch.ts';
import { createDiffusersPackageProbe, type PackageDeclaration } from './diffusers-package-probe.ts';
import {
  buildIndex,
  declarationsKeyOf,
  haveDistinctFiles,
  INDEX_IDENTITY_VERSION,
  isReusable,
  lieWithin,
  packageDeclarationsIn,
  signatureOf,
  sortedFiles,
} from './index-build.ts';
import { MODEL_CLASSIFICATION_VERSION } from './model-classification.ts';
import { readDirectoryIndex } from './model-walk.ts';
import { createVoiceCloneConfiguration } from './voice-clone-configuration.ts';

/**
 * `updateState` takes the lock under this name for each change of the index state, so no two
 * changes overlap.
 */
const STATE_LOCK = 'model-catalog-configuration';
/**
 * Noted on every walk, whatever the adapters ask for. They are in lower case because
 * `metadataNamesOf` lowers the names it adds to them.
 */
const METADATA_NAMES = ['model_index.json', 'config.json', 'asr-model.json'];

export interface ModelCatalogOptions {
  /** Where the application's own settings lie. */
  configRoot: string;
  /** The accepted adapters, the user's and the application's. */
  declarations(): readonly PackageDeclaration[];
  /** Where models are put. Without one, a folder beside the projects. */
  defaultRoot?: string | undefined;
  /**
   * Only `false` turns this off. It then also silences the two functions below that name ComfyUI
   * folders.
   */
  discoverExternalRoots?: boolean;
  /** The folder that the user or the environment names for ComfyUI. */
  namedComfyRoot?(): string | undefined;
  /** The managed ComfyUI's folder. */
  discoverComfyRoot?(): string | undefined;
  /**
   * Only `false` turns this off. Without watching nothing is remembered between scans, so each
   * scan walks the folders.
   */
  watchChanges?: boolean;
  watch?: WatchFolder;
  /**
   * Without this callback no watch on the configuration is set up at all.
   */
  onConfigurationChanged?(source: ConfigurationSource): void;
  /** Something else that the index depends on, as a text. */
  indexConfigurationKey?(): Promise<string | undefined>;
}

export type ModelCatalogRepository = ReturnType<typeof createModelCatalogRepository>;

/**
 * What an index rests on besides its folders and files. The two differ when undefined: a missing
 * declarations key leaves the stored one alone, a missing configuration key removes it.
 */
interface BasisKeys {
  indexDeclarationsKey?: string;
  indexConfigurationKey?: string | undefined;
}

/**
 * The functions inside share the state file and three variables. `readIndex` answers from the
 * stored index and falls back on `scan`; `scan` walks and stores; changes of the state go through
 * `updateState`. As `close` may come during any await, the longer steps call `checkpoint` again
 * afterwards.
 */
export function createModelCatalogRepository(projectRoot: string, options: ModelCatalogOptions) {
  const {
    configRoot,
    declarations,
    watch = watchFolder,
    indexConfigurationKey = async () => undefined,
  } = options;
  const dataRoot = resolve(projectRoot);
  const catalogs = join(dataRoot, '.quillion', 'catalogs');
  // Equals `defaultRoot` when the options name none; `automaticRoots` then removes the duplicate.
  const besideProjects = join(applicationData(dataRoot), 'models');
  const defaultRoot = resolve(options.defaultRoot ?? besideProjects);
  const lock = createProjectFileLock(dataRoot);
  const stateFile = createCatalogStateFile(join(catalogs, 'models.json'));
  const voiceClone = createVoiceCloneConfiguration(dataRoot, configRoot, lock);
  const changes = createChangeTracking(watch);
  const configurationWatch =
    options.onConfigurationChanged &&
    createConfigurationWatch({
      catalogs,
      adapters: join(dataRoot, '.quillion', 'model-adapters'),
      // Must be the same text that `config` hands to `start`, or an unchanged choice would look
      // like a new one. No choice gives the text `null` in both places.
      rootsKey: () => JSON.stringify(chosenRoots(stateFile.read(false))),
      onChanged: options.onConfigurationChanged,
      watch,
    });
  const ownFolders = openOwnModelFolders(dataRoot);
  /** Null when the user chose none. */
  function chosenRoots(state: ModelCatalogState): string[] | null {
    // Folders in the file that `ownFolders` doesn't know are dropped: of `[mine, theirs]` only
    // `[mine]` stays. If none is left the result is null and not an empty list, so that the
    // automatic folders take over.
    const own = configuredRootsOf(state)?.filter(ownFolders.has);
    return own?.length ? own : null;
  }

  /** Not for what merely stands in the file: somebody else may have written that. */
  function asOwn(roots: string[]): string[] {
    for (const root of roots) ownFolders.add(root);
    return roots;
  }

  let disposed = false;
  // The scan under way, shared by callers who don't insist on a new one.
  let running: Promise<readonly ModelCatalogEntry[]> | undefined;
  let stamping: Promise<void> | undefined;
  mkdirSync(defaultRoot, { recursive: true });

  // Stops work that outlives `close`. The walk gets it too, so a long one can end early.
  function checkpoint(): void {
    if (disposed) throw new Error('MODEL_CATALOG_DISPOSED');
  }

  // `roots` is never empty: an empty choice becomes null, and the automatic list begins with the
  // default folder. A choice of `[A, B]` gives A as `defaultRoot` and sole automatic folder, and
  // `[B]` as manual ones.
  function config(state: ModelCatalogState = stateFile.read(true)): ModelCatalogConfig {
    const configured = chosenRoots(state);
    configurationWatch?.start(JSON.stringify(configured));
    const roots = configured ?? automaticRoots();
    return {
      roots,
      defaultRoot: roots[0]!,
      automaticRoots: configured ? roots.slice(0, 1) : roots,
      manualRoots: configured ? roots.slice(1) : [],
      updatedAt: timeOf(state.updatedAt),
      scannedAt: timeOf(state.scannedAt),
      audioClone: voiceClone.read(),
    };
  }

  function automaticRoots(): string[] {
    // Models were put there after the projects had moved.
    const former = existsSync(besideProjects) ? [besideProjects] : [];
    // The default folder must come first, because `config` takes the first entry as the place for
    // models.
    return [...new Set([defaultRoot, ...former, ...externalRoots()])];
  }

  function externalRoots(): string[] {
    if (options.discoverExternalRoots === false) return [];
    const named = options.namedComfyRoot?.();
    const found = options.discoverComfyRoot?.();
    const beside = dirname(dataRoot);
    // The order is part of the meaning, since folder lists are compared as JSON text. A folder
    // that appears or vanishes here changes that text and makes the stored index stale.
    return [
      named && join(named, 'models'),
      named && join(named, 'ComfyUI/models'),
      found && join(found, 'ComfyUI/models'),
      join(beside, 'ComfyUI/ComfyUI/models'),
      join(beside, 'ComfyUI/ComfyUI_windows_portable/ComfyUI/models'),
    ]
      .filter((root): root is string => Boolean(root))
      .map((root) => resolve(root))
      .filter((root) => existsSync(root));
  }

  /** Reads the latest state under the lock and writes what `change` makes of it; undefined writes nothing. */
  async function updateState(
    change: (latest: ModelCatalogState) => ModelCatalogState | undefined,
  ): Promise<boolean> {
    // The state has to be read after the lock is held; read before, it could lack another writer's
    // change and the write would undo it. If `change` throws, nothing is written and the lock is
    // still released.
    const release = await lock.acquire([STATE_LOCK]);
    try {
      const next = change(stateFile.read(false));
      if (next) await stateFile.write(next);
      return next !== undefined;
    } finally {
      release();
    }
  }

  /** Throws for what `setRoots` would refuse. */
  function checkRoots(given: unknown, state: ModelCatalogState = stateFile.read(false)): string[] {
    const roots = normalizeModelRoots(given);
    // Without a choice only the default folder counts as current, so a ComfyUI folder found
    // automatically must exist when it is chosen.
    const current = new Set((chosenRoots(state) ?? [defaultRoot]).map(comparablePath));
    // A drive that isn't plugged in today stays configured.
    for (const root of roots) if (!current.has(comparablePath(root))) requireFolder(root);
    return roots;
  }

  async function setRoots(given: unknown): Promise<ModelCatalogConfig> {
    await updateState((state) => {
      // Checked against the state under the lock, and recorded as own only after passing. Without
      // that record `chosenRoots` would drop the folders on the next read.
      const roots = asOwn(checkRoots(given, state));
      return { ...withoutOlderRoots(state), configuredRoots: roots, signature: '', updatedAt: Date.now() };
    });
    // A result remembered for the former folders must not answer the next scan.
    changes.invalidate();
    return config();
  }

  async function scanCurrent(force: boolean): Promise<readonly ModelCatalogEntry[]> {
    // There is no limit to the rounds: it ends with a list, or with an error such as the one
    // `checkpoint` throws after `close`.
    for (;;) {
      const models = await attemptScan(force);
      if (models) return models;
    }
  }

  /** Nothing when the folders were changed meanwhile: the scan begins again. */
  async function attemptScan(force: boolean): Promise<readonly ModelCatalogEntry[] | undefined> {
    checkpoint();
    const accepted = declarations();
    const metadataNames = metadataNamesOf(accepted);
    const state = stateFile.read(false);
    const { roots } = config(state);
    const rootsKey = JSON.stringify(roots);
    const declarationsKey = declarationsKeyOf(accepted);
    const configurationKey = await indexConfigurationKey();
    checkpoint();
    const previous = Array.isArray(state.models) ? state.models : [];
    const observe = (models: readonly ModelCatalogEntry[]) =>
      changes.observe({ models, metadataNames, declarations: accepted });
    observe(previous);
    const isObserved = options.watchChanges !== false && changes.watchRoots(roots);
    // Taken before the walk. If the epoch moves on meanwhile, the result is remembered under the
    // older number and the next scan walks again.
    const epoch = changes.epoch();
    const isUsable = isReusable(state) && lieWithin(roots, previous);
    const remembered = changes.remembered();
    // The walk is skipped only if nothing was reported and the folders, adapters and both keys are
    // the same. Asking the disk about each model comes last, as the dearest test, and notices a
    // changed or missing file that no report told of.
    if (
      !force &&
      !changes.isDirty() &&
      isObserved &&
      isUsable &&
      remembered?.epoch === epoch &&
      remembered.signature === state.signature &&
      remembered.rootsKey === rootsKey &&
      remembered.declarationsKey === declarationsKey &&
      state.indexConfigurationKey === configurationKey &&
      previous.every(isUnchanged)
    ) {
      return remembered.models;
    }

    // The known models go along so that an unreadable folder which held some raises an error;
    // otherwise its models would vanish from the index.
    const inventory = await readDirectoryIndex(roots, { metadataNames, checkpoint, known: previous });
    const files = sortedFiles(inventory);
    const signature = signatureOf(rootsKey, declarationsKey, files);
    // Both ways out of a walk end here. The result is remembered only when the folders are
    // watched, since otherwise nothing would say when it is outdated.
    const keep = (models: readonly ModelCatalogEntry[]) => {
      bindModelCatalogRoots(models, roots);
      observe(models);
      if (isObserved) changes.remember({ signature, rootsKey, declarationsKey, epoch, models });
      return models;
    };
    const hasSameRoots = (latest: ModelCatalogState) => JSON.stringify(config(latest).roots) === rootsKey;

    // The same folders, adapters and files give the same signature, so the index isn't rebuilt and
    // `scannedAt` stays. At most the configuration key is brought up to date.
    if (state.signature === signature && isUsable) {
      // The choice of folders may have changed during the walk; undefined makes `scanCurrent`
      // start over with the new ones.
      if (!hasSameRoots(stateFile.read(true))) return undefined;
      if (state.indexConfigurationKey !== configurationKey) {
        await stampIndexBasis(state, { indexConfigurationKey: configurationKey });
      }
      return keep(previous);
    }
    const probe = createDiffusersPackageProbe(accepted);
    // The previous state goes in so that a moved file can keep its id and its former paths.
    const models = buildIndex({
      previous: state,
      inventory,
      roots,
      declarations: accepted,
      declarationsKey,
      probe,
    });
    checkpoint();
    const isCommitted = await updateState((latest) => {
      checkpoint();
      // Asked again under the lock, because the folders can change up to this moment. Nothing is
      // stored then, and the scan begins anew.
      if (!hasSameRoots(latest)) return undefined;
      const now = Date.now();
      // Built on `latest` and not on the state read before the walk, so fields written in between
      // survive. `updatedAt` is filled only if it is missing, because it tells when the folders
      // were chosen and not when they were scanned.
      const next: ModelCatalogState = {
        ...withoutOlderRoots(latest),
        configuredRoots: chosenRoots(latest),
        indexedRoots: asOwn(roots),
        signature,
        fileMetadata: files,
        indexDeclarationsKey: declarationsKey,
        classificationVersion: MODEL_CLASSIFICATION_VERSION,
        indexIdentityVersion: INDEX_IDENTITY_VERSION,
        models,
        scannedAt: now,
        updatedAt: latest.updatedAt ?? now,
      };
      return withConfigurationKey(next, configurationKey);
    });
    return isCommitted ? keep(models) : undefined;
  }

  async function scan(force = false): Promise<readonly ModelCatalogEntry[]> {
    checkpoint();
    if (running && !force) return running;
    // A forced scan can't join the running one, which may already have passed the place that
    // changed. It waits, ignores a failure that belongs to the other caller, and asks again, so
    // several forced scans run one after another.
    if (running) {
      await running.catch(() => {});
      return scan(true);
    }
    const current = scanCurrent(force).finally(() => {
      // Compared first, so that a finished scan clears only itself and never a successor.
      if (running === current) running = undefined;
    });
    running = current;
    return current;
  }

  async function readIndex(
    currentConfig: ModelCatalogConfig,
    force = false,
    { allowScan = true }: { allowScan?: boolean } = {},
  ): Promise<readonly ModelCatalogEntry[]> {
    checkpoint();
    // A caller who may not scan gets an empty list while a scan runs, even if a usable index is
    // stored.
    if (force || running) return allowScan ? scan(force) : [];
    const state = stateFile.read(true);
    const declarationsKey = declarationsKeyOf(declarations());
    // Without leave to scan the stored key is compared with itself, so it can't make the index
    // stale and nothing has to be asked.
    const configurationKey = allowScan ? await indexConfigurationKey() : state.indexConfigurationKey;
    checkpoint();
    if (isStale(state, currentConfig.roots, declarationsKey, configurationKey))
      return allowScan ? scan() : [];
    // An index without these keys isn't stale: they are added to it, which saves a walk.
    const lacksKey =
      state.indexDeclarationsKey === undefined ||
      (state.indexConfigurationKey === undefined && configurationKey !== undefined);
    if (allowScan && lacksKey) {
      await stampIndexBasis(state, {
        indexDeclarationsKey: declarationsKey,
        indexConfigurationKey: configurationKey,
      });
    }
    const remembered = changes.remembered();
    // The remembered array is preferred, so that callers get the same object as from `scan`.
    if (remembered && remembered.signature === state.signature) return remembered.models;
    return bindModelCatalogRoots(state.models!, currentConfig.roots);
  }

  /** Completes the basis of an index that is right as it is. */
  function stampIndexBasis(previous: ModelCatalogState, keys: BasisKeys): Promise<void> {
    // One at a time: a call during another shares its promise, and `close` has a single one to
    // wait for.
    stamping ??= updateState((latest) => {
      checkpoint();
      // The keys belong to the index that the caller looked at. If another index or choice of
      // folders has been stored since, they would vouch for the wrong one.
      const isSame =
        latest.signature === previous.signature &&
        JSON.stringify(chosenRoots(latest)) === JSON.stringify(chosenRoots(previous));
      if (!isSame) return undefined;
      const next = {
        ...latest,
        ...(keys.indexDeclarationsKey && { indexDeclarationsKey: keys.indexDeclarationsKey }),
      };
      return withConfigurationKey(next, keys.indexConfigurationKey);
    })
      .then(() => {})
      .finally(() => {
        stamping = undefined;
      });
    return stamping;
  }

  async function close(): Promise<void> {
    // Set first, so that running work stops at its next checkpoint. The lock goes last, because a
    // scan or a stamp may hold it until it has settled; their errors are swallowed here.
    disposed = true;
    changes.dispose();
    configurationWatch?.dispose();
    await Promise.allSettled([running, stamping]);
    lock.dispose();
  }

  return Object.freeze({
    // Wrapped so that a caller can't pass in a state of his own.
    config: () => config(),
    checkRoots,
    setRoots,
    scan,
    readIndex,
    close,
    audioCloneConfiguration: voiceClone.read,
    requireReadVoiceProgram: voiceClone.requireRead,
    configureAudioClone: voiceClone.configure,
  });
}

function isStale(
  state: ModelCatalogState,
  roots: readonly string[],
  declarationsKey: string,
  configurationKey: string | undefined,
): boolean {
  const { signature, indexedRoots, indexDeclarationsKey, indexConfigurationKey, models } = state;
  // None of this looks at the disk, so a file moved or deleted by hand goes unnoticed until a
  // scan. A missing declarations or configuration key counts as fitting; `readIndex` adds it
  // afterwards. Older states have `roots` in place of `indexedRoots`.
  return (
    !signature ||
    state.indexIdentityVersion !== INDEX_IDENTITY_VERSION ||
    state.classificationVersion !== MODEL_CLASSIFICATION_VERSION ||
    !Array.isArray(models) ||
    !haveDistinctFiles(models) ||
    !lieWithin(roots, models) ||
    JSON.stringify(indexedRoots ?? state.roots) !== JSON.stringify(roots) ||
    (indexDeclarationsKey !== undefined && packageDeclarationsIn(indexDeclarationsKey) !== declarationsKey) ||
    (indexConfigurationKey !== undefined &&
      configurationKey !== undefined &&
      indexConfigurationKey !== configurationKey)
  );
}

/**
 * The two older fields leave the state with the first write that sets `configuredRoots`, so both
 * forms never stand side by side.
 */
function withoutOlderRoots({ roots: _, manualRoots: __, ...state }: ModelCatalogState): ModelCatalogState {
  return state;
}

/**
 * An undefined key takes the stored one away; keeping it would tie the index to a configuration it
 * wasn't made with.
 */
function withConfigurationKey(state: ModelCatalogState, key: string | undefined): ModelCatalogState {
  const { indexConfigurationKey: _, ...rest } = state;
  return key === undefined ? rest : { ...rest, indexConfigurationKey: key };
}

function metadataNamesOf(declarations: readonly PackageDeclaration[]): ReadonlySet<string> {
  const facts = declarations.flatMap(({ match }) => match.package ?? []);
  const paths = facts.flatMap(({ metadata, requiredFiles = [] }) => [
    ...metadata.map(({ path }) => path),
    ...requiredFiles,
  ]);
  // Only the last part of a path counts, in lower case: `unet/Config.json` becomes `config.json`.
  // The walk thus notes files of that name in any folder.
  return new Set([...METADATA_NAMES, ...paths.map((path) => path.split('/').at(-1)!.toLowerCase())]);
}

/** The folder of the whole application: the projects have one of their own in it. */
function requireFolder(root: string): void {
  let isFolder: boolean;
  try {
    isFolder = statSync(root).isDirectory();
  } catch (error) {
    // Only a missing folder is called not found; a failure such as a lack of rights is reported as
    // unreadable.
    throw new Error(errorCode(error) === 'ENOENT' ? 'model_root_not_found' : 'model_root_unreadable');
  }
  if (!isFolder) throw new Error('model_root_not_directory');
}

/**
 * The stored time has whole milliseconds, so the fraction is cut off before comparing: 1000.7
 * equals 1000. A missing file gives false, while other errors, such as a lack of rights, are
 * thrown.
 */
function isUnchanged({ filePath, fileSizeBytes, lastModified }: ModelCatalogEntry): boolean {
  const found = statSync(filePath, { throwIfNoEntry: false });
  return (
    found?.isFile() === true && found.size === fileSizeBytes && Math.trunc(found.mtimeMs) === lastModified
  );
}

/**
 * A missing, damaged or infinite time becomes 0, so `config` can rely on numbers even after the
 * file was edited by hand.
 */
function timeOf(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : 0;
}
