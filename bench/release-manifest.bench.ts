// How long it takes to read a whole runtime for its manifest, to what "sha256sum" needs for the same files.
import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { completeRuntimeManifest } from '../desktop/release/runtime-manifest.ts';

/**
 * Builds a throwaway folder of many small files and 20 large ones, then times
 * completeRuntimeManifest on it against a shell pipeline that hashes the same files. Every round
 * runs the pipeline first and the manifest second, and the medians of both give the printed ratio.
 * The folder is removed before the next size starts.
 */
const ROUNDS = 5;
const LARGE = 20;

const median = (values: number[]) => values.sort((one, other) => one - other)[values.length >> 1]!;

for (const files of [1000, 10_000]) {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-manifest-'));
  const small = Buffer.alloc(16 * 1024, 'x');
  for (let at = 0; at < files; at += 1) {
    // Shifting by 6 puts 64 files into a folder: file 130 lands in package-2.
    const inner = join(folder, `package-${at >> 6}`);
    mkdirSync(inner, { recursive: true });
    writeFileSync(join(inner, `${at}.js`), small);
  }
  // 1000 files go with large ones of 1 MiB and 7 bytes, 10,000 with 10 MiB and 7 bytes.
  const large = Buffer.alloc((files / 1000) * 2 ** 20 + 7, 'y');
  for (let at = 0; at < LARGE; at += 1) writeFileSync(join(folder, `${at}.dll`), large);
  const times: { own: number[]; floor: number[] } = { own: [], floor: [] };
  for (let round = 0; round < ROUNDS; round += 1) {
    let since = performance.now();
    spawnSync('sh', ['-c', 'find . -type f -print0 | xargs -0 sha256sum > /dev/null'], { cwd: folder });
    times.floor.push(performance.now() - since);
    since = performance.now();
    await completeRuntimeManifest(folder);
    times.own.push(performance.now() - since);
  }
  const [own, floor] = [median(times.own), median(times.floor)];
  console.log(
    `${files} files: ${own.toFixed(0)} ms, sha256sum ${floor.toFixed(0)} ms, ratio ${(own / floor).toFixed(2)} (aim 1.5)`,
  );
  rmSync(folder, { recursive: true });
}
