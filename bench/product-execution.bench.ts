// What it costs to compile the choice of a model product, against the bare reading of everything that it follows from; and
// to tell which products were used last when nothing has changed.
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { installProduct } from '../server/test-product-installation.ts';

const ROUNDS = 51;

const product = installProduct();
// The folder is set before the backend modules are loaded. Static imports would run ahead of this
// line, which is why those below are awaited here instead.
process.env.QUILLION_RESOURCE_ROOT = product.root;
const { createLocalBackendServices } = await import('../server/composition/local-backend-services.ts');
const { createWorkerProjectStoreManager } = await import(
  '../local-backend/repositories/manager/worker-manager.ts'
);
const { attachProjectCanvasStore } = await import(
  '../local-backend/repositories/canvases/canvas-collection.ts'
);

const home = mkdtempSync(join(tmpdir(), 'fabrio-bench-execution-'));
const [models, projectsRoot] = [join(home, 'models'), join(home, 'projects')];
for (const folder of [models, projectsRoot]) mkdirSync(folder);
product.placeWeights(models);
/**
 * The canvas store below is attached to this manager, which stays in our hands so that it can be
 * closed at the end.
 */
const manager = createWorkerProjectStoreManager(projectsRoot);
const services = createLocalBackendServices(home, {
  projectsRoot,
  resourceRoot: product.root,
  projectRepository: attachProjectCanvasStore(projectsRoot, manager),
});
// The catalogue must know the folder with the placed weights before a product can be compiled
// against it.
await services.modelCatalogService.configure({ roots: [models] });
const { modelCatalogRepository: catalog, productRegistryRepository: registry } = services;

const selection = { productId: 'painter', modeId: 'text-to-image', parameters: { prompt: 'a fox' } };
const compile = () => services.modelCatalogService.compileProduct(selection);
// One run before the timing keeps the work of the very first compilation out of the median.
await compile();

/**
 * The floor reads the template with its graph, the index of models and the registry one after
 * another, and does nothing with them.
 */
const reading = await median(async () => {
  await services.workflowCatalogService.detail({ id: 'bundled:painter.json', includeGraph: true });
  await catalog!.readIndex(catalog!.config());
  registry!.current();
});
const compiling = await median(compile);
const used = await median(() => services.modelCatalogService.getCatalog());
/**
 * The counter only grows, so the bytes of one catalogue call are the difference between a reading
 * before it and one after it. An increase of 20480 is printed as 20 KiB.
 */
const bytes = bytesRead();
await services.modelCatalogService.getCatalog();
console.log(
  `compiling a model product takes ${(compiling / reading).toFixed(2)} times as long as reading its template, the models and` +
    ` the configuration (${compiling.toFixed(2)} ms to ${reading.toFixed(2)} ms; at most 2); the catalogue with the products used last` +
    ` takes ${used.toFixed(2)} ms and reads ${((bytesRead() - bytes) / 1024).toFixed(0)} KiB`,
);
await manager.close?.();
rmSync(home, { recursive: true, force: true });
product.remove();
// Ends the process at once, even if a service still keeps it running. The folders have to be
// removed before this.
process.exit(0);

function bytesRead(): number {
  // This Linux counter covers everything the process has read through system calls, including what
  // came from the page cache, so it shows reads that never touched the disk.
  return Number(/rchar: (\d+)/.exec(readFileSync('/proc/self/io', 'utf8'))?.[1]);
}

/**
 * Each round is awaited before its clock stops, which also suits work that returns no promise.
 * With 51 rounds the middle time is at index 25.
 */
async function median(work: () => unknown): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  return times.sort((one, other) => one - other)[ROUNDS >> 1]!;
}
