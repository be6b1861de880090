/*
 * Runs the readers of media results and answer texts against small tables of input and expected
 * output. Media entries are tested for their category, success, address and transcription; texts
 * for whether they are payloads, lists of files or commentary. The tests share no state, and the
 * looped cases pass their input as the assertion message, so a failure names its case.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { commentaryParagraphs, commentaryPreview } from './commentary.ts';
import { fileReferences } from './file-references.ts';
import {
  hasSucceeded,
  type MediaResultEntry,
  mediaResultCategory,
  resolveMediaAssetSource,
  transcriptionOf,
} from './media-results.ts';
import { payloadSummary } from './structured-payload.ts';

test('what was made is known by what is said of it, its type first', () => {
  // The first case sets an image type against an '.mp4' path: the type wins. In the fourth, the
  // entry's own id 'b' picks the second output, though an image comes first.
  const cases: [entry: MediaResultEntry, category: string | undefined][] = [
    [{ data: { mimeType: 'Image/PNG', outputPath: 'a.mp4' } }, 'imageGen'],
    [{ data: { response: { mediaType: 'audio' } } }, 'audioGen'],
    [{ data: { outputs: [{ mimeType: 'video/mp4' }] } }, 'videoGen'],
    [
      {
        data: {
          assetId: 'b',
          outputs: [
            { assetId: 'a', kind: 'image' },
            { assetId: 'b', kind: 'video' },
          ],
        },
      },
      'videoGen',
    ],
    [{ data: { outputPath: 'Out/A.FLAC?x' } }, 'audioGen'],
    [{ method: 'video.generate' }, 'videoGen'],
    [{ method: 'canvas.edit', data: {} }, undefined],
  ];
  for (const [entry, category] of cases)
    assert.equal(mediaResultCategory(entry), category, JSON.stringify(entry));
  // Success is no boolean here: the word 'unverified' is expected, and undefined for a failure.
  assert.equal(hasSucceeded({ data: { ok: true, status: 'succeeded', assetId: 'asset:a' } }), 'unverified');
  assert.equal(hasSucceeded({ status: 'failed' }), undefined);
});

test('a result is read from its project, never from a path of this machine', () => {
  // The id arrives percent-encoded as 'asset%3Aa' and must come out as 'asset:a'; the address
  // itself stays as the fallback.
  assert.deepEqual(resolveMediaAssetSource('', '/files/id/asset%3Aa?projectId=film', ''), {
    assetId: 'asset:a',
    projectId: 'film',
    fallback: '/files/id/asset%3Aa?projectId=film',
  });
  for (const address of [
    'C:\\a.png',
    '\\\\box\\a.png',
    'file:///a.png',
    'asset:a',
    'https://example.com/a.png',
    '//a.b/c',
  ])
    assert.equal(resolveMediaAssetSource('', address, '').fallback, '', address);
  // Beside an asset id a blob address is dropped; alone it is kept as the fallback.
  assert.equal(resolveMediaAssetSource('asset:a', 'blob:x', '').fallback, '');
  assert.equal(resolveMediaAssetSource('', 'blob:x', '').fallback, 'blob:x');
});

test('a transcription has a file for each of its forms', () => {
  const outputs = [
    { assetId: 'asset:s', mimeType: 'application/x-subrip' },
    { assetId: 'asset:s', mimeType: 'application/x-subrip' },
  ];
  // The asset at the top comes before the outputs, and the two equal outputs give one file.
  const data = {
    transcription: { text: 'Hello' },
    outputs,
    assetId: 'asset:t',
    mimeType: 'text/plain; charset=utf-8',
  };
  const told = transcriptionOf({ status: 'succeeded', data })!;
  assert.deepEqual(
    told.files.map(({ assetId }) => assetId),
    ['asset:t', 'asset:s'],
  );
  assert.equal(told.text, 'Hello');
  assert.equal(transcriptionOf({ status: 'succeeded', data: {} }), undefined);
});

test('texts that are meant for programs are told from words', () => {
  // The last two differ in the space before the brace: without it the text counts as words.
  const payloads: [text: string, summary: string | undefined][] = [
    [' {"a": 1} ', '结构化指令'],
    ['{ not closed', undefined],
    ['工具结果返回： {"a": 1} rest', '工具结果返回：'],
    ['工具结果返回：{"a": 1}', undefined],
  ];
  for (const [text, summary] of payloads) assert.equal(payloadSummary(text), summary, text);
  const lists: [code: string, lines: number | undefined][] = [
    ['src/a.ts:12\nsrc/b.ts\n', 2],
    ['C:\\film\\a.txt', 1],
    ['a.ts:3:7', 1],
    ['npm run build', undefined],
    ['console.log', undefined],
    ['https://example.com/a.png', undefined],
    ['', undefined],
  ];
  for (const [code, lines] of lists) assert.equal(fileReferences(code)?.length, lines, code);
  assert.deepEqual(commentaryParagraphs('One\r\n \r\nTwo \n', 20), ['One', 'Two']);
  assert.equal(commentaryPreview('a\n\n b'), 'a b');
});
