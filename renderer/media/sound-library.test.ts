/*
 * Checks that a library sound is fetched over the network only until the page's cache has it, and
 * that the list of sounds is credited and free of duplicate ids.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { acquireLibrarySound, readLibrarySound, soundLibrary, soundLibrarySource } from './sound-library.ts';

const sound = { id: 'rain', url: 'https://sounds.invalid/rain.ogg', category: 'weather', source: 's' };

test('a sound is fetched once, and only as what it should be', async (t) => {
  // `match` hands out clones, since the body of a response can be read only once.
  const kept = new Map<string, Response>();
  const cache = {
    match: async (url: string) => kept.get(url)?.clone(),
    put: async (url: string, answer: Response) => void kept.set(url, answer),
  };
  Object.defineProperty(globalThis, 'caches', { value: { open: async () => cache }, configurable: true });
  t.after(() => Reflect.deleteProperty(globalThis, 'caches'));
  let type = 'audio/mpeg';
  const fetched = t.mock.method(
    globalThis,
    'fetch',
    async () => new Response('Ogg', { headers: { 'content-type': type } }),
  );
  // An answer of another type is refused and not kept, so the next call has to fetch again.
  await assert.rejects(acquireLibrarySound(sound), { message: 'sound_download_failed' });
  type = 'audio/ogg';
  for (let turn = 0; turn < 2; turn += 1) {
    const content = await acquireLibrarySound(sound);
    assert.deepEqual([content.type, await content.text()], ['audio/ogg', 'Ogg']);
  }
  // One fetch was refused and one kept; the second turn of the loop is served from the cache.
  assert.equal(fetched.mock.callCount(), 2);
  assert.equal((await readLibrarySound(sound))?.size, 3);
});

test('each sound that comes along names its maker and its licence, and can be told from the others', () => {
  // A sound whose key is missing from the table of sources counts as uncredited, too.
  const uncredited = soundLibrary.filter((each) => {
    const { name, license } = soundLibrarySource(each) ?? {};
    return !name || !license;
  });
  assert.deepEqual(uncredited, []);
  assert.equal(new Set(soundLibrary.map(({ id }) => id)).size, soundLibrary.length);
});
