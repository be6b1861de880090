/*
 * Checks how an address and an optional label become a preview tab, and which addresses can be
 * previewed at all.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isPreviewableResource, resourcePreviewTab } from './resource-preview-tab.ts';

test('a tab is known by its address, and called by the best name there is', () => {
  // A `filename` in the query outranks the label only for files of the project: hence `clip.mp4`
  // and not `x`, but `Site` and not `b.png`.
  const cases: [href: string, label: string | undefined, id: string, shown: string, kind: string][] = [
    [
      '</files/id/asset%3Aa1?filename=clip.mp4>',
      'x',
      '/files/id/asset%3Aa1?filename=clip.mp4',
      'clip.mp4',
      'video',
    ],
    ['docs/%E8%AF%B4%E6%98%8E.md', undefined, 'docs/%E8%AF%B4%E6%98%8E.md', '说明.md', 'markdown'],
    ['https://site.test/a?filename=b.png', 'Site', 'https://site.test/a?filename=b.png', 'Site', 'image'],
    ['/', undefined, '/', '预览', 'unknown'],
    ['a.png', 'n'.repeat(300), 'a.png', 'n'.repeat(160), 'image'],
  ];
  for (const [href, label, id, shown, kind] of cases) {
    const tab = resourcePreviewTab({ href, label });
    assert.deepEqual([tab.id, tab.label, tab.kind], [id, shown, kind]);
  }
  // The first has no ending but names an asset, which suffices. For `//[` the answer has to be
  // false, not an exception.
  const previewable = ['/files/id/asset%3Aa1', 'notes.md', 'a.unknown', '//['].map((href) =>
    isPreviewableResource(href),
  );
  assert.deepEqual(previewable, [true, true, false, false]);
});
