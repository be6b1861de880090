// What 3D models leave behind that were looked at and closed again.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { openBrowserSetup } from '../journeys/browser-setup.ts';
import { until } from '../journeys/until.ts';
import { testModel } from '../renderer/media/models/test-model.ts';

/**
 * These openings come before the first heap reading, so what is loaded only once is not counted as
 * left behind.
 */
const FIRST = 10;
const OPENED = 20;

const folder = mkdtempSync(join(tmpdir(), 'fabrio-model-bench-'));
const setup = await openBrowserSetup();
try {
  const page = await setup.open();
  const opened = async () => (await setup.request('/api/projects/default')) as ProjectSnapshot;
  const sourcePath = join(folder, 'cube.glb');
  writeFileSync(sourcePath, testModel());
  const item = { kind: 'file', nodeId: 'cube', sourcePath, label: 'cube.glb', position: { x: 0, y: 0 } };
  // The pass that sends the import returns undefined, so the id comes from a later pass that finds
  // the node in the document. Each pass reads the project afresh, because the import has to name
  // the current revision.
  const assetId = await until(async () => {
    const { revision: expectedRevision, document } = await opened();
    const cube = document.nodes.find(({ id }) => id === 'cube');
    if (cube) return String(cube.data.assetId);
    const request = { projectId: 'default', canvasId: 'default', expectedRevision, items: [item] };
    await setup.request('/api/assets/import-batch', request);
    return undefined;
  }, 'the model');
  // Opens the preview through a window event, waits until the model is ready, closes it and waits
  // until it is gone. Each call therefore starts without a viewer, and an old ready state cannot
  // pass for the new one.
  const look = async () => {
    await page.evaluate((id) => {
      const href = `/files/id/${encodeURIComponent(id)}?filename=cube.glb`;
      window.dispatchEvent(new CustomEvent('quillion:open-resource-preview', { detail: { href } }));
    }, assetId!);
    // A handle on an element would keep it.
    await page.waitForFunction(() => document.querySelector('[data-model-preview-state="ready"]') !== null);
    await page.click('.resource-preview-tab button + button');
    await page.waitForFunction(() => !document.querySelector('.model-viewport'));
  };
  const session = await page.createCDPSession();
  const heap = async () => {
    // Collecting twice lets the second pass free what became unreachable only through the first,
    // such as by finalizers.
    await session.send('HeapProfiler.collectGarbage');
    await session.send('HeapProfiler.collectGarbage');
    return (await page.metrics()).JSHeapUsedSize!;
  };
  // The first ones load the library and warm its caches.
  for (let count = 0; count < FIRST; count += 1) await look();
  // Both readings are taken with no preview open. A heap of 40 MiB here and 42 MiB afterwards
  // would give 1.05, just the limit.
  const before = await heap();
  for (let count = 0; count < OPENED; count += 1) await look();
  const after = await heap();
  const mebibytes = (bytes: number) => (bytes / 1024 ** 2).toFixed(1);
  console.log(
    `${OPENED} opened and closed models leave ${(after / before).toFixed(2)} times the memory of before` +
      ` (${mebibytes(after)} to ${mebibytes(before)} MiB; at most 1.05)`,
  );
} finally {
  // The setup closes first, so the source file is there for as long as anything in it may read it.
  await setup.close();
  rmSync(folder, { recursive: true, force: true });
}
