/*
 * Takes a picture apart into the things that are in it: one model finds them by their names, two others cut each out. Their
 * program reads "element-layers-job.json" and leaves its record, what was found, and a picture for each layer.
 */
import { lstat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import {
  isNonBlank,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import { sha256 } from '../../../files/catalog-files.ts';
import { smallJsonOf } from '../../../files/path-facts.ts';
import { createPythonFinder } from '../find-python.ts';
import { findWorker } from '../worker-folders.ts';
import {
  describedBy,
  ELEMENT_LAYER_MODULES,
  executeObjectMatte,
  type ProductModelOptions,
  withModelPython,
} from './model-worker.ts';
import type {
  AdapterContext,
  ImageOperationAdapter,
  LayersReceipt,
  LayersRequest,
} from './operation-adapter.ts';
import { resolveGroundingProduct, resolveMaskProducts } from './product-files.ts';

const WORKER = 'image-processing/element_layers.py';
const RUNTIME_UNAVAILABLE = 'IMAGE_LAYER_RUNTIME_UNAVAILABLE';
const SCHEMA = 'fabrio.image-element-layers.v1';
const MAX_RECORD_BYTES = 512 * 1024;
const MOST_LAYERS = 64;

export function createImageElementLayersRuntime(options: ProductModelOptions): ImageOperationAdapter {
  const { run = executeObjectMatte, env = process.env, toolRoot } = options;
  const findPython = createPythonFinder(options);

  async function plan({ managedRoot, declaration }: AdapterContext) {
    const found = await options.getModelProductConfiguration?.();
    const configuration = found?.status === 'valid' ? found.configuration : undefined;
    const worker = findWorker(WORKER, options);
    if (!worker) throw new Error(RUNTIME_UNAVAILABLE);
    const places = { managedRoot, ...(toolRoot && { toolRoot }) };
    const wish = { modules: ELEMENT_LAYER_MODULES, code: RUNTIME_UNAVAILABLE };
    const planned = await withModelPython(findPython, wish, () => ({
      grounding: resolveGroundingProduct(configuration, declaration, places),
      ...resolveMaskProducts(configuration, declaration, places),
    }));
    return { worker, ...planned };
  }

  async function prepareLayers(request: LayersRequest): Promise<LayersReceipt> {
    const { source, sourceSha256, dimensions, workDir, settings, signal } = request;
    const { python, worker, products } = await plan(request);
    const { prompt = '', elementRegion, includeElementBackground } = settings;
    const job = JSON.stringify({
      source,
      sourceSha256,
      dimensions: [dimensions.width, dimensions.height],
      workDir,
      prompt,
      elementRegion,
      includeElementBackground,
      products,
    });
    const file = join(workDir, 'element-layers-job.json');
    await writeFile(file, job, { flag: 'wx' });
    const failed = await run(python, ['-s', '-B', '-X', 'utf8', worker, '--job', file], {
      env,
      ...(signal && { signal }),
    }).then(
      () => undefined,
      (error: Error) => error,
    );
    // Whatever else lies there belongs to another job.
    const record = objectOf(smallJsonOf(join(workDir, 'element-layers-execution.json'), MAX_RECORD_BYTES));
    const isOurs = record.schema === SCHEMA && record.jobFingerprint === sha256(job);
    if (isOurs && record.status === 'no-match') {
      throw Object.assign(new Error('IMAGE_LAYER_NO_MATCH'), { code: 'IMAGE_LAYER_NO_MATCH' });
    }
    if (failed) throw failed;
    const layers = listOf(record.layers).filter(isObject);
    const isSound = isOurs && record.device === 'cpu' && layers.length >= 1 && layers.length <= MOST_LAYERS;
    if (!isSound) throw new Error('IMAGE_LAYER_OUTPUT_INVALID');
    const checked = await Promise.all(layers.map((layer) => checkedLayer(layer, workDir)));
    return { layers: checked, reconstructed: false };
  }

  return Object.freeze({
    describe: describedBy(plan),
    prepareLayers,
  });
}

async function checkedLayer(layer: JsonObject, workDir: string): Promise<LayersReceipt['layers'][number]> {
  const { file, name } = layer;
  if (typeof file === 'string' && /^[\w-]+\.png$/.test(file) && isNonBlank(name)) {
    const found = await lstat(join(workDir, file)).catch(() => undefined);
    if (found?.isFile()) return { ...layer, file, name };
  }
  throw new Error('IMAGE_LAYER_OUTPUT_INVALID');
}
