/*
 * Checks two rules for names: which one a work made on a canvas takes over, and when a title
 * counts as invisible. Given names, with or without a number, are passed over in the first.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Translate } from '../../i18n/translate.ts';
import { chosenNameOf, shownProjectTitle } from './project-title.ts';

test('what is made on a canvas is called after it, or else after its project, where somebody has named them', async () => {
  const cases = [
    ['Trailer', 'The little fox', 'Trailer'],
    ['画布2', 'The little fox', 'The little fox'],
    ['画布1', '我的项目', undefined],
    ['画布1', '未命名项目 3', undefined],
  ] as const;
  for (const [displayName, title, expected] of cases) {
    const backend = {
      projectCanvasList: async () => ({ canvases: [{ canvasId: 'c', displayName }] }),
      projectList: async () => [{ projectId: 'p', title }],
    };
    // '画布2' is a given name, so the project's title steps in; '未命名项目 3' is given too, which leaves
    // undefined.
    assert.equal(await chosenNameOf({ projectId: 'p', canvasId: 'c' }, backend as never), expected);
  }
});

test('a project whose name nobody can see is shown as one without a name', () => {
  const t = ((text: string) => text) as Translate;
  for (const title of [' ', '\u200b', '\u202e\u3164\u2800'])
    assert.equal(shownProjectTitle(title, t), '未命名项目', JSON.stringify(title));
  // One visible sign is enough: the joiners in the emoji and the direction mark after the Hebrew
  // word stay as they are.
  for (const title of ['狐', '👩‍👧', '…', 'שלום\u200f']) assert.equal(shownProjectTitle(title, t), title);
});
