/*
 * Takes the picture of a whole character apart into named layers, and paints what was hidden behind them. Its runtime is the
 * reviewed one that can be installed, in the managed ComfyUI; it reads "element-layers-job.json" and leaves its record.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { isDigest, isNonBlank, isObject, type JsonObject } from '../../../config/contracts/json-values.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { type LayerRecipe, readReviewedRecipes } from '../../inference/reviewed-recipes.ts';
import { type ExecuteObjectMatte, executeObjectMatte } from '../runtimes/images/model-worker.ts';
import type {
  ImageOperationAdapter,
  LayersReceipt,
  LayersRequest,
} from '../runtimes/images/operation-adapter.ts';
import type { WorkerFolders } from '../runtimes/worker-folders.ts';
import { resolveInstalled, type SeeThroughRuntime } from './see-through-installation.ts';

export interface SeeThroughOptions extends WorkerFolders {
  readonly configRoot: string;
  /** All folders that are known to hold a managed ComfyUI. */
  getManagedRootCandidates?(): readonly { readonly root: string }[];
  readonly run?: ExecuteObjectMatte;
}

type Layer = LayersReceipt['layers'][number];

const SCHEMA = 'fabrio.see-through.v1';
const JOB = 'element-layers-job.json';
const EXECUTION = 'element-layers-execution.json';
const MOST_LAYERS = 32;
const LONGEST_NAME = 160;
/** Leaves room for others. */
const RESTRAINED = { OPENBLAS_NUM_THREADS: '2', OMP_NUM_THREADS: '2' };

export function createSeeThroughLayerRuntime(options: SeeThroughOptions): ImageOperationAdapter {
  const { run = executeObjectMatte, env = process.env, configRoot } = options;

  // Tries the given root first, then the other known ones, and answers the first installation that
  // is whole. Nothing is cached, so files that changed between two calls are noticed.
  function installed(managedRoot: string): SeeThroughRuntime {
    const recipe = readReviewedRecipes(configRoot).find(({ id }) => id === 'see-through') as
      | LayerRecipe
      | undefined;
    const others = options.getManagedRootCandidates?.().map(({ root }) => root) ?? [];
    let failed: unknown;
    // The Set drops repeated roots but keeps their order. managedRoot stays in even when it is
    // empty, so the loop runs at least once and failed is set before it is thrown.
    for (const root of new Set([managedRoot, ...others.filter(Boolean)])) {
      try {
        return resolveInstalled(root, recipe, options);
      } catch (error) {
        // Keeps the first error, the one about the root that was asked for, not that of a
        // fallback.
        failed ??= error;
      }
    }
    throw failed;
  }

  async function prepareLayers(request: LayersRequest): Promise<LayersReceipt> {
    const { source, sourceSha256, dimensions, settings, workDir, signal, managedRoot } = request;
    if (settings.prompt || settings.elementRegion) {
      throw failure('SEE_THROUGH_WHOLE_IMAGE_REQUIRED');
    }
    const runtime = installed(managedRoot);
    const size = [dimensions.width, dimensions.height];
    // The same string is written and later hashed, so the record's jobFingerprint is compared with
    // exactly what the worker was given.
    const job = JSON.stringify({ source, sourceSha256, dimensions: size, workDir, runtime });
    const file = join(workDir, JOB);
    // The wx flag fails when the job file exists, so a working folder serves one run and an
    // earlier job is not overwritten.
    await writeFile(file, job, { flag: 'wx' });
    // Python skips the user's own site-packages with -s, writes no bytecode with -B and defaults
    // to UTF-8 with -X utf8. RESTRAINED is spread last and so wins over the same names in env.
    await run(runtime.python, ['-s', '-B', '-X', 'utf8', runtime.entry, '--job', file], {
      env: { ...env, ...RESTRAINED },
      ...(signal && { signal }),
    }).catch((cause: Error & { detail?: string }) => {
      // A cancelled run keeps its own error instead of being reported as a failed execution.
      if (signal?.aborted) throw cause;
      const isMissing = /generated head mask is empty/i.test(cause.detail ?? cause.message);
      throw isMissing
        ? failure('SEE_THROUGH_CHARACTER_NOT_FOUND', {}, { cause })
        : failure('SEE_THROUGH_EXECUTION_FAILED', {}, { cause });
    });
    const record: unknown = JSON.parse(await readFile(join(workDir, EXECUTION), 'utf8'));
    if (!isRecordOf(record, sha256(job), sourceSha256)) throw new Error('SEE_THROUGH_OUTPUT_INVALID');
    return {
      layers: record.layers,
      products: { reconstruction: 'see-through' },
      reconstructed: true,
      device: record.device,
      attachments: [
        { file: JOB, role: 'element-layer-job', mimeType: 'application/json' },
        { file: EXECUTION, role: 'element-layer-execution', mimeType: 'application/json' },
      ],
    };
  }

  return Object.freeze({
    async describe({ managedRoot }: { managedRoot: string }) {
      try {
        // Any failure counts as unavailable here, an unreadable receipt or an absent file
        // included; prepareLayers lets the same error through.
        installed(managedRoot);
        return { available: true, runtimeVerified: true };
      } catch {
        return { available: false, runtimeVerified: false };
      }
    },
    prepareLayers,
  });
}

/**
 * Accepts 1 to 32 layers, each with a file of its own. If two entries name the same file, the Set
 * is smaller than the list and the record is refused.
 */
function isRecordOf(
  record: unknown,
  jobFingerprint: string,
  sourceSha256: string,
): record is JsonObject & { layers: Layer[] } {
  if (!isObject(record) || !Array.isArray(record.layers)) return false;
  const { schema, layers } = record;
  return (
    schema === SCHEMA &&
    record.jobFingerprint === jobFingerprint &&
    record.sourceSha256 === sourceSha256 &&
    layers.length >= 1 &&
    layers.length <= MOST_LAYERS &&
    layers.every(isLayer) &&
    new Set(layers.map(({ file }) => file)).size === layers.length
  );
}

/**
 * The anchored pattern admits restored-0.png but not ../restored-0.png, so a layer can't name a
 * file in another folder. The digest is taken as stated; no file is hashed here.
 */
const isLayer = (layer: unknown): layer is Layer =>
  isObject(layer) &&
  /^restored-\d+\.png$/.test(String(layer.file)) &&
  isNonBlank(layer.name) &&
  layer.name.length <= LONGEST_NAME &&
  isDigest(layer.sha256);
