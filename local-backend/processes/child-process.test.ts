/*
 * Runs real shells and Node processes and checks that ending a child, or the process that started
 * it, ends their descendants too. The scripts print process numbers, which the tests read from a
 * pipe and hand to `isProcessAlive`. A signal takes effect a moment after it is sent, so ends are
 * awaited with `until`. Cases that need a process to die, or a number to be given out twice, run
 * inside a separate Node program.
 */
import assert from 'node:assert/strict';
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { test } from 'node:test';
import { until } from '../../journeys/until.ts';
import { startChild } from './child-process.ts';
import { isProcessAlive } from './process-alive.ts';

test('stopping a shell ends what it started, and what ignores the request is forced', async () => {
  // Both descendants print their numbers, and the inner shell sets its trap before it prints, so
  // it already ignores SIGTERM when the test reads on. `wait` keeps the outer shell alive as the
  // leader.
  const script = 'sleep 600 & echo $!; sh -c \'trap "" TERM; echo $$; while :; do sleep 0.05; done\' & wait';
  const shell = startChild('sh', ['-c', script], { stdio: ['ignore', 'pipe', 'ignore'] });
  let output = '';
  // Two finished lines split into three parts, the last one empty: '12\n34\n' gives '12', '34' and
  // ''. The lines may come in one chunk or in several.
  while (output.split('\n').length < 3) output += String((await once(shell.process.stdout!, 'data'))[0]);
  const descendants = output.trim().split('\n').map(Number);
  assert.deepEqual(descendants.map(isProcessAlive), [true, true]);

  // The first call sets the grace of 100 ms; the second joins that ending, so its own default
  // never counts. The outer shell dies of SIGTERM, the trapping one only of the SIGKILL that
  // follows.
  const [first, second] = await Promise.all([shell.stop(100), shell.stop()]);

  assert.equal(first.signal, 'SIGTERM');
  assert.equal(second, first);
  await until(() => !descendants.some(isProcessAlive), 'the end of all');
});

test('whatever still runs ends with the process that has started it, however that ends, unless the next one takes it up', async (context) => {
  const module = JSON.stringify(new URL('./child-process.ts', import.meta.url).href);
  // One that doesn't listen, and one below it; the last of them has somebody who would start the next process.
  const program = (end: string) => `const { startChild } = await import(${module});
    const { once } = await import('node:events');
    const deaf = 'trap "" TERM; sleep 600 & echo $!; while :; do sleep 0.05; done';
    const start = (more) => startChild('sh', ['-c', deaf], { stdio: ['ignore', 'pipe', 'ignore'], ...more });
    const children = [start({}), start({}), start({ heir: ${heir.pid} })];
    const lines = await Promise.all(children.map(({ process: { stdout } }) => once(stdout, 'data')));
    const pids = [...children.map(({ process }) => process.pid), ...lines.map(Number)];
    void children[1].stop();
    process.stdout.write(JSON.stringify(pids), () => ${end});`;
  // `program` reads `heir.pid` only when it is called, so it may stand above this declaration.
  const heir = spawn('sleep', ['600']);
  context.after(() => heir.kill());
  const endOf = async (end: string) => {
    const args = ['--input-type=module', '-e', program(end)];
    const { process: starter, exited } = startChild(process.execPath, args, {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    // The starter ends itself in the callback of this write, so the numbers are out before it is
    // gone.
    const [pids] = await once(starter.stdout!, 'data');
    await exited;
    return JSON.parse(pids) as number[];
  };
  // `process.exit()` still runs exit handlers, while SIGKILL leaves the starter no chance to clean
  // up.
  const [exit, kill] = await Promise.all(
    ['process.exit()', `process.kill(process.pid, 'SIGKILL')`].map(endOf),
  );
  // The list holds three shells and then their three sleeps, so indexes 2 and 5 belong to the
  // child with an heir. A number from the `exit` run gives -1 % 3, which is -1: after an orderly
  // exit even the child with an heir must end.
  const hasHeir = (pid: number) => kill!.indexOf(pid) % 3 === 2;
  const kept = kill!.filter(hasHeir);
  const others = [...exit!, ...kill!].filter((pid) => !hasHeir(pid));
  await until(() => !others.some(isProcessAlive), 'the end of all others');
  assert.deepEqual(kept.map(isProcessAlive), [true, true]);
  heir.kill();
  await until(() => !kept.some(isProcessAlive), 'the end of the last');
});

test('a program that does not exist settles with its error and can be stopped', async () => {
  const child = startChild('no-such-program-here', []);
  assert.equal(((await child.exited).error as NodeJS.ErrnoException).code, 'ENOENT');
  // Without a process number there is nothing to signal, so `stop` just hands on the settled exit.
  assert.equal((await child.stop()).code, null);
});

test('stopping what has long ended leaves alone whoever has its number by now', (test) => {
  // Writing the first child's number less one makes the kernel try that number next; the loop
  // repeats if another process got it. A signal sent by the late `stop` would reach the stranger,
  // and the output would no longer be a lone 0.
  const module = JSON.stringify(new URL('./child-process.ts', import.meta.url).href);
  // Numbers come round after some thousands of processes: within minutes on a busy machine, at once in a room of their own.
  const program = `
    const { startChild } = await import(${module});
    const { writeFileSync } = await import('node:fs');
    const first = startChild('true', []);
    await first.exited;
    let stranger;
    do {
      stranger?.process.kill('SIGKILL');
      writeFileSync('/proc/sys/kernel/ns_last_pid', String(first.process.pid - 1));
      stranger = startChild('sh', ['-c', 'trap "echo asked to end" TERM; sleep 1'], { stdio: 'inherit' });
    } while (stranger.process.pid !== first.process.pid);
    await first.stop();
    const { code } = await stranger.exited;
    console.log(code);`;
  // A new process namespace holds only for children of `unshare`, hence the fork, and `/proc` must
  // be mounted anew to match it.
  const room = ['--pid', '--fork', '--mount-proc'];
  const node = [process.execPath, '--input-type=module', '-e', program];
  const { stdout, stderr, error } = spawnSync('unshare', [...room, ...node], { encoding: 'utf8' });
  if (error || /^unshare: |ns_last_pid/.test(stderr)) return test.skip('this machine makes no namespaces');
  assert.equal(stdout, '0\n', stderr);
});

test('a program for which no folder is named starts where nobody puts anything', async () => {
  const { process: child } = startChild('pwd', [], { stdio: ['ignore', 'pipe', 'ignore'] });
  // The default folder is that of `child-process.ts`, which this test shares.
  assert.equal(String((await once(child.stdout!, 'data'))[0]).trim(), import.meta.dirname);
});
