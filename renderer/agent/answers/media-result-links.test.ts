/*
 * Receipts of tool calls go through mediaResultLinks, and the links it finds go on through
 * appendMediaResultLinks into answers of several shapes. The first test covers finding: which
 * results count, how a link is labelled and where the number of links ends. The second covers
 * placing: beside an address the answer names, or below the text. The expected texts hold exact
 * addresses, so a changed parameter in an asset link shows up here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { translateText } from '../../i18n/translate.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import { shownMediaLabel } from './media-links.ts';
import { appendMediaResultLinks, linkedMediaKeys, mediaResultLinks } from './media-result-links.ts';

const receipt = (method: string, data: object, status = 'succeeded') =>
  ({ actionId: 'a', callId: 'c', method, status, data, target: { projectId: 'film' } }) as ToolReceipt;
const boat = { ok: true, assetId: 'asset:boat', outputPath: '/x/boat.png' };

test('what a tool has made is found in its result, and nothing that failed', () => {
  // The same asset stands in the data and again in its response; both give one address, so a
  // single link comes out.
  const [link, ...others] = mediaResultLinks(receipt('image.generate', { ...boat, response: boat }));
  assert.deepEqual(others, []);
  assert.deepEqual([link!.label, link!.kind], ['boat.png', 'image']);
  assert.match(link!.href, /^\/files\/id\/asset%3Aboat\?.*projectId=film/);
  assert.deepEqual(mediaResultLinks(receipt('image.generate', boat, 'failed')), []);
  assert.deepEqual(mediaResultLinks(receipt('image.generate', { ...boat, ok: false })), []);
  // Thirty outputs are offered and 24 come back, which is the limit on links.
  const many = Array.from({ length: 30 }, (_, index) => ({ assetId: `asset:${index}` }));
  assert.equal(mediaResultLinks(receipt('image.edit', { outputs: many })).length, 24);
  // The id lacks the "asset:" prefix and is still linked, because the method is a snapshot.
  const staged = [{ path: '.vesk/.tmp/uploads/stage.jpg', assetId: 'capture:stage' }];
  const [photograph] = mediaResultLinks(receipt('scene.snapshot', { revision: 2, staged }));
  assert.deepEqual([photograph!.label, photograph!.kind], ['图片预览', 'image']);
  assert.match(photograph!.href, /^\/files\/id\/capture%3Astage/);
  const english = (text: string) => translateText('en', text);
  assert.equal(shownMediaLabel(photograph!.label, 'image', english), 'Picture');
  const looked = mediaResultLinks(receipt('media.inspect', { asset: { assetId: 'asset:boat' } }));
  assert.equal(looked[0]!.appendIfMissing, false);
});

test('an answer shows what was made once: where it names it, else below', () => {
  const links = mediaResultLinks(receipt('image.generate', boat));
  const { href } = links[0]!;
  const own = '/files/id/asset%3Aboat';
  // In the sixth case the address ending in "2" is another asset, so it has to stay as it is
  // although the wanted address is its beginning.
  const cases: [answer: string, outcome: string][] = [
    ['Here it is.', `Here it is.\n\n[boat.png](${href})`],
    [`Look: \`${own}\`.`, `Look: [boat.png](${own}).`],
    [`Look（${own}）`, `Look（[boat.png](${own})）`],
    [`[The boat](${own})`, `[The boat](${own})`],
    [`\`\`\`\n${own}\n\`\`\``, `\`\`\`\n${own}\n\`\`\`\n\n[boat.png](${href})`],
    [`See ${own}2 and ${own}.`, `See ${own}2 and [boat.png](${own}).`],
    ['![A boat](https://example.invalid/boat.png)', `A boat\n\n[boat.png](${href})`],
  ];
  for (const [answer, outcome] of cases) assert.equal(appendMediaResultLinks(answer, links, 'film'), outcome);
  // The written file and the asset share the label boat.png, so the file's link gives way.
  const written = mediaResultLinks(receipt('workspace.write', { path: 'notes/boat.png' }));
  assert.equal(
    appendMediaResultLinks('Here it is.', [...written, ...links], 'film'),
    `Here it is.\n\n[boat.png](${href})`,
  );
  const looked = links.map((link) => ({ ...link, appendIfMissing: false as const }));
  assert.equal(appendMediaResultLinks('It is red.', looked, 'film'), 'It is red.');
  assert.equal(linkedMediaKeys(`（${own}）`, 'film').size, 1);
  assert.equal(linkedMediaKeys(`~~~\n${own}\n~~~`, 'film').size, 0);
});
