// All checks: types, lint, tests beside their subjects, and journeys through the running application.
// With file names, only those tests.
import { spawn } from 'node:child_process';
import { globSync } from 'node:fs';
import { join } from 'node:path';
import { buildApplication } from './build-application.ts';
import { openVirtualDisplay } from './virtual-display.ts';

const started = Date.now();
/** Some hundred processes read the same sources: what the first of them compiles, the others take from here. */
process.env.NODE_COMPILE_CACHE ??= join(import.meta.dirname, '../node_modules/.cache/compiled');

interface Outcome {
  readonly isOk: boolean;
  readonly text: string;
}

function run(
  label: string,
  program: string,
  args: string[],
  env: Record<string, string> = {},
): Promise<Outcome> {
  return new Promise((resolve) => {
    const child = spawn(program, args, {
      env: { ...process.env, ...env },
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    const output: Buffer[] = [];
    child.stdout.on('data', (data) => output.push(data));
    child.stderr.on('data', (data) => output.push(data));
    child.once('error', (error) => output.push(Buffer.from(String(error))));
    child.once('close', (code) => {
      const seconds = ((Date.now() - started) / 1000).toFixed(0);
      process.stdout.write(`\n== ${label}: ${code === 0 ? 'ok' : 'FAILED'} (at ${seconds} s)\n`);
      const text = Buffer.concat(output).toString();
      process.stdout.write(text);
      resolve({ isOk: code === 0, text });
    });
  });
}

/** Far more than any test takes on a busy machine: one that waits for ever is named, and ends. */
const MAX_TEST_MS = 300_000;

const runTests = (label: string, files: string[], env: Record<string, string>, concurrency: number) =>
  run(
    label,
    process.execPath,
    ['--test', `--test-concurrency=${concurrency}`, `--test-timeout=${MAX_TEST_MS}`, ...files],
    env,
  );

const MOST_ONCE_MORE = 6;

/**
 * Six applications at once want the same keyboard focus and the same processors, and now and then a press gets lost. The few
 * journeys that fail have a second try, each alone; what is broken fails again.
 */
async function runJourneys(files: string[], env: Record<string, string>): Promise<Outcome> {
  const first = await runTests('journeys', files, env, 6);
  const failed = files.filter((file) => first.text.includes(`test at ${file}:`));
  if (first.isOk || failed.length === 0 || failed.length > MOST_ONCE_MORE) return first;
  return runTests(`once more, alone: ${failed.join(', ')}`, failed, env, 1);
}

async function main(): Promise<boolean> {
  const chosen = process.argv.slice(2);
  const journeys = chosen.length
    ? chosen.filter((file) => file.includes('journeys/'))
    : globSync('journeys/**/*.test.ts');
  const units = chosen.length
    ? chosen.filter((file) => !file.includes('journeys/'))
    : globSync('**/*.test.ts', { exclude: ['node_modules', 'journeys', 'dist'] });
  const display = await openVirtualDisplay();
  try {
    const page = buildApplication();
    const checks = await Promise.all([
      ...(chosen.length ? [] : [run('types', 'tsc', []), run('lint', 'biome', ['check', '.'])]),
      ...(units.length ? [page.then(() => runTests('tests', units, display.env, 6))] : []),
    ]);
    await page;
    if (journeys.length) checks.push(await runJourneys(journeys, display.env));
    return checks.every(({ isOk }) => isOk);
  } finally {
    display.close();
  }
}

const passed = await main();
console.log(
  `\n${passed ? 'All checks passed' : 'Some checks failed'} after ${((Date.now() - started) / 1000).toFixed(0)} s`,
);
process.exit(passed ? 0 : 1);
