// For tests: a page that holds the runtime of compositions, as the scripts of a project meet it.
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before } from 'node:test';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import { installedBrowser } from '../../desktop/runtime/installed-browser.mjs';
import { buildScript } from '../../scripts/build-bridge.ts';
import type * as Runtime from './runtime.ts';

declare global {
  interface Window {
    runtime: typeof Runtime;
    /** Where the scene of a test is drawn. The one before it is gone then. */
    newStage(): HTMLElement;
  }
}

const STYLE = 'body { margin: 0 } #stage { position: relative; width: 200px; height: 100px }';

/** The page is there when the tests run, with what they prepared in it. */
export function openRuntimePage(prepare: () => void = () => {}): { page: Page } {
  const held = {} as { page: Page };
  let browser: Browser | undefined;
  // Decoding animated pictures needs a secure page.
  const server = createServer((_request, answer) =>
    answer.setHeader('content-type', 'text/html').end(`<style>${STYLE}</style><body>`),
  );
  before(async () => {
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    browser = await puppeteer.launch({
      executablePath: installedBrowser()!,
      args: ['--enable-unsafe-swiftshader', ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])],
    });
    held.page = await browser.newPage();
    await held.page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
    await held.page.evaluate(
      `${await buildScript('motion-runtime/composition/runtime.ts')};window.runtime = script`,
    );
    await held.page.evaluate(() => {
      window.newStage = () => {
        const stage = document.createElement('div');
        stage.id = 'stage';
        document.body.replaceChildren(stage);
        return stage;
      };
    });
    await held.page.evaluate(prepare);
  });
  after(async () => {
    await browser?.close();
    server.close();
  });
  return held;
}
