// Builds the page of the canvas for production, serves it and drives it in the installed browser.
import { mkdtempSync, rmSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import { build } from 'vite';
import { installedBrowser } from '../../desktop/runtime/installed-browser.mjs';

export interface CanvasPages {
  browser: Browser;
  open(query: string, look?: Record<string, string>): Promise<Page>;
  close(): Promise<void>;
}

const TYPES: Readonly<Record<string, string>> = {
  '.css': 'text/css',
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.woff2': 'font/woff2',
};
export const WINDOW = { width: 1280, height: 720 };

/**
 * `root` is the folder of the page to build. Any `args` take the place of `--disable-gpu`, so a
 * caller that passes its own flags decides about the GPU too.
 */
export async function openCanvasPages(root = import.meta.dirname, args: string[] = []): Promise<CanvasPages> {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-canvas-'));
  await build({
    // Built as the workspace is, from another folder.
    configFile: join(import.meta.dirname, '../../vite.config.ts'),
    root,
    logLevel: 'error',
    build: { outDir: folder, emptyOutDir: true, reportCompressedSize: false },
  });
  // Port 0 lets the system pick a free port, which is read back below once the browser has
  // started.
  const server = createServer(async (request, response) => {
    // The host here only makes a relative address parse. Taking the path alone drops the query, so
    // `/?nodes=5` still finds `/index.html`.
    const { pathname } = new URL(request.url ?? '/', 'http://page');
    const name = pathname === '/' ? '/index.html' : pathname;
    try {
      const body = await readFile(join(folder, name));
      response.setHeader('content-type', TYPES[extname(name)] ?? 'application/octet-stream');
      response.end(body);
    } catch {
      // A file that cannot be read ends here as a 404 rather than as an unhandled rejection.
      response.writeHead(404).end();
    }
  }).listen(0, '127.0.0.1');
  const browser = await puppeteer.launch({
    executablePath: installedBrowser()!,
    args: ['--no-sandbox', '--accept-lang=zh-CN', ...(args.length ? args : ['--disable-gpu'])],
  });
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  return {
    browser,
    async open(query, look = {}) {
      const page = await browser.newPage();
      await page.setViewport(WINDOW);
      // This runs before the page's own scripts, so the look is already in storage when they first
      // read it. Without a look, an empty record `{}` is stored.
      await page.evaluateOnNewDocument((record) => {
        localStorage.setItem('fabrio:appearance:v1', record);
      }, JSON.stringify(look));
      await page.goto(`${address}?${query}`);
      return page;
    },
    async close() {
      // The browser goes first, which ends its connections to the server. The folder goes last
      // because the server reads from it on each request.
      await browser.close();
      server.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
