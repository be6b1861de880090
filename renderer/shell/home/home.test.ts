/*
 * Checks the rules of the home page that need no rendering: reading a showcase list, ordering it
 * by seed, sharing preview films, and choosing error sentences. The cache test hands in its own
 * loader, so nothing touches the network and each request and abort can be counted.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { catalogErrorMessage, projectCreateErrorMessage } from './home-texts.ts';
import { createPreviewFetchCache } from './preview-fetch-cache.ts';
import { parseShowcaseCatalog, seededOrder } from './showcase-catalog.ts';

test('a list of ideas from outside is read as far as it makes sense', () => {
  const entry = (id: unknown, more: object = {}) => ({ id, title: 'T', prompt: 'P', ...more });
  const read = (showcase: unknown, schemaVersion: unknown = 1) =>
    parseShowcaseCatalog({ schemaVersion, showcase }).map(({ id }) => id);
  // The version is compared strictly, so the text '1' is refused where the number 1 is taken.
  assert.deepEqual(read([entry('a')], '1'), []);
  // Ids differ by case, so 'a' and 'A' both stay. The second 'a' is a duplicate, '-x' begins with
  // a forbidden sign, 'b' has an empty title, and 1 is no object.
  assert.deepEqual(read([entry('a'), entry('A'), entry('a'), entry('-x'), entry('b', { title: '' }), 1]), [
    'a',
    'A',
  ]);
  assert.equal(read(Array.from({ length: 100 }, (_, index) => entry(`n${index}`))).length, 64);
  const [item] = parseShowcaseCatalog({
    schemaVersion: 1,
    showcase: [entry('a', { coverUrl: 'javascript:alert(1)', videoUrl: 'https://x.test/a.mp4' })],
  });
  // A bad address costs the entry only that field; the entry itself and its good film address
  // stay.
  assert.deepEqual([item?.coverUrl, item?.videoUrl], [undefined, 'https://x.test/a.mp4']);
  const items = ['a', 'b', 'c', 'd', 'e'].map((id) => ({ id }));
  assert.deepEqual(seededOrder(items, 7), seededOrder(items, 7));
  assert.notDeepEqual(seededOrder(items, 7), seededOrder(items, 123_456_789));
});

test('a film is fetched once, kept while there is room, and given up when nobody waits', async () => {
  const asked: string[] = [];
  const aborted: string[] = [];
  // The url doubles as the size of the body: '4' answers with four bytes, and 'never' stays
  // pending.
  const load = ((url: string, { signal }: RequestInit) => {
    asked.push(url);
    signal?.addEventListener('abort', () => aborted.push(url));
    if (url === 'never') return new Promise(() => {});
    return Promise.resolve(new Response('x'.repeat(Number(url))));
  }) as typeof fetch;
  const cache = createPreviewFetchCache(10, 2, load);
  const [one, same] = [cache.acquire('4'), cache.acquire('4')];
  assert.equal((await one.promise).size, 4);
  await same.promise;
  await cache.acquire('5').promise;
  // Two leases on '4' made one request, and 4 + 5 = 9 bytes still fit into 10.
  assert.deepEqual([asked, cache.snapshot()], [['4', '5'], { bytes: 9, entries: 2 }]);
  // Too large to be kept, it is delivered all the same.
  assert.equal((await cache.acquire('20').promise).size, 20);
  // With 29 bytes held, the oldest go first: without '4' there are 25, without '5' 20, which is
  // still over 10, so '20' goes too.
  assert.deepEqual(cache.snapshot(), { bytes: 0, entries: 0 });
  const waits = [cache.acquire('never'), cache.acquire('never')];
  waits[0]!.release();
  // Releasing the same lease twice must count once; otherwise the second waiter would lose its
  // film here.
  waits[0]!.release();
  assert.deepEqual(aborted, []);
  waits[1]!.release();
  assert.deepEqual(aborted, ['never']);
});

test('why nothing could be begun is said by its first cause', () => {
  const disk = '磁盘空间不足，请清理空间后重试；已有项目不受影响。';
  // Both the disk and the permission pattern match this text, so the test pins their order.
  assert.equal(projectCreateErrorMessage(new Error('ENOSPC: permission')), disk);
  assert.match(projectCreateErrorMessage(new Error('EACCES: permission denied')), /权限/);
  assert.equal(projectCreateErrorMessage('?'), '创建项目失败，请稍后重试；已有项目不受影响。');
  assert.equal(catalogErrorMessage('workflows'), '工作流目录暂时不可用，请稍后重试。');
});
