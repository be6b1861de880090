/*
 * Tests the retry loop with a loader that counts its calls and a chosen answer to whether the
 * server is there, without pauses between attempts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { loadPatiently } from './patient-load.ts';

test('a part of the page comes once the server is there again, and is given up when it never comes or is gone', async () => {
  let asked = 0;
  const loaded = (from: number, isThere: () => boolean) => {
    asked = 0;
    const load = async () => {
      asked += 1;
      if (asked < from) throw new TypeError('Failed to fetch dynamically imported module');
      return 'part';
    };
    return loadPatiently(load, async () => isThere(), 0);
  };
  // Four calls fail; the server is reported there only after the fourth, so the fifth is the last
  // one allowed, and it succeeds.
  assert.equal(await loaded(5, () => asked === 4), 'part');
  await assert.rejects(
    loaded(Number.POSITIVE_INFINITY, () => false),
    TypeError,
  );
  // The server is another one since an update.
  await assert.rejects(
    loaded(Number.POSITIVE_INFINITY, () => true),
    TypeError,
  );
  // One failure, a server that answers, then one last try.
  assert.equal(asked, 2);
});

test('in the desktop’s window no server is waited for: what its disk doesn’t have is gone', async (t) => {
  t.after(() => Reflect.deleteProperty(globalThis, 'location'));
  // With `undefined` passed below, the default check runs, and `file:` makes it true without a
  // request.
  Object.assign(globalThis, { location: { protocol: 'file:', href: 'file:///page/index.html' } });
  let asked = 0;
  const load = async () => {
    asked += 1;
    throw new TypeError('Failed to fetch dynamically imported module');
  };
  await assert.rejects(loadPatiently(load, undefined, 0), TypeError);
  assert.equal(asked, 2);
});
