// What a person agreed to arrives, one thing after another, whatever happens meanwhile.
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Download } from '../../../config/contracts/downloads/download-offer.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { until } from '../../../journeys/until.ts';
import { createDownloads, type DownloadStep, type Downloads } from './downloads.ts';

type Fetch = DownloadStep['fetch'];

/** Things of one file each: what is here is no longer planned. */
function setUp(t: TestContext, fetching: Record<string, Fetch>, bytes = 10) {
  const dataRoot = mkdtempSync(join(tmpdir(), 'fabrio-downloads-'));
  const here = new Set<string>();
  // Every attempt leaves its name here, also one that fails, so the tests can count attempts.
  const order: string[] = [];
  const discarded: string[] = [];
  const source = {
    async plan(name: string) {
      const fetch = fetching[name];
      if (!fetch) return undefined;
      const step: DownloadStep = {
        name: `${name}.bin`,
        bytes,
        async fetch(signal, tell) {
          order.push(name);
          await fetch(signal, tell);
          // Reached only when the fetch hasn't thrown; from then on the plan has no steps for this
          // name.
          here.add(name);
        },
        async discard() {
          discarded.push(name);
        },
      };
      // This folder is never made, so the free room has to be measured on the nearest parent that
      // exists.
      return { label: name, folder: join(dataRoot, 'not', 'there'), steps: here.has(name) ? [] : [step] };
    },
  };
  const opened: Downloads[] = [];
  const open = (): Downloads => {
    // Three pauses mean four attempts at most, and one millisecond each keeps the tests quick.
    const downloads = createDownloads({ dataRoot, sources: { thing: source }, pauses: [1, 1, 1] });
    opened.push(downloads);
    return downloads;
  };
  // Downloads must have ended before the folder goes, since they still write their state into it.
  t.after(async () => {
    for (const downloads of opened) await downloads.dispose();
    rmSync(dataRoot, { recursive: true, force: true });
  });
  return { open, order, discarded, dataRoot };
}

/**
 * Asks every few milliseconds until the download is neither waiting nor running. It sets no limit
 * of its own, so one that never ends holds up the test.
 */
async function settled(downloads: Downloads, id: string): Promise<Download> {
  for (;;) {
    const found = (await downloads.list()).downloads.find((each) => each.id === id);
    if (found && !['waiting', 'running'].includes(found.state)) return found;
    await sleep(5);
  }
}

const agreed = (name: string) => ({ id: `thing:${name}`, licenseAccepted: true });

test('one comes after another; a break is got over, a wrong file is not asked for again', async (t) => {
  let breaks = 2;
  const { open, order } = setUp(t, {
    // Counts 2 down to 1 and to 0, failing both times; at the third attempt it is -1 and the fetch
    // succeeds.
    async broken() {
      breaks -= 1;
      if (breaks >= 0) throw failure('ECONNRESET');
    },
    // A wrong hash is among the lasting problems, so one attempt is all it gets.
    async wrong() {
      throw failure('MODEL_SOURCE_HASH_MISMATCH');
    },
    // This one counts as passing, so all pauses are used up before it fails.
    async away() {
      throw failure('MODEL_SOURCE_NETWORK_UNAVAILABLE');
    },
  });
  const downloads = open();
  await assert.rejects(downloads.start({ id: 'thing:broken' }), {
    code: 'MODEL_SOURCE_LICENSE_APPROVAL_REQUIRED',
  });
  await assert.rejects(downloads.offer('thing:unheard'), { code: 'download_unknown' });
  // `toString` is on every object, but it is no source that was given.
  await assert.rejects(downloads.offer('toString:x'), { code: 'download_unknown' });
  // All three are queued at once, without waiting for the one before.
  for (const name of ['broken', 'wrong', 'away']) await downloads.start(agreed(name));
  assert.deepEqual(
    [await settled(downloads, 'thing:broken'), await settled(downloads, 'thing:wrong')].map(
      ({ state, problem }) => [state, problem?.code],
    ),
    [
      ['done', undefined],
      ['failed', 'MODEL_SOURCE_HASH_MISMATCH'],
    ],
  );
  assert.equal((await settled(downloads, 'thing:away')).state, 'failed');
  // Three, one and four attempts, and never mixed: a download keeps its turn during its pauses.
  assert.deepEqual(order, ['broken', 'broken', 'broken', 'wrong', 'away', 'away', 'away', 'away']);
});

test('what somebody else has agreed to isn’t fetched before its user goes on with it', async (t) => {
  const { open, order, dataRoot } = setUp(t, { async theirs() {} });
  const before = open();
  // Opened once while there is no state file, so that what is written there afterwards counts as
  // brought from elsewhere.
  await before.list();
  const download = { id: 'thing:theirs', label: 'theirs', state: 'waiting', totalBytes: 10 };
  const bring = () =>
    writeFileSync(join(dataRoot, '.quillion', 'downloads.json'), JSON.stringify({ downloads: [download] }));
  mkdirSync(join(dataRoot, '.quillion'), { recursive: true });
  bring();
  const downloads = open();
  // The file says `waiting`, but without an agreement given here it is only shown as stopped, and
  // nothing is fetched.
  assert.deepEqual([(await settled(downloads, 'thing:theirs')).state, order], ['stopped', []]);
  await downloads.start(agreed('theirs'));
  assert.equal((await settled(downloads, 'thing:theirs')).state, 'done');
  await downloads.dispose();
  // His yes was for that time.
  bring();
  // The agreement was forgotten when the download was done, so the same entry brought again has to
  // wait anew.
  assert.equal((await settled(open(), 'thing:theirs')).state, 'stopped');
});

test('what was stopped waits for the person, what the end of the program cut off does not', async (t) => {
  let isSlow = true;
  // Tells of four bytes and then hangs until the signal aborts it, which makes the sleep reject.
  const slowly: Fetch = async (signal, tell) => {
    tell(4);
    if (isSlow) await sleep(60_000, undefined, { signal });
  };
  const { open } = setUp(t, { cut: slowly, stopped: slowly });
  const first = open();
  await first.start(agreed('stopped'));
  // Gives the fetch time to begin, so that a running download is stopped and not a waiting one.
  await sleep(50);
  assert.deepEqual(await first.stop('thing:stopped'), { stopped: true });
  await first.start(agreed('cut'));
  const received = async () =>
    (await first.list()).downloads.find(({ id }) => id === 'thing:cut')?.receivedBytes;
  await until(async () => (await received()) === 4, 'four bytes');
  // Closing aborts the fetch but doesn't record it as stopped: the state file still says
  // `running`, which the next opening takes up as waiting.
  await first.dispose();

  isSlow = false;
  const second = open();
  assert.equal((await settled(second, 'thing:cut')).state, 'done');
  assert.equal((await settled(second, 'thing:stopped')).state, 'stopped');
  // Going on after a stop takes a new agreement, for the old one went with it.
  await second.start(agreed('stopped'));
  assert.equal((await settled(second, 'thing:stopped')).state, 'done');
});

test('a download that nobody wants any more goes with its half file, but for one that another needs', async (t) => {
  const slowly: Fetch = (signal) => sleep(60_000, undefined, { signal });
  const { open, discarded } = setUp(t, { unwanted: slowly, other: slowly });
  const downloads = open();
  const ids = async () => (await downloads.list()).downloads.map(({ id }) => id);
  // Nothing of that id was ever started, so there is nothing to discard.
  assert.deepEqual(await downloads.discard('thing:unwanted'), { discarded: false });
  await downloads.start(agreed('unwanted'));
  await downloads.start(agreed('other'));
  // It is still running or waiting here; discarding stops it first and only then takes away what
  // it has left.
  assert.deepEqual(await downloads.discard('thing:unwanted'), { discarded: true });
  assert.deepEqual([await ids(), discarded], [['thing:other'], ['unwanted']]);
  await downloads.dispose();
  // A new opening reads the state file, so the discarded one is gone from there too.
  assert.deepEqual(
    (await open().list()).downloads.map(({ id }) => id),
    ['thing:other'],
  );
});

test('a disk without room is told before the first byte', async (t) => {
  const { open, order } = setUp(t, { huge: async () => {} }, 2 ** 60);
  const downloads = open();
  // More is asked for than any usual disk has: even with 2 ** 59 bytes free, over half of it would
  // be lacking.
  assert.ok((await downloads.offer('thing:huge')).lackingBytes! > 2 ** 59);
  await assert.rejects(downloads.start(agreed('huge')), { code: 'download_needs_room' });
  // The refusal comes before the download is queued, so its fetch was never called.
  assert.deepEqual(order, []);
});
