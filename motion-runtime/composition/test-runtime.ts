// For tests: a page that holds the runtime of compositions, as the scripts of a project meet it.
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before } from 'node:test';
import type { Page } from 'puppeteer-core';
import { buildScript } from '../../scripts/build-bridge.ts';
import { openHiddenBrowser } from '../../scripts/hidden-browser.ts';
import type * as Runtime from './runtime.ts';

declare global {
  interface Window {
    runtime: typeof Runtime;
    /** Where the scene of a test is drawn. The one before it is gone then. */
    newStage(): HTMLElement;
  }
}

const STYLE = 'body { margin: 0 } #stage { position: relative; width: 200px; height: 100px }';

export interface RuntimePage {
  page: Page;
  close(): Promise<void>;
}

export async function launchRuntimePage(
  entry = 'motion-runtime/composition/runtime.ts',
): Promise<RuntimePage> {
  // Decoding animated pictures needs a secure page.
  const server = createServer((_request, answer) =>
    answer.setHeader('content-type', 'text/html').end(`<style>${STYLE}</style><body>`),
  );
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const browser = await openHiddenBrowser();
  const page = await browser.newPage();
  await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  const script = await buildScript(entry);
  await page.evaluate(`${script};window.runtime = script`);
  await page.evaluate(() => {
    window.newStage = () => {
      const stage = document.createElement('div');
      stage.id = 'stage';
      document.body.replaceChildren(stage);
      return stage;
    };
  });
  async function close(): Promise<void> {
    await browser.close();
    server.close();
  }
  return { page, close };
}

interface PageOptions {
  /** Runs in the page before the tests. */
  prepare?(): void;
  /** In place of the runtime alone. */
  entry?: string;
}

/** The page is there when the tests run. */
export function openRuntimePage({ prepare = () => {}, entry }: PageOptions = {}): { page: Page } {
  const held = {} as RuntimePage;
  before(async () => {
    Object.assign(held, await launchRuntimePage(entry));
    await held.page.evaluate(prepare);
  });
  after(() => held.close?.());
  return held;
}
