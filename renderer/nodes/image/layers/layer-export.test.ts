/*
 * Runs exportImageLayers with a read function that answers from a small table, so no project is
 * needed. A single layer has to come back as its own blob; several come back as a zip, which is
 * unpacked again to compare entry names and contents. A read that fails has to fail the whole
 * export.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { unzipSync } from 'fflate';
import { exportImageLayers } from './layer-export.ts';

const pictures: Record<string, string> = { a: 'fog', b: '', c: 'gull' };
const read = async ({ assetKey }: { assetKey: string }) => {
  const content = pictures[assetKey];
  // Compared with undefined because the content of b is an empty string, which a plain truthiness
  // check would report as not found.
  if (content === undefined) throw new Error('asset_not_found');
  return new Blob([content], { type: 'image/png' });
};

test('one layer leaves as it is, several as an archive whose names every system takes', async () => {
  const one = await exportImageLayers('p', [{ assetId: 'a', name: 'x' }], read);
  assert.deepEqual([await one.text(), one.type], ['fog', 'image/png']);
  // A slash with an upper-case ending and a trailing space, no name at all, and signs such as a
  // colon, quotes and a question mark.
  const names = ['a/b.PNG ', '', '海雾: "dawn"?'];
  const layers = names.map((name, index) => ({ assetId: 'abc'[index]!, name }));
  const archive = await exportImageLayers('p', layers, read);
  const entries = Object.entries(unzipSync(new Uint8Array(await archive.arrayBuffer())));
  assert.deepEqual(
    entries.map(([name, content]) => [name, new TextDecoder().decode(content)]),
    [
      ['01-a_b.png', 'fog'],
      ['02-图层.png', ''],
      ['03-海雾_ _dawn__.png', 'gull'],
    ],
  );
});

test('without one of its layers there is no archive', async () => {
  const layers = ['a', 'gone', 'c'].map((assetId) => ({ assetId, name: assetId }));
  await assert.rejects(exportImageLayers('p', layers, read), { message: 'asset_not_found' });
});
