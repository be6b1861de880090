// Runs each test file that is named on its input in a process of its own, as many at once as the first argument says. The longest
// go first, since one that begins late keeps all others waiting: by what they took the last time, or else by their size.
import { globSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { finished } from 'node:stream/promises';
import { run } from 'node:test';
import { spec } from 'node:test/reporters';

const [concurrency, timeout] = process.argv.slice(2).map(Number);
const files = readFileSync(0, 'utf8').split('\n').filter(Boolean);
const root = join(import.meta.dirname, '..');
const memory = join(root, 'node_modules/.cache/test-times.json');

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

/** `what`, unless the process has ended by now. */
function unlessGone<Answer>(what: () => Answer): Answer | undefined {
  try {
    return what();
  } catch {
    return undefined;
  }
}

function startedBy(id: number): number[] {
  const lists = globSync(`/proc/${id}/task/*/children`).map((path) =>
    unlessGone(() => readFileSync(path, 'utf8')),
  );
  const children = lists.flatMap((list) => list?.match(/\d+/g) ?? []).map(Number);
  return children.flatMap((child) => [child, ...startedBy(child)]);
}

const ending = new AbortController();
/** Windows, servers and displays of tests that are ended here outlive them, and would keep this process waiting. */
const left: number[] = [];
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  process.on(signal, () => {
    left.push(...startedBy(process.pid));
    ending.abort();
  });
}

const tests = run({ files: inOrder, concurrency, timeout, cwd: root, signal: ending.signal });
tests.on('test:fail', ({ name, details }) => {
  process.exitCode = 1;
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
for (const id of left) unlessGone(() => process.kill(id, 'SIGKILL'));
mkdirSync(dirname(memory), { recursive: true });
writeFileSync(memory, JSON.stringify(times, null, 1));
