/*
 * Puts the claim to a folder of user data up against real rivals: first three processes that start
 * together, one of which is killed later, then a listener on a socket name that can be worked out
 * from outside. The processes report on standard output, which the first test gathers and counts.
 * Each test has a fresh folder, so they share neither lock nor key.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { hash } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { until } from '../../../journeys/until.ts';
import { createSingleInstance } from './single-instance.ts';

test('of several starts one runs and hears the others, and a killed one leaves the place free', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'instance-'));
  const module = JSON.stringify(new URL('./single-instance.ts', import.meta.url).href);
  const script = `import { createSingleInstance } from ${module};
    const instance = createSingleInstance(process.argv[1], (args) => {
      console.log('heard ' + args);
      return 'hello ' + args;
    });
    const { isFirst, answer } = await instance.claim([process.argv[2]]);
    console.log(isFirst ? 'first' : answer);
    if (process.argv[3]) setInterval(() => {}, 1000);`;
  const start = (name: string) => {
    // With -e no script path stands in process.argv, so the folder is at 1. The third argument
    // keeps the process alive, as the unreferenced server wouldn't.
    const child = spawn(process.execPath, ['--input-type=module', '-e', script, userData, name, 'stay']);
    let output = '';
    child.stdout.on('data', (data) => {
      output += data;
    });
    return { child, says: () => output.trim().split('\n') };
  };
  const starts = ['a', 'b', 'c'].map(start);
  try {
    const told = () => starts.flatMap((each) => each.says()).filter(Boolean);
    // Five lines are one "first", two "heard" from that same process, and a "hello" from each of
    // the other two.
    await until(() => told().length >= 5, 'a word of each');
    const first = starts.find((each) => each.says()[0] === 'first');
    assert.equal(told().filter((line) => /^hello [abc]$/.test(line)).length, 2);
    assert.equal(first?.says().length, 3);

    // SIGKILL leaves no time for release: the key file stays behind, while the lock goes with the
    // process.
    first?.child.kill('SIGKILL');
    await once(first!.child, 'exit');
    // One that is about to end has the next one wait for its place.
    const next = createSingleInstance(userData, () => null);
    assert.equal((await next.claim([])).isFirst, true);
    const last = createSingleInstance(userData, () => '');
    // Until then null is the answer to each handover, so the claim below tries again about every
    // 100 ms and gets the lock after some 300.
    setTimeout(next.release, 300);
    assert.equal((await last.claim([])).isFirst, true);
    last.release();
  } finally {
    for (const { child } of starts) child.kill('SIGKILL');
    rmSync(userData, { recursive: true });
  }
});

test('another user of the machine can’t take its place', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'instance-'));
  // All that can be told of it from outside.
  const id = hash('sha256', `${process.getuid?.()}\n${userData}`).slice(0, 32);
  const stranger = createServer().listen(`\0instance-${id}`);
  await once(stranger, 'listening');
  const instance = createSingleInstance(userData, () => '');
  try {
    // A claim that had to wait for the stranger would still succeed once it leaves, but then the
    // time measured below gives it away.
    const late = setTimeout(() => stranger.close(), 5000);
    const begun = performance.now();
    assert.equal((await instance.claim([])).isFirst, true);
    clearTimeout(late);
    assert.ok(performance.now() - begun < 5000);
    for (const name of readdirSync(userData)) {
      // No bit for group or others may be set: 0o600 leaves 0 here, 0o644 would leave 0o044.
      assert.equal(statSync(join(userData, name)).mode & 0o077, 0, name);
    }
  } finally {
    instance.release();
    stranger.close();
    rmSync(userData, { recursive: true });
  }
});
