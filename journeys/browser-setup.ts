// The workspace in a plain browser: a local server on a folder of its own, and a page that is signed in to it.

import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser, Page, Viewport } from 'puppeteer-core';
import type { CanvasDocument } from '../config/contracts/canvas-document.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { freePort } from '../local-backend/processes/free-port.ts';
import { readAgentBridgeCredential } from '../local-backend/runtime/agent-bridge-credential.ts';
import { buildApplication } from '../scripts/build-application.ts';
import { openHiddenBrowser } from '../scripts/hidden-browser.ts';
import { removeFolder } from './remove-folder.ts';
import { type EditAnswer, storeEdit } from './stored-edit.ts';
import { PATIENCE_MS, until } from './until.ts';
import { watchPage } from './watched-page.ts';

export interface BrowserSetup {
  browser: Browser;
  origin: string;
  projectsRoot: string;
  /** Opens the workspace with its session address and waits until it is ready. */
  open(options?: {
    viewport?: Viewport;
    look?: object;
    search?: string;
    inPrivate?: boolean;
    /** How many times slower than this one the processor of its user is. */
    slowedBy?: number;
    /** Runs in the page before its own scripts. */
    watch?: () => void;
  }): Promise<Page>;
  /** Asks the server as another program would. */
  request(path: string, body?: object, method?: string): Promise<unknown>;
  /** Edits a project as another program would, or fails; a whole document or an edge may need to know what is there. */
  edit(
    path: string,
    change: object | ((document: CanvasDocument) => object),
    projectId?: string,
  ): Promise<EditAnswer>;
  /** What the start entry opens. */
  sessionAddress(): string;
  stopServer(signal?: NodeJS.Signals): Promise<void>;
  startServer(): Promise<void>;
  close(): Promise<void>;
}

const root = join(import.meta.dirname, '..');

export interface BrowserChoices {
  /** That of another build of the page. */
  pageFolder?: string;
  /** What the browser is started with besides. */
  browserArguments?: readonly string[];
  /** The test listens to requests, or changes them: each then costs the browser and the test as much as it costs the page. */
  hearsRequests?: boolean;
}

export async function openBrowserSetup({
  pageFolder,
  browserArguments = [],
  hearsRequests = false,
}: BrowserChoices = {}): Promise<BrowserSetup> {
  if (!pageFolder) await buildApplication();
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-browser-'));
  const port = await freePort();
  /** Two journeys must not speak through one program. */
  const speechPort = await freePort();
  const origin = `http://127.0.0.1:${port}`;
  // Without a graphics card, what moves keeps a processor busy; the windows of the desktop are seen with their motion.
  const browser = await openHiddenBrowser({
    args: ['--force-prefers-reduced-motion', ...browserArguments],
    networkEnabled: hearsRequests,
  });
  let server: ChildProcess | undefined;
  const token = () => readAgentBridgeCredential(port)?.sessionToken ?? '';

  const spawnServer = () =>
    spawn(process.execPath, [join(root, 'dist/programs/agentBridge.js')], {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: {
        ...process.env,
        QUILLION_AGENT_PORT: String(port),
        QUILLION_PROJECT_ROOT: folder,
        COSYVOICE_PORT: String(speechPort),
        ...(pageFolder && { QUILLION_RENDERER_DIST: pageFolder }),
      },
    });
  async function startServer(): Promise<void> {
    server = spawnServer();
    await until(async () => {
      // The port of the one before may be taken for another moment.
      if (server!.exitCode !== null) server = spawnServer();
      return (await fetch(`${origin}/agent/health`)).ok && token();
    }, 'the server');
  }
  async function stopServer(signal?: NodeJS.Signals): Promise<void> {
    if (!server || server.exitCode !== null) return;
    const gone = once(server, 'exit');
    server.kill(signal);
    await gone;
  }

  const request: BrowserSetup['request'] = async (path, body, method = body ? 'POST' : 'GET') => {
    const answer = await fetch(origin + path, {
      method,
      headers: { 'X-Quillion-Token': token(), 'Content-Type': 'application/json' },
      ...(body && { body: JSON.stringify(body) }),
    });
    return answer.json();
  };

  await startServer();
  return {
    browser,
    origin,
    projectsRoot: join(folder, '.quillion', 'projects'),
    startServer,
    stopServer,
    sessionAddress: () => `${origin}/#fabrio-session=${token()}`,
    async open({
      viewport = { width: 1280, height: 720 },
      look,
      search = '',
      inPrivate = false,
      slowedBy,
      watch,
    } = {}) {
      const page = await (inPrivate ? await browser.createBrowserContext() : browser).newPage();
      page.setDefaultTimeout(PATIENCE_MS);
      await page.setViewport(viewport);
      if (slowedBy) await page.emulateCPUThrottling(slowedBy);
      await watchPage(page);
      if (look) {
        await page.evaluateOnNewDocument(
          (record) => localStorage.setItem('fabrio:appearance:v1', record),
          JSON.stringify(look),
        );
      }
      await page.evaluateOnNewDocument(() => {
        addEventListener('quillion:application-ready', (event) => {
          document.documentElement.dataset.readyAt = (event as CustomEvent).detail.readyAt;
        });
      });
      if (watch) await page.evaluateOnNewDocument(watch);
      await page.goto(`${origin}/${search}#fabrio-session=${token()}`);
      await page.waitForSelector('#root[data-app-startup-ready="true"]');
      return page;
    },
    request,
    edit: (path, change, projectId = 'default') =>
      storeEdit(
        () => request(`/api/projects/${projectId}`) as Promise<ProjectSnapshot>,
        ({ revision: expectedRevision, document }) => {
          const asked = typeof change === 'function' ? change(document) : change;
          return request(path, { projectId, expectedRevision, ...asked }) as Promise<EditAnswer>;
        },
      ),
    async close() {
      await browser.close();
      await stopServer();
      removeFolder(folder);
    },
  };
}
