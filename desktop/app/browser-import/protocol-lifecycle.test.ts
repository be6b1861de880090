/*
 * Tests the pairing key and the route of import addresses from arguments to windows. The pairing
 * tests use real key files in a temporary folder and sign addresses the way an extension would;
 * the last test puts fake windows and a map of handlers around the real lifecycle and calls the
 * handlers directly. That makes the key, the signature check and the choice of window run
 * together, without a display.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { createHmac } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'node:test';
import type { BrowserImportRequest } from '../../../config/contracts/browser-import.ts';
import { createBrowserImportAuthority } from '../../../local-backend/services/browser-import/browser-import-authority.ts';
import type { AppWindow, IpcRegistry, Page, Sender } from '../../runtime/desktop-runtime.ts';
import { createBrowserImportPairing } from './pairing.ts';
import { createBrowserImportProtocolLifecycle } from './protocol-lifecycle.ts';

/**
 * New for each test, so each begins without a key file.
 */
let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'fabrio-pairing-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * The space is written as %20 on purpose: URLSearchParams writes it as +, so the signature holds
 * only if both sides rewrite the query before hashing.
 */
const importUrl = (id: string, kind = 'image') =>
  `fabrio://import?v=1&id=${id}&kind=${kind}&source=https%3A%2F%2Fsite.test%2F&media=https%3A%2F%2Fsite.test%2Fa&text=a%20b`;

/**
 * Setting t rewrites the whole query, and the signature covers that form. It is appended last, so
 * that verify, after deleting sig, arrives at the same text.
 */
function signed(address: string, code: string, time: number): string {
  const url = new URL(address);
  url.searchParams.set('t', String(time));
  const signature = createHmac('sha256', Buffer.from(code, 'hex')).update(url.href).digest('hex');
  return `${url.href}&sig=${signature}`;
}

test('an address counts as signed for 90 seconds, under the one key', () => {
  const now = 1_800_000_000;
  // The 999 milliseconds must be dropped: rounded up, the address from 90 seconds ago would be 91
  // seconds old and fail.
  const pairing = createBrowserImportPairing(folder, () => now * 1000 + 999);
  const url = importUrl('abcdefgh');
  assert.equal(pairing.verify(signed(url, 'a'.repeat(64), now)), false, 'before the first pairing');
  const code = pairing.code();
  assert.equal(pairing.code(), code);
  const keyFile = join(folder, 'browser-import-pairing.key');
  assert.equal(statSync(keyFile).mode & 0o777, 0o600);
  // Both ends of the range count as valid. The changed id breaks the hash, and the upper-case
  // signature fails on its form alone, as only lower-case hex is accepted.
  const cases: [string, boolean][] = [
    [signed(url, code, now - 90), true],
    [signed(url, code, now + 90), true],
    [signed(url, code, now - 91), false],
    [signed(url, 'a'.repeat(64), now), false],
    [signed(url, code, now).replace('abcdefgh', 'abcdefgi'), false],
    [signed(url, code, now).replace(/sig=.*/, (found) => found.toUpperCase().replace('SIG', 'sig')), false],
    [url, false],
  ];
  for (const [given, isValid] of cases) assert.equal(pairing.verify(given), isValid, given);
  // One more byte makes 65, which is no key any more. Asking for the code then throws instead of
  // replacing the file.
  writeFileSync(keyFile, `${readFileSync(keyFile, 'utf8')}\n`);
  assert.throws(() => pairing.code(), { code: 'BROWSER_IMPORT_PAIRING_KEY_INVALID' });
  assert.equal(pairing.verify(signed(url, code, now)), false);
});

test('a full disk at the first pairing is no reason to fail at the next', () => {
  const program = `
    const { createBrowserImportPairing } = await import(process.argv[1]);
    createBrowserImportPairing(process.argv[2]).code();`;
  // With -e there is no script entry, so the module's path is process.argv[1] and the folder
  // process.argv[2].
  const args = ['--input-type=module', '-e', program, join(import.meta.dirname, 'pairing.ts'), folder];
  // No file of this program may hold a byte.
  const shell = ['-c', 'ulimit -f 0; exec "$0" "$@"', process.execPath, ...args];
  const { status, stderr } = spawnSync('sh', shell, { encoding: 'utf8' });
  // Also holds for a child ended by a signal, whose status is null.
  assert.notEqual(status, 0);
  assert.match(createBrowserImportPairing(folder).code(), /^[0-9a-f]{64}$/, stderr);
});

test('what came before the projects were there is shown, and signed media in the main window only', async () => {
  // Keeps only the last list sent to each window, as every send replaces the one before.
  const shown = new Map<string, string[]>();
  const openWindow = (name: string) => {
    const send = (_channel: string, pending: BrowserImportRequest[]) =>
      shown.set(
        name,
        pending.map(({ requestId }) => requestId),
      );
    return { destroyed: false, page: { send } as unknown as Page } as AppWindow;
  };
  const [main, other] = [openWindow('main'), openWindow('other')];
  const handlers = new Map<string, (sender: Sender, payload?: unknown) => unknown>();
  const lifecycle = createBrowserImportProtocolLifecycle({
    app: { path: () => folder },
    windows: { all: () => [main, other] },
    getMainWindow: () => main,
    args: ['desktop/main.ts', importUrl('at-start')],
  });
  const handle: IpcRegistry['handle'] = (channel, handler) => {
    handlers.set(channel, handler);
    return () => {};
  };
  lifecycle.registerIpc({ handle });
  const call = async (channel: string, { page }: AppWindow, payload?: unknown) =>
    handlers.get(channel)!({ page } as Sender, payload);

  const code = String(await call('browser-import:pairing-code', main));
  await assert.rejects(call('browser-import:pairing-code', other), {
    code: 'BROWSER_IMPORT_PAIRING_UNAVAILABLE',
  });
  const time = Math.floor(Date.now() / 1000);
  // The signed image comes before the authority is set and has to wait; the other two arguments
  // are no imports and leave no trace.
  lifecycle.receiveArguments([signed(importUrl('by-hand-1'), code, time), 'fabrio://other', 'x']);
  lifecycle.setAuthority(
    createBrowserImportAuthority({ projectStore: {} as never, projectRoot: folder, resourceRoot: folder }),
  );
  lifecycle.receiveArguments([signed(importUrl('text-one', 'text'), code, time), 'fabrio://import?v=9']);
  assert.deepEqual(shown.get('main'), ['at-start', 'by-hand-1', 'text-one']);
  // The signed image by-hand-1 is held back here, while the unsigned image and the signed text
  // appear.
  assert.deepEqual(shown.get('other'), ['at-start', 'text-one']);
  // Rejected from the second window, which shows that it may settle what it was shown.
  await call('browser-import:reject', other, { requestId: 'at-start' });
  assert.deepEqual(shown.get('other'), ['text-one']);
});
