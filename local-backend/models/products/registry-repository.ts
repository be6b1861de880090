// The registry of model products on this machine: what ships, with the user's file on top. A read that fails leaves the
// last good registry in use. A write names the state that it starts from, and keeps it to return to.
import { hash } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { isObject, textOf } from '../../../config/contracts/json-values.ts';
import { unchangedModelProducts } from '../../../config/contracts/models/model-product.ts';
import {
  mergeModelProductConfigurations,
  mergeModelProductOverrides,
} from '../../../config/contracts/models/product-merge.ts';
import { applyModelProductRecordPatches } from '../../../config/contracts/models/registry/record-patches.ts';
import {
  settledConfiguration,
  validateModelProductConfiguration,
} from '../../../config/contracts/models/registry/registry-check.ts';
import type {
  ModelProductConfigurationNotice,
  ModelProductConfigureReceipt,
  ModelProductConfigureRequest,
  ModelProductRegistrySnapshot,
  ReadableRegistrySnapshot,
  RegistryDiagnostic,
} from '../../../config/contracts/models/registry/registry-snapshot.ts';
import { atomicJson } from '../../files/atomic-file.ts';
import { parseCatalogJson } from '../../files/catalog-files.ts';
import { ensureContained } from '../../files/contained-path.ts';
import { type WatchFolder, watchFolder } from '../../files/folder-watch.ts';
import { PayloadFiles } from '../../repositories/database/payload-files.ts';
import { createProjectFileLock } from '../../repositories/projects/project-lock.ts';
import { requireConfigureRequest } from './configure-request.ts';
import { openOwnRuntimes } from './own-runtimes.ts';
import { composeReadableConfiguration } from './registry-composition.ts';
import { MAX_CONFIGURATION_BYTES } from './registry-files.ts';
import { createRegistryWatch } from './registry-watch.ts';
import { createModelProductBundleReader, type ShippedRegistry } from './shipped-registry.ts';
import {
  CONFIG_FILE_INVALID,
  type FoundOverrides,
  findOverrides,
  overrideSignature,
} from './user-registry.ts';

export interface ModelProductRegistryOptions {
  /** The base file that ships. */
  readonly bundledFile: string;
  /** Of the user, inside the catalogues folder. */
  readonly overrideFile?: string;
  /** Without a listener no file is watched. */
  onChanged?(notice: ModelProductConfigurationNotice): void;
  /**
   * Used only when onChanged is given; it then takes the place of watchFolder as the source of
   * change events.
   */
  readonly watch?: WatchFolder;
}

export type ModelProductRegistryRepository = ReturnType<typeof createModelProductRegistryRepository>;

/** All texts of one read. A write starts from just these. */
interface RegistrySources {
  readonly shipped: ShippedRegistry;
  readonly found: FoundOverrides;
  /**
   * Digest over the raw texts of base, fragments, override file and shards. A write must quote it,
   * so an edit by hand that leaves the revision number alone is still noticed.
   */
  readonly sourceDigest: string;
}

/**
 * A good reading has no error. A failed one has its error, and has sources only if both the
 * shipped and the user's texts were found before the fault. Without a key it can't be reused, so
 * the next call reads again.
 */
interface Reading {
  readonly key?: string;
  readonly snapshot: ModelProductRegistrySnapshot;
  readonly sources?: RegistrySources;
  readonly error?: unknown;
}

/** A state to return to. */
interface Checkpoint {
  readonly revision: number;
  readonly overrides: unknown;
}

const LOCK = 'model-product-registry';
const HISTORY_FOLDER = 'model-products/history';
/**
 * Anchored at both ends and limited to 64 lowercase hex digits, so a reference can't name a file
 * outside the history folder.
 */
const HISTORY_PATH = /^model-products\/history\/[a-f0-9]{64}\.json$/;
const HISTORY_INVALID = 'MODEL_PRODUCT_CONFIG_HISTORY_INVALID';

/**
 * Reads are synchronous and go through examine, which keeps one cached reading; writes are queued
 * by the lock and use the same examine before and after. The variables declared below are shared
 * by all of these functions and live as long as the repository.
 */
export function createModelProductRegistryRepository(dataRoot: string, options: ModelProductRegistryOptions) {
  if (!options.bundledFile) throw new Error('MODEL_PRODUCT_BUNDLED_CONFIG_REQUIRED');
  const root = resolve(dataRoot);
  const catalogs = ensureContained(root, join(root, '.quillion', 'catalogs'));
  const overrideFile = ensureContained(
    catalogs,
    options.overrideFile ?? join(catalogs, 'model-products.json'),
  );
  const bundle = createModelProductBundleReader(options.bundledFile);
  const payloads = new PayloadFiles(catalogs, { namespaces: ['model-products'] });
  const lock = createProjectFileLock(catalogs);
  const runtimes = openOwnRuntimes(overrideFile, () => findOverrides(overrideFile, payloads).read());
  // announce is hoisted, so it can be passed here, but it must not be called before the variables
  // below are initialised.
  const watch = options.onChanged && createRegistryWatch(options.watch ?? watchFolder, announce);
  // The latest reading, good or bad. A failed one is reused too while its key still matches.
  let cached: Reading | undefined;
  // Outlives failed reads: it fills a stale snapshot, and gives a checkpoint its overrides when
  // the current file can't be used.
  let lastValid: ReadableRegistrySnapshot | undefined;
  // The shards named by the last read that got as far as finding them. The signature needs their
  // paths before the next read starts.
  let shardFiles: readonly string[] = [];
  let lastNotice: string | undefined;
  let isPending = false;
  let isDisposed = false;

  function keyOfFiles(): string {
    // Must have the same form as the key built in readFiles. If the two differed, no good reading
    // would be found in the cache again.
    return `${bundle.signature()}|${overrideSignature(overrideFile, shardFiles)}`;
  }

  /** Never throws: a fault becomes a snapshot that names it. */
  function examine(force: boolean): Reading {
    // Covered before the read, so that a change made while the files are being read can still be
    // announced.
    coverFiles();
    let key: string | undefined;
    try {
      // Repeated on each call, also when the cache could answer: if containment fails, the key
      // stays undefined and the read below runs and reports it.
      ensureContained(root, catalogs);
      ensureContained(catalogs, overrideFile);
      key = keyOfFiles();
    } catch {
      // The read below meets the same fault and tells it.
    }
    // With "a|b" cached, a second "a|b" gets the same snapshot object back, while "a|c" leads to a
    // new read.
    if (!force && cached && key !== undefined && cached.key === key) return cached;
    cached = readFiles(key);
    // The read may have found other shards than before, so the watched set is renewed.
    coverFiles();
    return cached;
  }

  function readFiles(key: string | undefined): Reading {
    let sources: RegistrySources | undefined;
    try {
      ensureContained(root, catalogs);
      ensureContained(catalogs, overrideFile);
      const shipped = bundle.read();
      const found = findOverrides(overrideFile, payloads);
      // Set before the content is checked, so a fault inside a shard still leaves that shard under
      // watch.
      shardFiles = found.shards.map(({ path }) => join(catalogs, path));
      // Set before parsing. A file that can't be parsed then still has a digest, which a repairing
      // write can quote.
      sources = { shipped, found, sourceDigest: digestOf(shipped, found) };
      const overrides = settledConfiguration(runtimes.ownIn(found.read()), { fragment: true });
      // The signature is taken again after the reading. If it moved, the texts may belong to two
      // different states, and the throw ends in the catch below like other faults.
      if (overrideSignature(overrideFile, shardFiles) !== found.signature) {
        throw new Error('MODEL_PRODUCT_OVERRIDE_CHANGED_DURING_READ');
      }
      const composed = composeReadableConfiguration(shipped.configuration, overrides);
      // The two digests answer different questions: new whitespace in the user's file changes
      // sourceDigest, but not configurationDigest, which is taken from the merged result. The
      // freeze is shallow.
      lastValid = Object.freeze({
        status: 'valid',
        configuration: composed.configuration,
        overrides: composed.overrides,
        bundledConfiguration: shipped.configuration,
        bundledRevision: shipped.configuration.revision,
        revision: composed.overrides.revision,
        sourceDigest: sources.sourceDigest,
        configurationDigest: hash('sha256', JSON.stringify(composed.configuration)),
        overrideFile,
        diagnostics: composed.diagnostics,
      });
      // Uses the signatures that belong to the texts just read, not the key passed in, which was
      // computed earlier and may describe older files.
      return { key: `${shipped.signature}|${found.signature}`, snapshot: lastValid, sources };
    } catch (error) {
      return {
        ...(key !== undefined && { key }),
        snapshot: failedSnapshot(error, sources),
        ...(sources && { sources }),
        error,
      };
    }
  }

  function failedSnapshot(
    error: unknown,
    sources: RegistrySources | undefined,
  ): ModelProductRegistrySnapshot {
    // Digest and revision describe the broken file, so a repair can name it. If the file yields no
    // revision and the last good one was 7, the result is 7; with no good one it is 0.
    const state = {
      overrideFile,
      diagnostics: [diagnosticOf(error)],
      ...(sources && {
        sourceDigest: sources.sourceDigest,
        revision: sources.found.revision ?? lastValid?.revision ?? 0,
      }),
    };
    // state is spread last: configuration and configurationDigest stay those of the last good
    // read, while diagnostics are replaced. With no good read there is no configuration at all.
    return Object.freeze(
      lastValid ? { ...lastValid, ...state, status: 'stale' } : { ...state, status: 'invalid' },
    );
  }

  function coverFiles(): void {
    if (!watch || isDisposed) return;
    let shipped = [resolve(options.bundledFile)];
    try {
      shipped = bundle.files();
    } catch {
      // A broken base names no fragments; its own watch tells when it is mended.
    }
    try {
      mkdirSync(catalogs, { recursive: true });
    } catch {
      // Nothing is covered this time; the next examine tries again.
      return;
    }
    watch.cover([...shipped, overrideFile, ...shardFiles]);
  }

  /** Many events of one change make one notice. */
  function announce(): void {
    if (isPending || isDisposed) return;
    isPending = true;
    setImmediate(() => {
      // Cleared before the read, so that a later change can schedule a round of its own.
      isPending = false;
      if (isDisposed) return;
      // Forced, so that an event leads to a real read even if the signatures look the same.
      const { status, sourceDigest, configurationDigest, revision, diagnostics } = examine(true).snapshot;
      const notice = { status, sourceDigest, configurationDigest, revision, diagnostics };
      const text = JSON.stringify(notice);
      // Events spread over several ticks, or a file saved unchanged, give the same text and are
      // told once.
      if (text === lastNotice) return;
      lastNotice = text;
      try {
        // Parsed anew, so the listener holds its own copy and can't alter the snapshot.
        options.onChanged?.(JSON.parse(text));
      } catch {
        // A listener's fault is its own.
      }
    });
  }

  // Puts configure and migrateLegacy in line, one after the other. Reads don't wait for it.
  async function underLock<Result>(work: () => Promise<Result>): Promise<Result> {
    mkdirSync(catalogs, { recursive: true });
    const release = await lock.acquire([LOCK]);
    try {
      return await work();
    } finally {
      release();
    }
  }

  function keepCheckpoint({ snapshot, sources }: Reading & { sources: RegistrySources }): string {
    const { text, shards, isIndex } = sources.found;
    // Falls back in three steps: the current overrides, those of the last good read, and finally
    // an unchanged registry. The raw text is stored beside them, even when it is broken.
    const usable = snapshot.status === 'valid' ? snapshot.overrides : lastValid?.overrides;
    const historyRef = payloads.put(
      {
        externalText: text,
        ...(isIndex && { externalFragments: shards }),
        restoreOverrides: usable ?? unchangedModelProducts(),
        sourceDigest: snapshot.sourceDigest,
        revision: snapshot.revision,
      },
      HISTORY_FOLDER,
    );
    payloads.flush();
    return historyRef;
  }

  // Must run under the lock, as the comparison and the later replacement of the file belong
  // together. Until keepCheckpoint is called nothing is stored, so a refusal before it changes
  // nothing.
  async function write(request: ModelProductConfigureRequest): Promise<ModelProductConfigureReceipt> {
    const reading = examine(true);
    const { snapshot, sources } = reading;
    if (snapshot.status !== 'valid' && !request.repairInvalid) {
      throw new Error('MODEL_PRODUCT_CONFIG_REPAIR_REQUIRED');
    }
    // Both must match. A conflict is returned, not thrown, with the current snapshot for the
    // caller to start over from.
    if (snapshot.revision !== request.expectedRevision || snapshot.sourceDigest !== request.expectedDigest) {
      return { ok: false, error: 'revision_conflict', current: snapshot };
    }
    // Without sources there is no text to keep a checkpoint of, so even a repair stops here with
    // the original error.
    if (!sources) throw reading.error;
    if (request.checkpointOnly) {
      return { ok: true, historyRef: keepCheckpoint({ ...reading, sources }), ...snapshot };
    }
    const restored = request.restoreHistoryRef && restoredCheckpoint(request.restoreHistoryRef, payloads);
    const { configuration: shipped } = sources.shipped;
    // Stays above both histories: current 4 and checkpoint 9 give 10, and without a restore 4
    // gives 5.
    const revision = Math.max(snapshot.revision, restored ? restored.revision : 0) + 1;
    const { next, configuration } = namingField(() => {
      // Patches come first, then a restored checkpoint, then the configuration sent. The last two
      // are checked as a fragment.
      const layer = request.recordPatches
        ? applyModelProductRecordPatches(snapshot.overrides, shipped, request.recordPatches)
        : validateModelProductConfiguration(restored ? restored.overrides : request.configuration, {
            fragment: true,
          });
      // Without mergeOverrides the layer replaces all of the user's overrides.
      const merged = request.mergeOverrides ? mergeModelProductOverrides(snapshot.overrides, layer) : layer;
      // The number is set last, so a revision inside the caller's data has no effect.
      const numbered = { ...merged, revision };
      return { next: numbered, configuration: mergeModelProductConfigurations(shipped, numbered) };
    });
    if (request.previewOnly) {
      // Nothing is restored on top of files that can't be used, unless they are repaired.
      return { ok: true, historyRef: '', ...(snapshot as ReadableRegistrySnapshot), configuration };
    }
    if (Buffer.byteLength(JSON.stringify(next, null, 2)) + 1 > MAX_CONFIGURATION_BYTES) {
      throw new Error(CONFIG_FILE_INVALID);
    }
    // Kept before the file is replaced, so the earlier state exists in history by the time it is
    // overwritten.
    const historyRef = keepCheckpoint({ ...reading, sources });
    runtimes.note(next);
    await atomicJson(overrideFile, next);
    const written = examine(true).snapshot;
    // Compared as JSON text, so key order counts: reading has to give back exactly what was
    // written. A throw here comes after the file was replaced, and doesn't put the old one back.
    if (written.status !== 'valid' || JSON.stringify(written.overrides) !== JSON.stringify(next)) {
      throw new Error('MODEL_PRODUCT_CONFIG_READBACK_FAILED');
    }
    return {
      ok: true,
      historyRef,
      ...(request.restoreHistoryRef && { restoredFrom: request.restoreHistoryRef }),
      ...written,
      configurationReadbackVerified: true,
    };
  }

  return Object.freeze({
    /** The same for a caller that can't wait. */
    current: (): ModelProductRegistrySnapshot => examine(false).snapshot,

    /** Closed to changes, and the same until a file changes. */
    read: async (force = false): Promise<ModelProductRegistrySnapshot> => examine(force).snapshot,

    async configure(value: unknown): Promise<ModelProductConfigureReceipt> {
      const request = requireConfigureRequest(value);
      return underLock(() => write(request));
    },

    /** Writes a file of the older form in the plain one. */
    async migrateLegacy(): Promise<void> {
      const before = findOverrides(overrideFile, payloads);
      if (!before.isIndex) {
        // The result is dropped; the call serves only to let a fault in the file surface.
        before.read();
        return;
      }
      await underLock(async () => {
        const found = findOverrides(overrideFile, payloads);
        // The file may have changed while this waited for the lock. Then the first look no longer
        // holds, and the file is left alone.
        if (isDisposed || found.text !== before.text) return;
        const overrides = found.read();
        // Composed only to see that the overrides fit the base; a throw keeps the indexed file as
        // it is.
        composeReadableConfiguration(bundle.read().configuration, overrides);
        const files = found.shards.map(({ path }) => join(catalogs, path));
        if (overrideSignature(overrideFile, files) !== found.signature) return;
        await atomicJson(overrideFile, overrides);
      });
    },

    close(): void {
      // Set first, so that a notice already scheduled finds it and stops.
      isDisposed = true;
      watch?.close();
      lock.dispose();
    },
  });
}

function digestOf({ baseText, fragmentTexts }: ShippedRegistry, { text, shards }: FoundOverrides): string {
  // The JSON array keeps the borders between texts: ["ab","c"] and ["a","bc"] give different
  // digests, where plain joining would not. Order counts too.
  return hash('sha256', JSON.stringify([baseText, text, ...fragmentTexts, ...shards]));
}

function diagnosticOf(error: unknown): RegistryDiagnostic {
  const { code, values } = failureOf(error);
  const field = textOf(values.field);
  return { code: textOf(values.text) || code, ...(field && { field }) };
}

/** Callers of a write get the field within the code's text. */
function namingField<Result>(work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    const { code, values } = failureOf(error);
    if (!values.field) throw error;
    // Code C and field products become the text "C:products". Errors without a field pass through
    // untouched above.
    throw failure(code, { ...values, text: `${code}:${values.field}` });
  }
}

function restoredCheckpoint(reference: string, payloads: PayloadFiles): Checkpoint {
  const checkpoint = payloads.read(historyReference(reference));
  if (!isObject(checkpoint)) throw new Error(HISTORY_INVALID);
  const { externalText, restoreOverrides, revision } = checkpoint;
  // Zero is allowed; a numeric string such as "3" is not.
  if (!Number.isSafeInteger(revision) || Number(revision) < 0 || typeof externalText !== 'string') {
    throw new Error(HISTORY_INVALID);
  }
  // Evaluated only if the checkpoint has no restoreOverrides, so broken external text doesn't
  // block a restore that doesn't need it.
  const external = () => (externalText === '' ? unchangedModelProducts() : parseCatalogJson(externalText));
  return { revision: Number(revision), overrides: restoreOverrides ?? external() };
}

function historyReference(reference: string): string {
  try {
    // The reference is JSON text. Bad JSON, a missing path and a path of the wrong form all end in
    // the same error.
    if (HISTORY_PATH.test(JSON.parse(reference).filePayload.path)) return reference;
  } catch {
    // Told below.
  }
  throw new Error(HISTORY_INVALID);
}
