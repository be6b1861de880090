// Runs each test file that is named on its input in a process of its own, as many at once as the first argument says. The longest
// go first, since one that begins late keeps all others waiting: by what they took the last time, or else by their size.
import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { finished } from 'node:stream/promises';
import { run } from 'node:test';
import { spec } from 'node:test/reporters';

const [concurrency, timeout] = process.argv.slice(2).map(Number);
const files = readFileSync(0, 'utf8').split('\n').filter(Boolean);
const root = join(import.meta.dirname, '..');
const memory = join(root, 'node_modules/.cache/test-times.json');

/** More than these, and something is broken. */
const MOST_ONCE_MORE = 12;

/** What a byte of a test takes on average. */
const MS_PER_BYTE = 2;

function lastTimes(): Record<string, number> {
  try {
    return JSON.parse(readFileSync(memory, 'utf8'));
  } catch {
    return {};
  }
}

const times = lastTimes();
const expected = new Map(files.map((file) => [file, times[file] ?? statSync(file).size * MS_PER_BYTE]));
const inOrder = files.toSorted((one, other) => expected.get(other)! - expected.get(one)!);

const ending = new AbortController();
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => ending.abort());

const failed = new Set<string>();

async function runAll(these: readonly string[], atOnce: number | undefined): Promise<void> {
  failed.clear();
  const tests = run({ files: [...these], concurrency: atOnce, timeout, cwd: root, signal: ending.signal });
  tests.on('test:fail', ({ file, name, details }) => {
    failed.add(file ? relative(root, file) : '');
    // A file that ends before its first test may say nothing else.
    const { exitCode, signal } = details.error as { exitCode?: number; signal?: string | null };
    if (exitCode !== undefined || signal) console.log(`${name} ended with ${signal ?? exitCode}`);
  });
  tests.on('test:complete', ({ name, nesting, details }) => {
    const file = relative(root, name);
    if (nesting === 0 && expected.has(file)) times[file] = Math.round(details.duration_ms);
  });
  const report = tests.compose(new spec());
  report.pipe(process.stdout, { end: false });
  await finished(report);
}

await runAll(inOrder, concurrency);
mkdirSync(dirname(memory), { recursive: true });
writeFileSync(memory, JSON.stringify(times, null, 1));

// Some still lose against a machine that is too busy with all the others: what is broken fails alone, too.
const again = inOrder.filter((file) => failed.has(file));
if (
  again.length > 0 &&
  again.length === failed.size &&
  again.length <= MOST_ONCE_MORE &&
  inOrder.length > 1
) {
  console.log(`\nOnce more, with less beside them: ${again.join(', ')}`);
  await runAll(again, 2);
}
if (failed.size > 0) process.exitCode = 1;
