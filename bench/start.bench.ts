// How long the workspace takes from opening its address to "application-ready". The floor is an empty React page of
// the same build, from the same server.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'vite';
import { openBrowserSetup } from '../journeys/browser-setup.ts';
import { gridDocument } from './canvas-page/documents.ts';
import { slowedBy } from './slowed.ts';

const RUNS = 7;
const NOTES = 400;

/** The median of several first visits, each with nothing in the cache. */
async function measure(label: string, pageFolder?: string, notes = 0): Promise<number> {
  const setup = await openBrowserSetup({ pageFolder });
  try {
    if (notes > 0) {
      const initialDocument = { ...gridDocument(notes), canonicalCanvasId: undefined };
      await setup.request('/api/projects/bootstrap', { initialDocument });
    }
    const times: number[] = [];
    for (let run = 0; run <= RUNS; run += 1) {
      const page = await setup.open({ inPrivate: true, slowedBy });
      // The first visit also starts the server's store.
      if (run > 0) times.push(await page.evaluate(() => Number(document.documentElement.dataset.readyAt)));
      await page.browserContext().close();
    }
    const median = times.sort((one, other) => one - other)[RUNS >> 1]!;
    console.log(`${label.padEnd(28)} ${median.toFixed(0)} ms`);
    return median;
  } finally {
    await setup.close();
  }
}

const folder = mkdtempSync(join(tmpdir(), 'fabrio-empty-'));
await build({
  root: import.meta.dirname.concat('/empty-page'),
  configFile: join(import.meta.dirname, '../vite.config.ts'),
  logLevel: 'error',
  build: { outDir: folder, emptyOutDir: true, reportCompressedSize: false },
});
const floor = await measure('empty React page', folder);
const blank = await measure('workspace, blank canvas');
const full = await measure(`workspace, ${NOTES} notes`, undefined, NOTES);
console.log(`${(blank / floor).toFixed(1)} × and ${(full / floor).toFixed(1)} × the empty page`);
rmSync(folder, { recursive: true, force: true });
