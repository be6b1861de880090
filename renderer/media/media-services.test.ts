/*
 * Tests how thumbnails, asset addresses, waveforms and connected inputs share work among those who
 * ask for the same thing. The makers and loaders are handed in as fakes that count or record their
 * calls, so a test sees how often work was done and not only what came out. Several tests wait on
 * short real timers, and their assertions hold only after enough turns have passed for the work to
 * settle.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../config/contracts/canvas-document.ts';
import { createConnectedInputIndex } from './connected-input-index.ts';
import { createAssetUrls } from './project-asset-urls.ts';
import type { ThumbnailDatabase } from './thumbnails/thumbnail-database.ts';
import { createThumbnailMemoryCache } from './thumbnails/thumbnail-memory-cache.ts';
import { type ThumbnailRequest, thumbnailRequest } from './thumbnails/thumbnail-request.ts';
import { createThumbnailService } from './thumbnails/thumbnail-service.ts';
import { createWaveformQueue } from './waveform-queue.ts';
import { peaksWithin, soundPeaks } from './waveforms.ts';

/**
 * A timer fires after the promise callbacks already queued, so awaiting this lets such work finish
 * first.
 */
const later = () => new Promise((resolve) => setTimeout(resolve, 5));
const picture = () => ({ decode: async () => {} }) as HTMLImageElement;
const limits = { entries: 2, bytes: 100, retentionMs: 10_000 };
const request = (key: string): ThumbnailRequest => ({
  key,
  type: 'image',
  media: { projectId: 'p', assetId: key },
});
const noDatabase: ThumbnailDatabase = { read: async () => undefined, store: async () => {} };

test('Nodes with the same medium share one picture, which stays while one of them shows it', async () => {
  let made = 0;
  // With room for no entries, a picture stays only while a lease holds it, which makes the last
  // release visible at once.
  const memory = createThumbnailMemoryCache(picture, { ...limits, entries: 0 });
  const service = createThumbnailService(memory, noDatabase, async () => {
    made += 1;
    await later();
    return { blob: new Blob(['x']) };
  });
  const urls: (string | undefined)[] = [];
  // The second lease comes while the maker still waits for its timer, so a count of one shows that
  // it joined the running work.
  const releases = ['a', 'b'].map((view) => service.lease(request('k'), ({ url }) => urls.push(url), view));
  await later().then(later).then(later);
  assert.equal(made, 1);
  assert.ok(urls[0] && urls[0] === urls[1]);
  releases[0]!();
  assert.equal(service.peek('k', 'b'), urls[0]);
  releases[1]!();
  assert.equal(service.peek('k'), undefined, 'over its limit the cache lets go at once');
});

// Letting go and asking again in the same turn must not cost the fetch; only a turn that ends with
// nobody waiting aborts it.
test('A file that nobody waits for any more is no longer fetched', async () => {
  const signals: AbortSignal[] = [];
  const urls = createAssetUrls((_, signal) => {
    signals.push(signal);
    return new Promise(() => {});
  });
  const acquire = () => urls.acquire({ projectId: 'p', assetId: 'film' }, 1, () => {});
  const first = acquire();
  first.release();
  const second = acquire();
  await later();
  assert.deepEqual([signals.length, signals[0]?.aborted], [1, false]);
  second.release();
  await later();
  assert.equal(signals[0]?.aborted, true);
});

test('A new medium is the same one before and after its node names its version', () => {
  let read = 0;
  const urls = createAssetUrls(() => {
    read += 1;
    return new Promise(() => {});
  });
  const media = { projectId: 'p', assetId: 'sky' };
  // No version and version 1 count as the same medium and version 2 as another, so three requests
  // give two reads and two thumbnail keys.
  const versions = [media, { ...media, contentVersion: 1 }, { ...media, contentVersion: 2 }];
  for (const wanted of versions) urls.acquire(wanted, 1, () => {});
  assert.equal(read, 2);
  assert.equal(new Set(versions.map((wanted) => thumbnailRequest(wanted, 'image').key)).size, 2);
});

test('Two pictures are made at a time, and none that nobody waits for any more', async () => {
  const running = new Set<string>();
  let most = 0;
  const made: string[] = [];
  const memory = createThumbnailMemoryCache(picture, limits);
  const service = createThumbnailService(memory, noDatabase, async ({ key }, signal) => {
    running.add(key);
    most = Math.max(most, running.size);
    await later();
    running.delete(key);
    // Work that was called off while it ran would be missing from this list.
    if (!signal.aborted) made.push(key);
    return { missing: true };
  });
  const results: unknown[] = [];
  const releases = ['a', 'b', 'c', 'd'].map((key) =>
    service.lease(request(key), (result) => results.push(result)),
  );
  await Promise.resolve();
  // With a and b running, c is still in the queue here. It is dropped, d takes the next free
  // place, and three results arrive for four leases.
  releases[2]!();
  for (let turn = 0; turn < 6; turn += 1) await later();
  assert.equal(most, 2);
  assert.deepEqual(made, ['a', 'b', 'd']);
  assert.deepEqual(results, [{ missing: true }, { missing: true }, { missing: true }]);
});

test('Who waits for a picture that can not be made hears of it', async () => {
  // The maker answers with neither a picture nor a word that the file is missing. The listener
  // must still be called, or the promise below would never settle.
  const service = createThumbnailService(
    createThumbnailMemoryCache(picture, limits),
    noDatabase,
    async () => ({}),
  );
  const result = await new Promise((resolve) => service.lease(request('damaged'), resolve));
  assert.deepEqual(result, { missing: false });
});

test('A sound is read once, also when it can not be', async () => {
  let reads = 0;
  // The 404 counts as an outcome to remember: the second subscriber comes after it and gets the
  // same failure without another read.
  const queue = createWaveformQueue((async () => {
    reads += 1;
    return new Response('', { status: 404 });
  }) as typeof fetch);
  const heard: unknown[] = [];
  queue.subscribe(
    'u',
    async () => [1],
    (value) => heard.push(value),
  );
  await later();
  queue.subscribe(
    'u',
    async () => [1],
    (value) => heard.push(value),
  );
  assert.equal(reads, 1);
  assert.deepEqual(heard, [
    { peaks: [], failed: true },
    { peaks: [], failed: true },
  ]);
  // The first channel is silent, so the peaks must come from the second. Measured against the
  // loudest sample, 0.2 of 0.4 gives 0.5 at the start, and the negative half gives 1 at the end.
  const voice = Float32Array.from({ length: 1000 }, (_, index) => (index < 500 ? 0.2 : -0.4));
  const peaks = soundPeaks([new Float32Array(1000), voice], 100);
  assert.ok(Math.abs(peaks[0]! - 0.5) < 1e-6 && peaks[99] === 1);
  // A quarter of 100 peaks, from 0.25 to 0.5 of the length, is 25.
  assert.equal(peaksWithin(peaks, [0.25, 0.5]).length, 25);
});

test('Inputs are worked out anew only where something behind them changed', () => {
  const text = (id: string, value: string) => ({
    id,
    type: 'text',
    position: { x: 0, y: 0 },
    size: { width: 1, height: 1 },
    data: { title: id, text: value },
  });
  const link = {
    id: 'e',
    sourceNodeId: 'a',
    targetNodeId: 'b',
    sourcePortId: 'canvas-source',
    targetPortId: 'canvas-target',
  };
  let document: CanvasDocument = { nodes: [text('a', 'rain'), text('b', ''), text('c', '')], edges: [link] };
  const index = createConnectedInputIndex(document);
  // Replaces one node and leaves the other node objects as they are, so the index is given a new
  // document in which a single node differs.
  const change = (at: number, more: object) => {
    document = { ...document, nodes: document.nodes.with(at, { ...document.nodes[at]!, ...more }) };
    index.update(document);
    return index.version;
  };
  const first = index.connected('b');
  assert.equal(first.referenceText, '[上游节点：a]\nrain');
  assert.equal(change(0, { position: { x: 9, y: 9 } }), 0, 'moving changes no input');
  change(2, { data: { title: 'c', text: 'other' } });
  // Strict equality compares identity here: a change to c, which has no link to b, must give back
  // the very same object.
  assert.equal(index.connected('b'), first);
  change(0, { data: { title: 'a', text: 'snow' } });
  assert.match(index.connected('b').referenceText, /snow/);
  // An id that is in no document gives an empty answer instead of an error.
  assert.deepEqual(index.connected('gone').nodeIds, []);
});
