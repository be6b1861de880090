// The paths here are those of Linux and macOS.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { rewriteProjectPaths, safeRelativePath } from './project-paths.ts';

test('paths and ids follow a project to its new folder', () => {
  const before = {
    canvasId: 'demo',
    title: 'demo',
    nodes: [
      { path: '/p/demo/assets/a b.png', url: 'file:///p/demo/assets/%E7%94%BB.png?v=1#t=2' },
      { path: '/p/demo', sibling: '/p/demo2/a.png', web: 'https://x/p/demo/a', relative: 'demo/a' },
      { canvasId: 'other', size: 1, host: 'file://server/p/demo/a' },
    ],
  };
  assert.deepEqual(rewriteProjectPaths(before, '/p/demo', '/q/film', 'demo', 'film'), {
    canvasId: 'film',
    title: 'demo',
    nodes: [
      { path: '/q/film/assets/a b.png', url: 'file:///q/film/assets/%E7%94%BB.png?v=1#t=2' },
      { path: '/q/film', sibling: '/p/demo2/a.png', web: 'https://x/p/demo/a', relative: 'demo/a' },
      { canvasId: 'other', size: 1, host: 'file://server/p/demo/a' },
    ],
  });
});

test('archive paths stay below their root', () => {
  assert.equal(safeRelativePath('assets\\a.png'), 'assets/a.png');
  for (const path of ['', '/a', 'a//b', 'a/', './a', 'a/../b', '..\\a', 'a\0', 5]) {
    assert.throws(() => safeRelativePath(path), { message: 'project_archive_path_invalid' });
  }
});
