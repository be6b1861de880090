// Starts the real server for tests, on an empty folder and a port of its own.
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { freePort } from '../local-backend/processes/free-port.ts';

export interface TestServer {
  readonly origin: string;
  readonly pid: number;
  readonly token: string;
  readonly credentialPath: string;
  /** In which it keeps what is its own. */
  readonly dataRoot: string;
  /** Starts it again on the same folder and port. */
  start(): Promise<void>;
  /** What it wrote to its error stream since it was started last. */
  log(): string;
  /** Answers the exit code. */
  stop(): Promise<number>;
  remove(): void;
  /** Sends JSON and answers what came back, whatever its status. */
  ask(path: string, body?: object, method?: string): Promise<Answer>;
}

// biome-ignore lint/suspicious/noExplicitAny: answers of every shape
export type Answer = any;

export async function startTestServer(env: NodeJS.ProcessEnv = {}): Promise<TestServer> {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-server-'));
  const dataRoot = join(root, 'data');
  mkdirSync(dataRoot);
  const port = await freePort();
  const state = join(root, '.local', 'state');
  const credentialPath = join(state, 'Fabrio', 'bridge-sessions', `${port}.json`);
  let child: ChildProcess;
  let token = '';
  let log = '';

  const start = async (): Promise<void> => {
    log = '';
    child = spawn(process.execPath, [join(import.meta.dirname, '..', 'dist/programs/agentBridge.js')], {
      cwd: dataRoot,
      env: { ...process.env, HOME: root, LOCALAPPDATA: state, QUILLION_AGENT_PORT: String(port), ...env },
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    child.stderr?.on('data', (text) => {
      log += text;
      process.stderr.write(text);
    });
    const isReady = once(child.stdout!, 'data').then(() => true);
    if (!(await Promise.race([isReady, once(child, 'exit').then(() => false)]))) {
      // The port of a server that has just ended may be taken for another moment.
      if (!log.includes('EADDRINUSE')) throw new Error(`The server ended at its start: ${log}`);
      await sleep(200);
      return start();
    }
    token = JSON.parse(readFileSync(credentialPath, 'utf8')).sessionToken;
  };
  await start();

  const origin = `http://127.0.0.1:${port}`;
  return {
    origin,
    async ask(path, body, method = body ? 'POST' : 'GET') {
      const headers = { 'X-Quillion-Token': token, 'Content-Type': 'application/json' };
      const answer = await fetch(origin + path, {
        method,
        headers,
        ...(body && { body: JSON.stringify(body) }),
      });
      return answer.json();
    },
    credentialPath,
    dataRoot,
    get pid() {
      return child.pid!;
    },
    get token() {
      return token;
    },
    start,
    log: () => log,
    async stop() {
      child.kill('SIGTERM');
      const [code] = await once(child, 'exit');
      return code;
    },
    remove() {
      child.kill('SIGKILL');
      rmSync(root, { recursive: true, force: true });
    },
  };
}
