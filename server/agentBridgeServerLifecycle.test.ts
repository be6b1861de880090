/*
 * Checks how the server process ends, by running the lifecycle in a real child process whose
 * services are stubs that print their name and partly throw. The start helper gives each child a
 * home folder and a port of its own and returns once it is up. The tests then end it by a signal,
 * by a message or by killing its host, and compare exit code, printed order and leftover
 * credential files.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { freePort } from '../local-backend/processes/free-port.ts';
import { BRIDGE_STOP_MESSAGE, HOST_PID_VARIABLE } from '../local-backend/runtime/agent-bridge-process.ts';

/** A server whose services fail to close, and which says what it ends. */
const SERVER = `
  import { createServer } from 'node:http';
  import { startAgentBridgeServerLifecycle } from '${new URL('./agentBridgeServerLifecycle.ts', import.meta.url)}';
  const step = (name) => console.log('ends ' + name);
  startAgentBridgeServerLifecycle({
    server: createServer((req, res) => res.end()),
    host: '127.0.0.1',
    port: Number(process.env.PORT),
    localBackend: {
      prepareStartupRuntimes: async () => { throw new Error('none'); },
      close: async () => { step('projects'); throw new Error('disk full'); },
      runtimeService: { shutdown: async () => step('runtimes') },
    },
    eventSocket: { close: () => step('sockets') },
    remoteMobileLifecycle: { stop: async () => { step('gateway'); throw new Error('ignored'); } },
    bridgeToken: 'b'.repeat(43),
    workspaceGrantToken: 'w'.repeat(43),
    stopCliSessions: () => { step('sessions'); throw new Error('stuck'); },
  });`;

/**
 * The expected order of shutdown, in the form the stubs print it. Sessions and projects throw in
 * their stubs, so a complete list also proves that a failure does not skip the steps after it.
 */
const IN_ORDER = ['sockets', 'sessions', 'projects', 'gateway', 'runtimes'].map((name) => `ends ${name}`);

async function start(context: TestContext, env: Record<string, string> = {}) {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-lifecycle-'));
  const port = await freePort();
  // The fourth channel, ipc, is what makes child.send() work. Both home variables point to the
  // temporary folder so that the credential file lands there, and the caller's env comes last so
  // that it can override.
  const child = spawn(process.execPath, ['--input-type=module', '-e', SERVER], {
    env: { ...process.env, HOME: home, LOCALAPPDATA: home, PORT: String(port), ...env },
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
  });
  // Runs also after a failed assertion, so no child is left behind. Killing one that has already
  // ended does nothing.
  context.after(() => {
    child.kill('SIGKILL');
    rmSync(home, { recursive: true, force: true });
  });
  const output: string[] = [];
  const errors: string[] = [];
  child.stdout!.setEncoding('utf8').on('data', (text) => output.push(text));
  child.stderr!.setEncoding('utf8').on('data', (text) => errors.push(text));
  // The first output is taken as the sign that the server is up. The stubs print nothing until the
  // end, so this first line is not theirs, and the tests cut it off with slice(1).
  await once(child.stdout!, 'data');
  const credentials = () =>
    readdirSync(home, { recursive: true }).filter((name) => String(name).endsWith('.json'));
  assert.equal(credentials().length, 1);
  // A connection that only waits for another request must not hold up the end.
  await fetch(`http://127.0.0.1:${port}/`);
  return { child, credentials, output: () => output.join(''), errors: () => errors.join('') };
}

/**
 * Waits for 'close' and not 'exit', because 'close' comes after the output streams have ended and
 * the collected text is then complete.
 */
async function ends(child: ChildProcess): Promise<number> {
  const [code] = await once(child, 'close');
  return code;
}

test('a signal ends everything in order, also when services fail to close', async (context) => {
  // SIGTERM counts as an orderly end with 0, while SIGINT gives 130, the shell's convention of 128
  // plus signal number 2.
  for (const [signal, code] of [
    ['SIGTERM', 0],
    ['SIGINT', 130],
  ] as const) {
    const { child, credentials, output, errors } = await start(context);
    child.kill(signal);
    assert.equal(await ends(child), code);
    assert.deepEqual(output().trim().split('\n').slice(1), IN_ORDER);
    // The match ends with the project failure. The gateway stub throws after that, so the closing
    // $ also proves that its error is not reported.
    assert.match(
      errors(),
      /speech standby unavailable.*\n.*session shutdown failed: stuck\n.*project shutdown failed: disk full\n$/,
    );
    assert.deepEqual(credentials(), []);
  }
});

test('the server ends in the same order at its host’s word, and when the host is gone', async (context) => {
  const asked = await start(context);
  // The stop message travels over the ipc channel and leads to exit code 0, like SIGTERM.
  asked.child.send(BRIDGE_STOP_MESSAGE);
  assert.equal(await ends(asked.child), 0);
  assert.deepEqual(asked.credentials(), []);

  // A process that merely idles plays the host. It is killed after the server is up, which gets no
  // message or signal itself and has to notice by the host's process id that it is gone.
  const host = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { stdio: 'ignore' });
  const left = await start(context, { [HOST_PID_VARIABLE]: String(host.pid) });
  host.kill('SIGKILL');
  assert.equal(await ends(left.child), 0);
  assert.deepEqual(left.output().trim().split('\n').slice(1), IN_ORDER);
  assert.deepEqual(left.credentials(), []);
});
