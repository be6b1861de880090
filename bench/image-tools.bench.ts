// Splitting a large picture into 100 cells against the same 100 crops by bare ffmpeg calls, and checking the marks of a brush
// against a JSON copy of them.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { performance } from 'node:perf_hooks';
import { imageGridSplitRegions } from '../config/contracts/media/image-grid-split.ts';
import { normalizeImageProcessingSettings } from '../config/contracts/media/image-processing/recipe.ts';
import { startTestServer } from '../server/test-server.ts';

/**
 * Two comparisons run one after the other. The first sends a grid split through a test server and
 * then cuts the same regions with one ffmpeg process each. The second times the check of brush
 * settings in this process against turning them into JSON and back. The split is awaited, so its
 * server is gone before the checks are timed.
 */
const POINTS = 4096;
const REPEATS = 200;
const GRID = { columns: 10, rows: 10 };

await compareSplits();
compareChecks();

async function compareSplits(): Promise<void> {
  const projectId = 'split';
  const root = mkdtempSync(join(tmpdir(), 'fabrio-split-bench-'));
  const server = await startTestServer();
  const ffmpeg = (...args: string[]) => execFileSync('ffmpeg', ['-v', 'error', '-y', ...args]);
  try {
    const sourcePath = join(root, 'photo.png');
    ffmpeg('-f', 'lavfi', '-i', 'testsrc2=s=4000x3000', '-frames:v', '1', sourcePath);
    await server.ask('/api/projects', { projectId, initialDocument: { nodes: [], edges: [] } });
    // The import needs the revision that the new project has now.
    const { revision } = await server.ask(`/api/projects/${projectId}`);
    const item = { projectId, expectedRevision: revision, kind: 'image', nodeId: 'photo', sourcePath };
    const { assetId } = await server.ask('/api/assets/import', item);

    const begun = performance.now();
    const request = {
      projectId,
      assetId,
      sourceNodeId: 'photo',
      actionId: 'image.grid-split',
      settings: GRID,
    };
    const answer = await server.ask('/api/media/transform', request);
    // 10 columns by 10 rows. A split that failed or came up short must not pass for a fast one.
    if (answer.outputs?.length !== 100) throw new Error(answer.error);
    const ours = performance.now() - begun;
    // The regions come from the shared contract for the same grid and size, and each call reads
    // and decodes the whole picture again.
    for (const { x, y, width, height, row, column } of imageGridSplitRegions(4000, 3000, GRID)) {
      const crop = `crop=w=${width}:h=${height}:x=${x}:y=${y}:exact=1`;
      ffmpeg('-i', sourcePath, '-vf', crop, '-frames:v', '1', join(root, `${row}-${column}.png`));
    }
    // Both spans share one start: if 5000 ms have passed and the split took 3000, the crops took
    // 2000.
    const floor = performance.now() - begun - ours;
    console.log(
      `100 cells of 12 megapixels: ffmpeg ${floor.toFixed(0)} ms, from request to nodes ${ours.toFixed(0)} ms; ` +
        `${(ours / floor).toFixed(2)} × (at most 1.3)`,
    );
  } finally {
    await server.stop();
    server.remove();
    rmSync(root, { recursive: true, force: true });
  }
}

function compareChecks(): void {
  // The remainder keeps both coordinates from 0 to below 100, and the points are the same in each
  // run: point 20 lies at about 42.6 and 74.
  const points = Array.from({ length: POINTS }, (_, index) => ({
    x: (index * 7.13) % 100,
    y: (index * 3.7) % 100,
  }));
  const settings = { maskStrokes: [{ mode: 'erase', size: 20, points }] };
  const timed = (work: () => unknown) => {
    // As many untimed calls as timed ones, so that the engine has compiled the code before the
    // clock starts.
    for (let warm = 0; warm < REPEATS; warm += 1) work();
    const begun = performance.now();
    for (let count = 0; count < REPEATS; count += 1) work();
    return (performance.now() - begun) / REPEATS;
  };
  // Visits each value once to write and once to read, which makes it a measure for a check that
  // has to look at them all.
  const floor = timed(() => JSON.parse(JSON.stringify(settings)));
  const ours = timed(() => normalizeImageProcessingSettings('image.erase', settings));
  console.log(
    `checking ${POINTS} points: ${ours.toFixed(2)} ms, a JSON copy ${floor.toFixed(2)} ms; ` +
      `${(ours / floor).toFixed(2)} × (at most 3)`,
  );
}
