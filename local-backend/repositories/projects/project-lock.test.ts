/*
 * Exercises the marker-file lock on real temporary folders, partly through other processes,
 * because what matters is what happens between processes that die, share ids or leave files
 * behind. Tests plant markers by hand under the name the lock derives from a key, then acquire
 * that key and look at what is left in ".locks". Planted records vary by process id, owner, nonce
 * and file time, the facts that decide whether a marker is respected or cleared. Short timeouts
 * stand for "still blocked", and an acquire with the default timeout stands for "goes on".
 */
import assert from 'node:assert/strict';
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { createHash, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import fs, {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { createProjectFileLock, releaseWorkerLocks } from './project-lock.ts';

/**
 * 4194305, one above the highest process id that 64-bit Linux gives out, so no running process
 * there can have it.
 */
const GONE = 2 ** 22 + 1;

function makeRoot(test: TestContext): string {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-lock-'));
  test.after(() => rmSync(root, { recursive: true, force: true }));
  return root;
}

/**
 * Must build the same path as acquireKey does: the SHA-256 of the key in hex plus ".lock". That
 * makes names of 64 + 5 = 69 characters, which is why tests cut a file name off a path with
 * slice(-69).
 */
function markerOf(root: string, key: string): string {
  return join(root, '.locks', `${createHash('sha256').update(key).digest('hex')}.lock`);
}

/**
 * A string is written as it is, so that a test can plant broken JSON. The folder is made here
 * because the lock itself makes it only on the first acquire.
 */
function writeMarker(file: string, record: object | string): void {
  mkdirSync(join(file, '..'), { recursive: true });
  writeFileSync(file, typeof record === 'string' ? record : JSON.stringify(record));
}

/** Another process that runs this script with a lock on the root. */
function inProcess(root: string, script: string): ChildProcess {
  // The script has no file of its own to resolve a relative import from, so the module goes in as
  // an absolute URL. JSON.stringify turns the root into a valid literal even when it has
  // backslashes.
  const preamble = `
    import { readFileSync, writeFileSync } from 'node:fs';
    import { createProjectFileLock } from '${import.meta.resolve('./project-lock.ts')}';
    const root = ${JSON.stringify(root)};
    const lock = createProjectFileLock(root);
  `;
  return spawn(process.execPath, ['--input-type=module', '-e', preamble + script], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
}

test('two processes that raise one number lose no step', async (test) => {
  const root = makeRoot(test);
  writeFileSync(join(root, 'number'), '0');
  // The setImmediate between reading and writing lets other callers run. Without the lock, several
  // would read the same number and write the same successor; with it, 2 processes of 60 steps end
  // at 120.
  const raise = `
    await Promise.all(Array.from({ length: 60 }, async () => {
      const release = await lock.acquire(['film']);
      const number = Number(readFileSync(root + '/number', 'utf8'));
      await new Promise(setImmediate);
      writeFileSync(root + '/number', String(number + 1));
      release();
    }));
  `;
  // Listening starts in the same tick as the spawning, so no exit can be missed.
  const exits = [inProcess(root, raise), inProcess(root, raise)].map((child) => once(child, 'exit'));
  assert.deepEqual(await Promise.all(exits), [
    [0, null],
    [0, null],
  ]);
  assert.equal(readFileSync(join(root, 'number'), 'utf8'), '120');
  assert.deepEqual(readdirSync(join(root, '.locks')), []);
});

test('when the holder is killed, the next process goes on', async (test) => {
  const root = makeRoot(test);
  // The interval keeps the process alive after it has the lock; otherwise it would end by itself
  // and the kill would prove nothing.
  const holder = inProcess(
    root,
    "await lock.acquire(['film']); console.log('held'); setInterval(() => {}, 1000);",
  );
  // The output comes after the acquire, so from here on the marker is surely there.
  await once(holder.stdout!, 'data');
  // For this one no time passes: it goes on because the holder is gone, not because it has waited for long.
  const now = Date.now();
  const waiting = createProjectFileLock(root, undefined, { now: () => now }).acquire(['film']);
  // Gives true if 50 ms pass before the lock is obtained, which shows that the living holder still
  // blocks.
  const blocked = await Promise.race([
    waiting.then(() => false),
    new Promise((resolve) => setTimeout(resolve, 50, true)),
  ]);
  assert.equal(blocked, true);
  holder.kill('SIGKILL');
  (await waiting)();
});

test('a process that got the id of the killed holder goes on', async (test) => {
  const root = makeRoot(test);
  // As in a container that starts anew: the numbering of its processes begins again each time.
  const inContainer = (script: string) => {
    const preamble = `
      import { createProjectFileLock } from '${import.meta.resolve('./project-lock.ts')}';
      const lock = createProjectFileLock(${JSON.stringify(root)}, undefined, { timeoutMs: 30_000 });
      await lock.acquire(['film']);
      console.log(process.pid);
    `;
    // The shell becomes process 1 of the namespace and node runs as its child. Node must not be
    // process 1 itself, since Linux ignores a SIGKILL that process 1 sends from inside its own
    // namespace.
    const shell = '"$0" --input-type=module -e "$1" & wait $!';
    const args = ['--pid', '--fork', '--mount-proc', 'sh', '-c', shell, process.execPath, preamble + script];
    return spawnSync('unshare', args, { encoding: 'utf8' });
  };
  const killed = inContainer("process.kill(process.pid, 'SIGKILL')");
  // Either the command doesn't exist or it may not create namespaces here; neither says anything
  // about the lock.
  if (killed.error || /^unshare: /.test(killed.stderr)) return test.skip('this machine makes no namespaces');
  const next = inContainer('process.exit()');
  // Each script prints its id only after acquiring. Equal output therefore shows that the second
  // process had the killed one's id and still got the lock.
  assert.equal(next.stdout, killed.stdout, next.stderr);
  // Two empty outputs would be equal as well, so a real id is demanded.
  assert.match(next.stdout, /^[0-9]+\n$/);
});

test('a marker that is older than the process with its id is stale', async (test) => {
  const root = makeRoot(test);
  const marker = markerOf(root, 'film');
  // Earlier versions left no more than this.
  writeMarker(marker, { pid: process.pid, owner: 'x', nonce: randomUUID(), createdAt: 1 });
  const lock = createProjectFileLock(root, undefined, { timeoutMs: 30 });
  // The marker was written just now and names this running process, so it counts as held, although
  // its createdAt is 1.
  await assert.rejects(lock.acquire(['film']), { message: 'project_write_lock_timeout' });
  // Ten seconds before this process started: at second 1000 with an uptime of 5 that is 985. Only
  // the file's time changes, not the record, and that alone makes the marker stale.
  const earlier = Date.now() / 1000 - process.uptime() - 10;
  utimesSync(marker, earlier, earlier);
  (await createProjectFileLock(root).acquire(['film']))();
});

test('callers of one lock are served in the order in which they came', async (test) => {
  const lock = createProjectFileLock(makeRoot(test));
  const served: number[] = [];
  await Promise.all(
    Array.from({ length: 40 }, async (_, index) => {
      // The repeated key is taken once. Taken twice, the caller would wait for itself, as the lock
      // is not re-entrant.
      const release = await lock.acquire(['b', 'a', 'b']);
      served.push(index);
      release();
      // A second release does nothing, because the first one emptied the list of holds.
      release();
    }),
  );
  assert.deepEqual(
    served,
    served.toSorted((a, b) => a - b),
  );
});

test('what a dead process left is cleared away, also when it died while clearing', async (test) => {
  const root = makeRoot(test);
  const marker = markerOf(root, 'film');
  writeMarker(marker, { pid: GONE, owner: 'x', nonce: randomUUID(), createdAt: 1 });
  // While a ".reap" marker exists nobody gets the key, so the one of the dead reaper has to be
  // recovered first.
  writeMarker(`${marker}.reap`, { pid: GONE, owner: 'x', nonce: randomUUID(), createdAt: 1 });
  const release = await createProjectFileLock(root).acquire(['film']);
  assert.equal(JSON.parse(readFileSync(marker, 'utf8')).pid, process.pid);
  release();
  assert.deepEqual(readdirSync(join(root, '.locks')), []);
});

test('a marker that says nothing is left alone for a second', async (test) => {
  const root = makeRoot(test);
  const marker = markerOf(root, 'film');
  writeMarker(marker, '{"pid":');
  // 30 ms is well within the grace period, so the unreadable marker is still respected when the
  // wait ends.
  const lock = createProjectFileLock(root, undefined, { timeoutMs: 30 });
  await assert.rejects(lock.acquire(['film']), { message: 'project_write_lock_timeout' });
  // The second time is one to come: the clock was set back since.
  for (const time of [-1, 3600].map((seconds) => Date.now() / 1000 + seconds)) {
    // Written anew for each time, since the acquire in the round before removed it.
    writeMarker(marker, '{"pid":');
    utimesSync(marker, time, time);
    (await createProjectFileLock(root).acquire(['film']))();
  }
});

test('a key that stays taken fails in time, and gives back the keys taken before it', async (test) => {
  const root = makeRoot(test);
  const marker = markerOf(root, 'b');
  // The parent process is alive and is not this one, so its marker never becomes stale during the
  // test.
  writeMarker(marker, { pid: process.ppid, owner: 'x', nonce: randomUUID(), createdAt: 1 });
  const lock = createProjectFileLock(root, undefined, { timeoutMs: 30 });
  // Keys are taken in sorted order, so the first caller holds "a" before it waits for "b". Both
  // compete for the turn on "b", and whichever stands behind must time out too.
  const waits = [lock.acquire(['b', 'a']), lock.acquire(['b'])];
  for (const { status, reason } of (await Promise.allSettled(waits)) as PromiseRejectedResult[]) {
    assert.deepEqual([status, reason.message], ['rejected', 'project_write_lock_timeout']);
  }
  // Only the planted marker of "b" is left, so the failed caller gave "a" back.
  assert.deepEqual(readdirSync(join(root, '.locks')), [marker.slice(-69)]);
});

test('a release removes no marker of another holder', async (test) => {
  const root = makeRoot(test);
  const release = await createProjectFileLock(root).acquire(['film']);
  // Overwrites the marker in place with another nonce, as if someone else had taken the key in the
  // meantime.
  writeMarker(markerOf(root, 'film'), { pid: process.ppid, owner: 'x', nonce: 'other', createdAt: 1 });
  release();
  assert.equal(readdirSync(join(root, '.locks')).length, 1);
});

test('the markers of an ended worker thread go, and nobody else’s', async (test) => {
  const root = makeRoot(test);
  const marker = markerOf(root, 'film');
  const guard = 'a'.repeat(64);
  const left = { pid: process.pid, owner: 'worker', nonce: 'n', createdAt: 1 };
  // One name for every kind of file the lock's name pattern accepts: the marker, its reaper, a
  // repair guard with 64 hex digits, and temporary files that end in a UUID.
  const gone = ['', '.reap', `.repair-${guard}`, `.tmp-${randomUUID()}`, `.reap.tmp-${randomUUID()}`];
  for (const suffix of gone) writeMarker(marker + suffix, left);
  // Process id and owner must both match; each of the next two records differs in one of them.
  writeMarker(markerOf(root, 'other owner'), { ...left, owner: 'y' });
  writeMarker(markerOf(root, 'other process'), { ...left, pid: process.ppid });
  writeMarker(markerOf(root, 'unreadable'), '');
  // The record matches but the name doesn't, so the file stays.
  writeMarker(join(root, '.locks', 'film.deleted'), left);
  releaseWorkerLocks(root, 'worker');
  assert.deepEqual(
    readdirSync(join(root, '.locks')).sort(),
    [
      ...['other owner', 'other process', 'unreadable'].map((key) => markerOf(root, key).slice(-69)),
      'film.deleted',
    ].sort(),
  );
  // A folder that doesn't exist counts as empty and raises no error.
  releaseWorkerLocks(join(root, 'missing'), 'worker');
});

test('a folder of locks without rights is reported at once', {
  skip: process.platform === 'win32',
}, (test) => {
  const root = makeRoot(test);
  // mkdtemp lets only its owner in, but the child may run as another user and must reach ".locks".
  chmodSync(root, 0o777);
  mkdirSync(join(root, '.locks'), { mode: 0o555 });
  // No right stops root; the modules are loaded by now, whoever may read them.
  const script = `
    import { createProjectFileLock } from '${import.meta.resolve('./project-lock.ts')}';
    if (process.getuid?.() === 0) process.setuid(65534);
    createProjectFileLock(${JSON.stringify(root)}).acquire(['film']).catch(({ code }) => console.log(code));`;
  // Shorter than the lock's default wait of 120 seconds. A lock that kept polling on the error
  // would be ended before it printed anything.
  const options = { encoding: 'utf8', timeout: 60_000 } as const;
  const { stdout } = spawnSync(process.execPath, ['--input-type=module', '-e', script], options);
  assert.equal(stdout, 'EACCES\n');
});

test('a folder of locks that is a link is refused', async (test) => {
  const root = makeRoot(test);
  symlinkSync(tmpdir(), join(root, '.locks'));
  await assert.rejects(createProjectFileLock(root).acquire(['film']), {
    message: 'project_lock_symlink_forbidden',
  });
});

test('a file system without hard links is reported at once', async (test) => {
  const root = makeRoot(test);
  test.mock.method(fs, 'linkSync', () => {
    throw Object.assign(new Error('not permitted'), { code: 'EPERM' });
  });
  // Named imports of a built-in module don't follow a change to its default export until they are
  // synchronised.
  syncBuiltinESMExports();
  try {
    await assert.rejects(createProjectFileLock(root).acquire(['film']), {
      message: 'project_lock_links_unsupported',
    });
  } finally {
    // Restore first and synchronise after, or the named import would keep the failing function for
    // later tests.
    test.mock.restoreAll();
    syncBuiltinESMExports();
  }
  assert.deepEqual(readdirSync(join(root, '.locks')), []);
});
