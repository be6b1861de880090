/*
 * Drives importBrowserRequestFromHash with a test backend that collects the queued links and a
 * history object that records each replaceState call. One test walks through a link that is
 * queued, a hash of another kind, and three refusals. The reads share both records, so the order
 * of the assertions matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testBackend } from '../../backend/test-backend.ts';
import { importBrowserRequestFromHash } from './hash-import.ts';

test('an import in the address is queued, and then gone from it', async () => {
  const sent: string[] = [];
  const shown: unknown[] = [];
  const read = (link: string, hash = `#fabrio-import=${encodeURIComponent(link)}`) =>
    importBrowserRequestFromHash(
      testBackend({ enqueueBrowserImport: async ({ url }: { url: string }) => sent.push(url) }),
      { hash, pathname: '/p', search: '?q' },
      { state: 1, replaceState: (...entry) => shown.push(entry) },
    );
  const link = 'fabrio://import?v=1';
  assert.equal(await read(link), true);
  assert.deepEqual([sent, shown], [[link], [[1, '', '/p?q']]]);
  assert.equal(await read('', '#fabrio-session=x'), false);
  const refused: [string, string][] = [
    ['fabrio://import/?v=1', 'BROWSER_IMPORT_PROTOCOL_INVALID'],
    [link.padEnd(28_001, 'a'), 'BROWSER_IMPORT_PROTOCOL_INVALID'],
    ['a'.repeat(90_000), 'BROWSER_IMPORT_REQUEST_TOO_LARGE'],
  ];
  for (const [given, message] of refused) await assert.rejects(read(given), { message });
  // Still the single entry from the first read: neither the ignored hash nor the refusals touched
  // the address.
  assert.equal(shown.length, 1);
});
