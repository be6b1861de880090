// All checks: types, lint, tests beside their subjects, and journeys through the running application.
// With file names, only those tests.
import { type ChildProcess, spawn } from 'node:child_process';
import { globSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { buildApplication } from './build-application.ts';
import { openMemoryFolder } from './memory-folder.ts';
import { sharedTests } from './shared-tests.ts';
import { openVirtualDisplay } from './virtual-display.ts';

const started = Date.now();
/** Some hundred processes read the same sources: what the first of them compiles, the others take from here. */
process.env.NODE_COMPILE_CACHE ??= join(import.meta.dirname, '../node_modules/.cache/compiled');
// Tests look for words in the language that they set, not in that of whoever runs them.
for (const name of ['LC_ALL', 'LC_MESSAGES', 'LANGUAGE']) delete process.env[name];
process.env.LANG = 'C.UTF-8';

interface RunOptions {
  env?: Record<string, string>;
  input?: string;
  /** It names what it begins with, and ends when that takes longer than any test. */
  isTelling?: boolean;
}

const running = new Set<ChildProcess>();
let isEnding = false;
// Whoever ends this also ends what it has started, and the display and the files in memory go, too.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  process.on(signal, () => {
    isEnding = true;
    for (const child of running) child.kill(signal);
  });
}

function run(label: string, program: string, args: string[], options: RunOptions = {}): Promise<boolean> {
  const { env, input = '', isTelling = false } = options;
  if (isEnding) return Promise.resolve(false);
  return new Promise((resolve) => {
    const child = spawn(program, args, {
      env: { ...process.env, ...env },
      stdio: ['pipe', 'pipe', 'pipe', ...(isTelling ? ['ipc' as const] : [])],
    });
    running.add(child);
    const output: Buffer[] = [];
    child.stdin!.on('error', () => {}).end(input);
    child.stdout!.on('data', (data) => output.push(data));
    child.stderr!.on('data', (data) => output.push(data));
    child.once('error', (error) => output.push(Buffer.from(String(error))));
    let limit: NodeJS.Timeout | undefined;
    child.on('message', (begun) => {
      clearTimeout(limit);
      limit = setTimeout(() => {
        output.push(Buffer.from(`\nNever came to an end: ${begun}\n`));
        child.kill('SIGKILL');
      }, 2 * MAX_TEST_MS);
    });
    child.once('close', (code) => {
      clearTimeout(limit);
      running.delete(child);
      const seconds = ((Date.now() - started) / 1000).toFixed(0);
      process.stdout.write(`\n== ${label}: ${code === 0 ? 'ok' : 'FAILED'} (at ${seconds} s)\n`);
      process.stdout.write(Buffer.concat(output));
      resolve(code === 0);
    });
  });
}

/** Far more than any test takes on a busy machine: one that waits for ever is named, and ends. */
const MAX_TEST_MS = 900_000;

/** The other cores draw what the browsers of these show, and run the tests that share a process. */
const AT_ONCE = Math.max(2, Math.round(availableParallelism() * 0.75));

const SHARED_PROCESSES = 2;

/** Most tests take less time than the start of a process: as many as can share one. */
function runTests(files: string[], env: Record<string, string>): Promise<boolean>[] {
  const shared = files.length > 1 ? sharedTests(files) : [];
  const alone = files.filter((file) => !shared.includes(file)).join('\n');
  const script = (name: string) => join(import.meta.dirname, name);
  const single = [script('run-test-files.ts'), String(AT_ONCE), String(MAX_TEST_MS)];
  const runs = alone
    ? [run('tests with programs, and journeys', process.execPath, single, { env, input: alone })]
    : [];
  const together = [script('run-shared-tests.ts'), String(MAX_TEST_MS)];
  for (let part = 0; part < SHARED_PROCESSES; part += 1) {
    const input = shared.filter((_, index) => index % SHARED_PROCESSES === part).join('\n');
    if (input) runs.push(run('tests', process.execPath, together, { env, input, isTelling: true }));
  }
  return runs;
}

async function main(): Promise<boolean> {
  const chosen = process.argv.slice(2);
  const files = chosen.length ? chosen : globSync('**/*.test.ts', { exclude: ['node_modules', 'dist'] });
  const memory = await openMemoryFolder();
  const display = await openVirtualDisplay();
  const env = { ...display.env, ...memory.env };
  try {
    const checks = chosen.length ? [] : [run('types', 'tsc', []), run('lint', 'biome', ['check', '.'])];
    await buildApplication();
    return (await Promise.all([...checks, ...runTests(files, env)])).every(Boolean);
  } finally {
    display.close();
    await memory.close();
  }
}

const passed = await main();
console.log(
  `\n${passed ? 'All checks passed' : 'Some checks failed'} after ${((Date.now() - started) / 1000).toFixed(0)} s`,
);
process.exit(passed ? 0 : 1);
