/*
 * Exercises the crash manager, the process handlers and the cleaning of details against real files
 * in a temporary folder. That folder is the shared state: the session marker and the incidents
 * written by one manager are read by later ones, even across processes. Time is injected where the
 * count of failures depends on it. Fatal errors are tried in a child process, because they end the
 * process they happen in.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'node:test';
import { createCrashRecoveryManager } from './crash-recovery.ts';
import { installMainProcessCrashHandlers } from './main-process-crash-handlers.ts';
import { sanitize } from './sanitize.ts';

let directory: string;
beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'fabrio-crash-'));
});
afterEach(() => rmSync(directory, { recursive: true, force: true }));

/**
 * Reads the marker from disk, so it shows what a next start would find.
 */
const marker = () => JSON.parse(readFileSync(join(directory, 'desktop-session.json'), 'utf8')).state;

test('the third failing page within a minute needs a restart, a later one does not', () => {
  let time = 0;
  const manager = createCrashRecoveryManager({ directory, now: () => time });
  const failAt = (seconds: number, reason = 'crashed') => {
    time = seconds * 1000;
    return manager.handleRendererGone({ reason, exitCode: 9 });
  };
  assert.equal(failAt(0).action, 'reload-renderer');
  assert.equal(failAt(30, 'oom').incident.code, 'E_DESKTOP_RENDERER_OOM');
  // The failures at 0, 30 and 60 seconds count together, so a distance of exactly one minute is
  // still within it.
  assert.equal(failAt(60).action, 'require-application-restart');
  // At 121 seconds the failure at 60 is 61 seconds old, and the count starts afresh.
  assert.equal(failAt(121).action, 'reload-renderer');
  // Four failures leave five incidents, one more than the calls made.
  assert.equal(manager.listIncidents(500).length, 5);
  // A limit of 0 still gives one incident.
  assert.equal(manager.listIncidents(0).length, 1);
});

test('a page comes back although its failure cannot be noted', (t) => {
  t.mock.method(console, 'error', () => {});
  const file = join(directory, 'file');
  writeFileSync(file, '');
  // A folder cannot be made below a plain file, so every attempt to write there fails.
  const manager = createCrashRecoveryManager({ directory: join(file, 'crashes') });
  assert.equal(manager.handleRendererGone({ reason: 'crashed', exitCode: 9 }).action, 'reload-renderer');
});

// The steps build on each other: each start judges the marker that the step before it left behind.
test('only a clean end leaves the next start without an incident', () => {
  const manager = createCrashRecoveryManager({ directory });
  assert.equal(manager.startSession({ pid: 1 }).incident, null);
  // The first session was never marked clean, so this start reports it.
  assert.equal(manager.startSession().incident?.code, 'E_DESKTOP_UNCLEAN_SHUTDOWN');
  assert.equal(manager.markClean(), true);
  assert.equal(manager.startSession().previousSessionUnclean, false);
  manager.markCrashed('E_DESKTOP_MAIN_UNCAUGHT');
  // A crash is not overwritten by a clean end that follows it.
  assert.equal(manager.markClean(), false);
  assert.equal(marker(), 'crashed');
  // A marker cut off in the middle of writing is unreadable, and counts as no unclean end.
  writeFileSync(join(directory, 'desktop-session.json'), '{"state":');
  assert.equal(manager.startSession().previousSessionUnclean, false);
  assert.throws(() => manager.record('E_RENDERER_STARTUP_TIMEOUT'), /CRASH_ERROR_CODE_UNKNOWN/);
});

test('details are stored short, shallow and without secrets', () => {
  // Six levels deep: the objects down to f are kept, and the value under f is replaced.
  const nested = { a: { b: { c: { d: { e: { f: 1 } } } } } };
  const cases: [unknown, unknown][] = [
    [
      { apiKey: 'x', Authorization: 'y', api_key: 'z', key: 'k' },
      { apiKey: '[redacted]', Authorization: '[redacted]', api_key: '[redacted]', key: 'k' },
    ],
    ['a\r\n\tb', 'a b'],
    ['x'.repeat(900), 'x'.repeat(800)],
    [Array(60).fill(1), Array(50).fill(1)],
    [nested, { a: { b: { c: { d: { e: { f: '[depth-limited]' } } } } } }],
  ];
  for (const [given, stored] of cases) assert.deepEqual(sanitize(given), stored);
});

test('a fatal error of the host ends in one relaunch, a closed terminal in none', async () => {
  const script = join(directory, 'host.mjs');
  // The script lies in the temporary folder, where relative imports would not find these modules,
  // so it gets quoted absolute addresses.
  const module = (name: string) => JSON.stringify(new URL(name, import.meta.url).href);
  // The script prints every 10 ms into a closed pipe, then fails twice at once after 150 ms, by a
  // throw and by a rejection. Its beforeExit rejects as well, which must not keep the process from
  // exiting.
  writeFileSync(
    script,
    `import { appendFileSync } from 'node:fs';
    import { createCrashRecoveryManager } from ${module('./crash-recovery.ts')};
    import { installMainProcessCrashHandlers } from ${module('./main-process-crash-handlers.ts')};
    const manager = createCrashRecoveryManager({ directory: process.argv[2] });
    installMainProcessCrashHandlers({
      manager,
      relaunch: (extra) => appendFileSync(process.argv[2] + '/relaunched', extra + ';'),
      exit: (code) => process.exit(code),
      beforeExit: () => Promise.reject(new Error('no')),
      recoveredFromCrash: process.argv[3] === 'recovered',
    });
    setInterval(() => console.log('alive'), 10);
    setTimeout(() => { Promise.reject(new Error('late')); throw new Error('fatal'); }, 150);`,
  );
  const run = async (...args: string[]) => {
    const host = spawn(process.execPath, [script, directory, ...args], {
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    // Closing the reading end stands for the closed terminal: the child's next output fails.
    host.stdout.destroy();
    return new Promise((resolve) => host.once('exit', resolve));
  };
  assert.equal(await run('recovered'), 1);
  // A host that already comes from a crash exits without another relaunch, so a lasting fault
  // cannot restart it forever.
  assert.equal(existsSync(join(directory, 'relaunched')), false);
  assert.equal(await run(), 1);
  // Each relaunch appends its argument, so a second one would show up here.
  assert.equal(readFileSync(join(directory, 'relaunched'), 'utf8'), '--recovered-from-crash;');
  const codes = createCrashRecoveryManager({ directory })
    .listIncidents()
    .map(({ code }) => code);
  // Each run notes the closed pipe once despite many failed prints, and one fatal error despite
  // two. The pipe comes first because it fails long before the 150 ms are over.
  const each = ['E_DESKTOP_DIAGNOSTIC_PIPE_CLOSED', 'E_DESKTOP_MAIN_UNCAUGHT'];
  assert.deepEqual(codes, [...each, ...each]);
});

test('the application outlives the terminal that it was started in', () => {
  const stdout = new EventEmitter();
  const manager = createCrashRecoveryManager({ directory });
  const remove = installMainProcessCrashHandlers({
    manager,
    processEmitter: Object.assign(new EventEmitter(), { stdout }),
    relaunch() {},
    exit() {},
  });
  for (let time = 0; time < 2; time += 1) {
    // An emitter throws an error event that nobody listens to, so the handlers must be attached to
    // stdout for this to pass.
    stdout.emit('error', Object.assign(new Error('write EIO'), { code: 'EIO', syscall: 'write' }));
  }
  remove();
  const codes = manager.listIncidents().map(({ code }) => code);
  // Two failed writes leave one incident, and none for a crash.
  assert.deepEqual(codes, ['E_DESKTOP_DIAGNOSTIC_PIPE_CLOSED']);
});
