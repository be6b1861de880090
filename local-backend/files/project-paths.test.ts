// The paths here are those of Linux and macOS.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { rewritePathsInJson, rewriteProjectPaths, safeRelativePath } from './project-paths.ts';

test('paths and ids follow a project to its new folder', () => {
  const before = {
    canvasId: 'demo',
    title: 'demo',
    text: 'say "/p/demo/a", \\',
    '/p/demo/a': '"canvasId":"demo"',
    nodes: [
      { path: '/p/demo/assets/a "画" \\.png', url: 'file:///p/demo/assets/%E7%94%BB.png?v=1#t=2' },
      { path: '/p/demo', sibling: '/p/demo2/a.png', web: 'https://x/p/demo/a', relative: 'demo/a' },
      { canvasId: 'other', size: 1, host: 'file://server/p/demo/a' },
    ],
  };
  const after = {
    canvasId: 'film',
    title: 'demo',
    text: 'say "/p/demo/a", \\',
    '/p/demo/a': '"canvasId":"demo"',
    nodes: [
      { path: '/q/film/assets/a "画" \\.png', url: 'file:///q/film/assets/%E7%94%BB.png?v=1#t=2' },
      { path: '/q/film', sibling: '/p/demo2/a.png', web: 'https://x/p/demo/a', relative: 'demo/a' },
      { canvasId: 'other', size: 1, host: 'file://server/p/demo/a' },
    ],
  };
  const move = ['/p/demo', '/q/film', 'demo', 'film'] as const;
  assert.deepEqual(rewriteProjectPaths(before, ...move), after);
  const file = Buffer.from(JSON.stringify(before));
  // Compared as text, so the version for bytes must also keep the order of members and the
  // escapes.
  assert.equal(rewritePathsInJson(file, ...move).toString(), JSON.stringify(after));
  // Strict equality on a Buffer asks for the same object, not for one with equal bytes.
  assert.equal(rewritePathsInJson(file, '/elsewhere', '/q/film', 'demo', 'demo'), file);
});

test('archive paths stay below their root', () => {
  assert.equal(safeRelativePath('assets\\a.png'), 'assets/a.png');
  // `..\a` turns into `../a` before its segments are looked at; 5 counts as empty text, whose one
  // segment is empty.
  for (const path of ['', '/a', 'a//b', 'a/', './a', 'a/../b', '..\\a', 'a\0', 5]) {
    assert.throws(() => safeRelativePath(path), { message: 'project_archive_path_invalid' });
  }
});
