// A page that nobody sees, in a browser of its own: for documents of strangers that are to be drawn. It reaches no network, no files
// but those that it is lent, and no other page. Ending it ends all of it.
import { type ChildProcess, spawn } from 'node:child_process';
import { join } from 'node:path';
import { type BrowserSession, createBrowserPipe } from './browser-pipe.ts';
import { installedBrowser, installedEngine } from './installed-browser.mjs';

export interface HiddenPageOptions {
  width: number;
  height: number;
  /** Holds the profile of its browser. Whoever made the folder removes it. */
  folder: string;
  signal: AbortSignal;
}

export interface HiddenPage {
  /**
   * Shows the text of a page, once. With an https address it takes itself to be there: only then may it decode pictures and
   * films by itself.
   */
  load(document: string, address?: string): Promise<void>;
  /** Answers the value of an expression, once it is there. */
  call(expression: string): Promise<unknown>;
  /** The page finds them in `lentFiles`, in this order. */
  lendFiles(paths: readonly string[]): Promise<void>;
  resize(width: number, height: number): Promise<void>;
  /** What is seen, as PNG. */
  capture(): Promise<Uint8Array>;
  /** Rejects when the page has opened a window, gone elsewhere or ended. */
  readonly lost: Promise<never>;
  close(): Promise<void>;
}

export class HiddenPageLeft extends Error {}

/** Through these a page could reach others past every policy. Nor does it open windows: the engine alone would let it. */
const WITHOUT_PEERS = `for (const name of ['RTCPeerConnection', 'webkitRTCPeerConnection', 'WebTransport']) delete globalThis[name];
globalThis.open = () => null;`;
const ABOUT_BLANK = 'about:blank';

export async function openHiddenPage(options: HiddenPageOptions): Promise<HiddenPage> {
  const { folder, signal, width, height } = options;
  signal.throwIfAborted();
  const child = spawn(installedEngine() ?? installedBrowser()!, browserArguments(folder), {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    windowsHide: true,
    detached: process.platform !== 'win32',
  });
  const pipe = createBrowserPipe(child.stdio[3] as never, child.stdio[4] as never);
  const exited = new Promise<void>((resolve) => {
    child.once('exit', () => {
      killWhole(child);
      resolve();
    });
    child.once('error', () => resolve());
  });
  exited.then(() => pipe.close());
  const end = () => {
    if (child.exitCode === null && child.signalCode === null) killWhole(child);
  };
  signal.addEventListener('abort', end);

  let lose: (reason: Error) => void = () => {};
  const lost = new Promise<never>((_resolve, reject) => {
    lose = reject;
  });
  lost.catch(() => {});
  exited.then(() => lose(new Error('The hidden page has ended')));

  async function close(): Promise<void> {
    signal.removeEventListener('abort', end);
    end();
    await exited;
  }

  try {
    const page = await Promise.race([attached(pipe, (reason) => lose(reason)), lost]);
    await page.send('Page.enable');
    await page.send('Page.addScriptToEvaluateOnNewDocument', { source: WITHOUT_PEERS });
    const resize = async (nextWidth: number, nextHeight: number) => {
      const size = { width: nextWidth, height: nextHeight, deviceScaleFactor: 1, mobile: false };
      await page.send('Emulation.setDeviceMetricsOverride', size);
    };
    await resize(width, height);

    return Object.freeze({
      lost,
      close,
      resize,
      async load(document: string, given?: string) {
        const address = given ?? `data:text/html;charset=utf-8,${encodeURIComponent(document)}`;
        await locked(page, address, document);
        const loaded = loadedElsewhere(page);
        await page.send('Page.navigate', { url: address });
        await Promise.race([loaded, lost]);
        page.on('Page.frameNavigated', ({ frame }) => {
          if (!frame.parentId) lose(new HiddenPageLeft('The hidden page has gone elsewhere'));
        });
      },
      async call(expression: string) {
        const request = { expression, awaitPromise: true, returnByValue: true };
        const { result, exceptionDetails } = await page.send('Runtime.evaluate', request).catch((error) => {
          throw /navigated/.test(error.message) ? new HiddenPageLeft(error.message) : error;
        });
        if (!exceptionDetails) return result.value;
        const { text, exception } = exceptionDetails;
        throw new Error(exception?.description?.split('\n', 1)[0] ?? text);
      },
      async lendFiles(paths: readonly string[]) {
        const expression = "Object.assign(document.createElement('input'), { type: 'file', multiple: true })";
        const { result } = await page.send('Runtime.evaluate', { expression });
        const { objectId } = result;
        await page.send('DOM.setFileInputFiles', { files: [...paths], objectId });
        const functionDeclaration = 'function () { globalThis.lentFiles = [...this.files]; }';
        await page.send('Runtime.callFunctionOn', { functionDeclaration, objectId });
      },
      async capture() {
        const { data } = await page.send('Page.captureScreenshot', { format: 'png', optimizeForSpeed: true });
        return Buffer.from(data, 'base64');
      },
    } satisfies HiddenPage);
  } catch (error) {
    await close();
    throw error;
  }
}

function browserArguments(folder: string): string[] {
  return [
    '--headless',
    '--remote-debugging-pipe',
    `--user-data-dir=${join(folder, 'browser')}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--disable-quic',
    '--disable-breakpad',
    '--disable-extensions',
    // It would draw the lists under an address bar that nobody sees, which takes longer than the page itself.
    '--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup',
    '--mute-audio',
    '--hide-scrollbars',
    '--force-color-profile=srgb',
    '--disable-background-timer-throttling',
    // Frames come when they are asked for, not sixty times a second.
    '--disable-gpu-vsync',
    '--disable-frame-rate-limit',
    '--enable-unsafe-swiftshader',
    // Whatever tries to leave this machine, or to reach another program of it, ends at a door that nobody opens.
    '--proxy-server=http://127.0.0.1:9',
    '--proxy-bypass-list=<-loopback>',
    '--webrtc-ip-handling-policy=disable_non_proxied_udp',
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ABOUT_BLANK,
  ];
}

/** Its helpers write into its profile, and may outlive it: they end together. */
function killWhole({ pid }: ChildProcess): void {
  try {
    if (pid !== undefined) process.kill(process.platform === 'win32' ? pid : -pid, 'SIGKILL');
  } catch {
    // Nobody is left.
  }
}

/** The first page of the browser. Others that it opens are closed, and end it. */
async function attached(
  pipe: ReturnType<typeof createBrowserPipe>,
  lose: (reason: Error) => void,
): Promise<BrowserSession> {
  const first = new Promise<string>((resolve) => {
    let own = '';
    pipe.on('Target.targetCreated', ({ targetInfo: { targetId, type } }) => {
      if (type !== 'page') return;
      if (own) {
        pipe.send('Target.closeTarget', { targetId });
        lose(new HiddenPageLeft('The hidden page has opened a window'));
        return;
      }
      own = targetId;
      resolve(own);
    });
  });
  await pipe.send('Target.setDiscoverTargets', { discover: true });
  await pipe.send('Browser.setDownloadBehavior', { behavior: 'deny' });
  const { sessionId } = await pipe.send('Target.attachToTarget', { targetId: await first, flatten: true });
  return pipe.session(sessionId);
}

/** On a busy machine the empty page with which the browser begins may tell only now that it is loaded. */
const loadedElsewhere = (page: BrowserSession): Promise<void> =>
  new Promise((resolve) => {
    page.on('Page.frameNavigated', ({ frame }) => {
      if (!frame.parentId && frame.url !== ABOUT_BLANK) page.on('Page.loadEventFired', () => resolve());
    });
  });

/** Only what the page holds itself is loaded, and nothing waits for an answer of a person. */
async function locked(page: BrowserSession, address: string, document: string): Promise<void> {
  page.on('Fetch.requestPaused', ({ requestId, request: { url } }) => {
    if (/^(?:data:|blob:|about:blank$)/.test(url)) page.send('Fetch.continueRequest', { requestId });
    else if (url === address) {
      page.send('Fetch.fulfillRequest', {
        requestId,
        responseCode: 200,
        responseHeaders: [{ name: 'Content-Type', value: 'text/html; charset=utf-8' }],
        body: Buffer.from(document).toString('base64'),
      });
    } else page.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
  });
  await page.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
  page.on('Page.javascriptDialogOpening', () => page.send('Page.handleJavaScriptDialog', { accept: false }));
}
