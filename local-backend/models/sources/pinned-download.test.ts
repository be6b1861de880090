// A model file stands in its place only when it is whole and right, whatever happens to its transfer.
import assert from 'node:assert/strict';
import { createHash, randomUUID } from 'node:crypto';
import {
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { until } from '../../../journeys/until.ts';
import {
  type HostedFile,
  hostedBytes,
  REVISION,
  startModelHost,
} from '../../../stand-ins/model-host/model-host.ts';
import { createPinnedDownload } from './pinned-download.ts';
import { downloadPinnedRanges } from './ranged-download.ts';

/**
 * Three MiB and 17 bytes, so that pieces of 256 KiB come out as twelve full ones and a last one of
 * 17 bytes. The values repeat every 251 bytes, which doesn't divide a piece evenly: a piece
 * written at another's place changes the hash.
 */
const BYTES = Buffer.from(Array.from({ length: 3 * 1024 ** 2 + 17 }, (_, index) => (index * 7) % 251));
const PIN = { bytes: BYTES.length, sha256: createHash('sha256').update(BYTES).digest('hex') };
const PATH = `/owner/name/resolve/${REVISION}/model.safetensors`;

/** Only a host that falls silent is given up soon: a busy machine pauses as well. */
async function setUp(t: TestContext, file: HostedFile = hostedBytes(BYTES), idleMs = 20_000) {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-download-'));
  const host = await startModelHost({ [PATH]: file });
  t.after(() => {
    host.close();
    rmSync(folder, { recursive: true, force: true });
  });
  const target = join(folder, 'model.safetensors');
  const download = createPinnedDownload(fetch, { idleMs });
  const url = host.origin + PATH;
  // Two calls share one half-made file and one journal, so the second goes on with what the first
  // left. Only the number of workers may differ between them; another piece size would make the
  // journal unfit.
  const ranges = (concurrency = 8) =>
    downloadPinnedRanges({
      url,
      destination: target,
      partial: `${target}.fabrio.partial`,
      expected: PIN,
      fetchImpl: fetch,
      headers: {},
      idleMs,
      rangeBytes: 256 * 1024,
      concurrency,
      onProgress: () => {},
    });
  return { host, folder, target, download, ranges, url };
}

test('a file comes in one stream, is checked, and is not asked for again', async (t) => {
  const { host, folder, target, download, url } = await setUp(t);
  const seen: number[] = [];
  const first = await download(url, target, PIN, ({ receivedBytes }) => seen.push(receivedBytes));
  assert.deepEqual([first.status, first.sha256, seen.at(-1)], ['downloaded', PIN.sha256, BYTES.length]);
  assert.ok(readFileSync(target).equals(BYTES));
  // Takes the number as it stands now; the list itself may still grow.
  const { length } = host.requests;
  assert.equal((await download(url, target, PIN)).status, 'already-present');
  assert.equal(host.requests.length, length);

  // Zeros of the right length get past the size check, so only the hash can refuse them. The wrong
  // file must then still lie there untouched.
  writeFileSync(target, Buffer.alloc(BYTES.length));
  await assert.rejects(download(url, target, PIN), { code: 'MODEL_SOURCE_EXISTING_HASH_MISMATCH' });
  assert.ok(readFileSync(target).equals(Buffer.alloc(BYTES.length)));
  assert.deepEqual(readdirSync(folder), ['model.safetensors']);
});

test('a transfer that ends badly leaves nothing behind', async (t) => {
  const { host, folder, target, download, url } = await setUp(t);
  // The first pin fails only after the whole body has been hashed. One byte too few is exceeded,
  // by the declared length or by the running count, with the same code. One byte too many stays
  // within the limit and shows only at the end: 3145745 received against 3145746 expected.
  const cases: [code: string, behaviour: object, pin: object][] = [
    ['MODEL_SOURCE_HASH_MISMATCH', {}, { ...PIN, sha256: 'a'.repeat(64) }],
    ['MODEL_SOURCE_SIZE_INVALID', {}, { bytes: BYTES.length - 1 }],
    ['MODEL_SOURCE_SIZE_MISMATCH', {}, { bytes: BYTES.length + 1 }],
  ];
  for (const [code, behaviour, pin] of cases) {
    host.behave(behaviour);
    await assert.rejects(download(url, target, pin), { code });
    assert.deepEqual(readdirSync(folder), [], code);
  }
  await assert.rejects(download(`${url}.gone`, target), { code: 'MODEL_SOURCE_DOWNLOAD_FAILED_404' });

  const silent = await setUp(t, hostedBytes(BYTES), 300);
  // The body stops after 1 MiB, with part of it already received. The 300 ms deadline then aborts
  // the transfer, and its own code must come out instead of a plain abort error.
  silent.host.behave({ silentAfter: 1024 ** 2 });
  const idle = { code: 'MODEL_SOURCE_DOWNLOAD_IDLE_TIMEOUT' };
  await assert.rejects(silent.download(silent.url, silent.target), idle);
  assert.deepEqual(readdirSync(silent.folder), []);
});

test('what a killed program had fetched of a file goes with the next download of it', async (t) => {
  const { folder, target, download, url } = await setUp(t);
  const lost = `${target}.${randomUUID()}.partial`;
  const current = `${target}.${randomUUID()}.partial`;
  for (const path of [lost, current]) writeFileSync(path, 'half');
  // Dated 1970, this one is far older than the 20 seconds of silence allowed here. The other was
  // written just now and could belong to a transfer under way, so it has to stay.
  utimesSync(lost, new Date(0), new Date(0));
  await download(url, target);
  assert.deepEqual(readdirSync(folder).sort(), [basename(target), basename(current)]);
});

test('a large file that was broken off goes on where it was', async (t) => {
  const { host, folder, target, ranges } = await setUp(t);
  host.behave({ pace: 4 * 1024 ** 2 });
  const first = ranges(2);
  const journal = `${target}.fabrio.partial.ranges.json`;
  // The journal is replaced by a rename, so it can be read in the middle of the download. Before
  // it exists, no piece counts as done.
  const done = () => (existsSync(journal) ? JSON.parse(readFileSync(journal, 'utf8')).completed.length : 0);
  await until(() => done() >= 4, 'four pieces');
  host.behave({ pace: Number.POSITIVE_INFINITY, cutAfter: 1000 });
  await assert.rejects(first);
  // Read only after the rejection, when all workers have ended and the journal no longer changes.
  // It may be more than four, since another piece can finish before the cut.
  const kept = done();
  assert.ok(kept >= 4);

  host.behave({ cutAfter: Number.POSITIVE_INFINITY });
  host.requests.length = 0;
  assert.equal((await ranges()).sha256, PIN.sha256);
  // The host's list holds two entries for each piece under this path, hence the half. With four
  // pieces kept, nine are left to fetch, which makes 18 entries.
  const asked = host.requests.filter(({ url }) => url === PATH).length / 2;
  assert.equal(asked, 13 - kept);
  assert.ok(readFileSync(target).equals(BYTES));
  assert.deepEqual(readdirSync(folder), ['model.safetensors']);
});

test('parts that do not fit are refused, and a wrong whole starts anew', async (t) => {
  const wrong = Buffer.from(BYTES);
  // The byte was 35 (5 * 7). The length stays the same and each piece fits its range, so only the
  // hash of the whole can tell.
  wrong[5] = 1;
  const { host, folder, target, ranges } = await setUp(t, hostedBytes(wrong));
  await assert.rejects(ranges(), { code: 'MODEL_SOURCE_HASH_MISMATCH' });
  assert.deepEqual(readdirSync(folder), []);
  // Only the piece size disagrees with the download: 1 against 262144. Hash, prefix and the empty
  // half-made file would all fit.
  const journal = { sha256: PIN.sha256, rangeBytes: 1, prefix: 0, completed: [] };
  writeFileSync(`${target}.fabrio.partial.ranges.json`, JSON.stringify(journal));
  writeFileSync(`${target}.fabrio.partial`, '');
  await assert.rejects(ranges(), { code: 'MODEL_SOURCE_RESUME_INVALID' });
  // Without its journal, the empty file counts as a prefix of zero bytes, so the next attempt gets
  // as far as asking the host.
  rmSync(`${target}.fabrio.partial.ranges.json`);
  host.behave({ ignoresRanges: true });
  await assert.rejects(ranges(), { code: 'MODEL_SOURCE_RANGE_UNAVAILABLE' });
});
