// What the catalogue of 10,000 models takes: to look for them, and to answer what is known already.
import { lstatSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { createModelCatalogRepository } from '../local-backend/models/catalogue/model-catalog-repository.ts';

/**
 * Ten thousand tiny files are laid out in folders, and a catalogue is opened on them. Two floors
 * are measured: listing and examining the files with plain calls, and parsing the index from disk.
 * The first scan writes that index, so it has to come before the repeated scans, the parsing and
 * readIndex. Ratios are printed beside their aims and not enforced.
 */
const COUNT = 10_000;
const PER_FOLDER = 100;

const home = mkdtempSync(join(tmpdir(), 'fabrio-bench-models-'));
const root = join(home, 'models');
for (let index = 0; index < COUNT; index += 1) {
  const folder = join(root, `family-${Math.floor(index / PER_FOLDER)}`);
  // A folder is made when its first file is due: file 250 goes into family-2, which was made at
  // 200. That gives 100 folders.
  if (index % PER_FOLDER === 0) mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, `model-${index}-fp16.safetensors`), `${index}`);
}
const catalog = createModelCatalogRepository(join(home, 'projects'), {
  configRoot: resolve(import.meta.dirname, '../config'),
  // With no declarations, external roots or watching, the files made above are all there is to
  // find, and no watcher runs during the timing.
  declarations: () => [],
  discoverExternalRoots: false,
  watchChanges: false,
});

async function median(work: () => unknown): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < 5; round += 1) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  // Index 2 is the middle of the five rounds, so the two numbers have to change together.
  return times.sort((one, other) => one - other)[2]!;
}

const listed = await median(() => {
  for (const folder of readdirSync(root)) {
    for (const name of readdirSync(join(root, folder))) lstatSync(join(root, folder, name));
  }
});
/**
 * Timed by hand and once only, since a second scan would already find an index.
 */
const first = performance.now();
const models = await catalog.scan(true);
const full = performance.now() - first;
// A scan that missed files would be faster and make the ratios meaningless.
if (models.length !== COUNT) throw new Error(`${models.length} models found`);
const again = await median(() => catalog.scan(true));
const state = join(home, 'projects/.quillion/catalogs/models.json');
/**
 * Reading the file is part of this floor, not the parsing alone.
 */
const parsed = await median(() => JSON.parse(readFileSync(state, 'utf8')));
const read = await median(() => catalog.readIndex(catalog.config()));

const line = (what: string, ratio: number, aim: number) =>
  console.log(`${what}: ${ratio.toFixed(2)} (aim: at most ${aim})`);
console.log(
  `Listing and examining ${COUNT} files: ${listed.toFixed(0)} ms; parsing the index: ${parsed.toFixed(0)} ms`,
);
console.log(`The first scan, which writes the index: ${full.toFixed(0)} ms`);
line('A full scan against listing the files', again / listed, 5);
line('Reading the catalogue against parsing it', read / parsed, 2);
// The catalogue is closed before the folder with its index is removed.
await catalog.close();
rmSync(home, { recursive: true });
