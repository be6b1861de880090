// What it costs to check the registry of model products and to lay the user's changes over it, against parsing its text.
import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { mergeModelProductConfigurations } from '../config/contracts/models/product-merge.ts';
import { exampleRegistry } from '../config/contracts/models/registry/example-registry.ts';
import { settledConfiguration } from '../config/contracts/models/registry/registry-check.ts';
import { openBrowserSetup } from '../journeys/browser-setup.ts';
import { createModelProductRegistryRepository } from '../local-backend/models/products/registry-repository.ts';
import { copyShippedConfiguration } from '../stand-ins/shipped-configuration.ts';

/**
 * An odd number leaves one time in the middle: of 101 sorted times, the one at index 50.
 */
const ROUNDS = 101;
const MENU_ROUNDS = 31;
const APPLICATION = join(import.meta.dirname, '..');

/** Each product has its own profiles, as real ones do. */
function registryOf(count: number): ReturnType<typeof exampleRegistry> {
  const names = Array.from({ length: count }, (_, index) => `product-${index}`);
  const { artifacts, capabilityProfiles, executionProfiles, componentSets, products, ...rest } =
    exampleRegistry(names);
  // Each product asks for a weight of its own and for two encoders that all of them share, so 30
  // products name 32 different artifacts.
  const requirements = (name: string) =>
    [`${name}-weight`, 'encoder', 'encoder-small'].map((artifactId) => ({
      artifactId,
      format: 'fp8',
      operations: ['scaled_mm_fp8'],
      loaders: ['UNETLoader'],
    }));
  // The first profile of each kind is the pattern for all the copies below. Only the ids and the
  // required artifacts differ between them, and the products are then pointed at the ids made from
  // their own names.
  const [capability, execution] = [capabilityProfiles[0]!, executionProfiles[0]!];
  const policy = execution.runtimePolicy as object;
  return {
    ...rest,
    artifacts,
    componentSets,
    capabilityProfiles: names.map((name) => ({ ...capability, id: `${name}-pictures` })),
    executionProfiles: names.map((name) => ({
      ...execution,
      id: `${name}-graph`,
      runtimePolicy: { ...policy, requirements: requirements(name) },
    })),
    products: products.map((product) => ({
      ...product,
      capabilityProfileId: `${product.id}-pictures`,
      executionProfileId: `${product.id}-graph`,
    })),
  };
}

/**
 * The larger registry has ten times the products of the smaller. Work that grows in step with them
 * gives a ratio near 10, while work that compares each product with every other would come near
 * 100, far over the limit of 15.
 */
const [small, large] = [30, 300].map((count) => {
  const registry = registryOf(count);
  // The user's change gives one product a new label and leaves the others as they are, so nearly
  // all the time goes into the registry itself.
  const change = { schemaVersion: 2, revision: 1, products: [{ ...registry.products[0], label: 'Mine' }] };
  const text = JSON.stringify(registry);
  const parse = median(() => void JSON.parse(text));
  // A checked document is known again, so each round gets one of its own.
  const merge = median(
    (fresh) => void mergeModelProductConfigurations(settledConfiguration(fresh), change),
    () => JSON.parse(text),
  );
  const shipped = settledConfiguration(JSON.parse(text));
  // Here every round gets the same checked document, so only laying the change over it is timed.
  // The merge above gets a freshly parsed one each round and pays for the check as well.
  const later = median(() => void mergeModelProductConfigurations(shipped, change));
  return { text, parse, merge, later };
}) as [Measured, Measured];

const folder = mkdtempSync(join(tmpdir(), 'fabrio-products-bench-'));
const bundledFile = join(folder, 'model-products.json');
writeFileSync(bundledFile, large.text);
const repository = createModelProductRegistryRepository(folder, { bundledFile });
// The first call is left out of the timing, so the median below is that of asking again while the
// file stays unchanged.
repository.current();
const again = median(() => void repository.current());
repository.close();
rmSync(folder, { recursive: true });

console.log(
  `checking and merging 300 products takes ${(large.merge / large.parse).toFixed(2)} times as long as parsing their` +
    ` ${(large.text.length / 1024).toFixed(0)} KiB (${large.merge.toFixed(2)} ms to ${large.parse.toFixed(2)} ms; at most 5),` +
    ` after a later change ${(large.later / large.parse).toFixed(2)}, and ${(large.merge / small.merge).toFixed(1)} times as long as for 30 (at most 15); reading them again unchanged takes` +
    ` ${(again / large.parse).toFixed(3)} (at most 0.1)`,
);

/**
 * A second resource folder for comparison: the shipped configuration with its list of bundled
 * fragments emptied, and the same workflows beside it.
 */
const empty = mkdtempSync(join(tmpdir(), 'fabrio-no-products-'));
const bare = join(copyShippedConfiguration(empty), 'model-products.json');
writeFileSync(bare, JSON.stringify({ ...JSON.parse(readFileSync(bare, 'utf8')), bundledFragments: [] }));
cpSync(join(APPLICATION, 'workflows'), join(empty, 'workflows'), { recursive: true });
/**
 * The two are awaited one after the other. They set the same environment variable, so running them
 * together would let one change the folder under the other.
 */
const [withModels, without] = [await openedMenu(APPLICATION), await openedMenu(empty)];
rmSync(empty, { recursive: true });
console.log(
  `the menu of models opens in ${withModels.ms.toFixed(1)} ms with ${withModels.choices} choices, ` +
    `${(withModels.ms / without.ms).toFixed(2)} times as long as without the shipped products (${without.choices}; at most 1.5)`,
);

/** From the press to the picture, in the running workspace. */
async function openedMenu(resources: string): Promise<{ ms: number; choices: number }> {
  // This has to be set before the setup is opened, so that it is in place for whatever starts
  // there. It belongs to the whole process and stays set after the call.
  process.env.QUILLION_RESOURCE_ROOT = resources;
  const setup = await openBrowserSetup();
  try {
    const page = await setup.open();
    const data = { status: 'idle', slots: [], currentSlotIndex: 0 };
    const value = {
      id: 'image',
      type: 'image',
      position: { x: 0, y: 0 },
      size: { width: 350, height: 200 },
      data,
    };
    // In a JSON Patch, the path ending in a dash appends to the list, so the card needs no index.
    await setup.edit('/api/canvas/patch', { patch: [{ op: 'add', path: '/nodes/-', value }] });
    await page.locator('[data-node-id="image"] .node-card-header').click();
    const button = '[data-action-ui-id="canvas.image-node.model"]';
    // A click on a disabled button does nothing, and the loop that waits for the menu has no time
    // limit of its own.
    await page.waitForSelector(`${button}:enabled`);
    const times: number[] = [];
    let choices = 0;
    for (let round = 0; round < MENU_ROUNDS; round += 1) {
      // The clock runs inside the page, so the messages between this process and the browser are
      // not part of the time.
      times.push(
        await page.$eval(button, async (trigger) => {
          const start = performance.now();
          (trigger as HTMLElement).click();
          const nextFrame = () => new Promise(requestAnimationFrame);
          while (!document.querySelector('[role="menuitemradio"]')) await nextFrame();
          // Drawn once the frame after it begins.
          await nextFrame();
          return performance.now() - start;
        }),
      );
      choices = (await page.$$('[role="menuitemradio"]')).length;
      // The menu must be gone before the next round. Otherwise that round would find the old
      // entries at once and measure almost nothing.
      await page.keyboard.press('Escape');
      await page.waitForSelector('[role="menuitemradio"]', { hidden: true });
    }
    // The numeric comparison is needed, as a plain sort would order the times as text. With 31
    // rounds the middle one is at index 15.
    return { ms: times.sort((one, other) => one - other)[Math.floor(MENU_ROUNDS / 2)]!, choices };
  } finally {
    await setup.close();
  }
}

/**
 * The times are medians in milliseconds, and the text is the registry as JSON, whose length is
 * reported and which the larger registry's repository reads from disk.
 */
interface Measured {
  readonly text: string;
  readonly parse: number;
  readonly merge: number;
  readonly later: number;
}

/**
 * Runs the work once per round and returns the middle time in milliseconds. What a round needs is
 * prepared before its clock starts, so parsing a fresh document does not count towards the merge.
 */
function median(work: (given: unknown) => void, prepare: () => unknown = () => undefined): number {
  const times = Array.from({ length: ROUNDS }, () => {
    const given = prepare();
    const start = performance.now();
    work(given);
    return performance.now() - start;
  });
  return times.sort((one, other) => one - other)[Math.floor(ROUNDS / 2)]!;
}
