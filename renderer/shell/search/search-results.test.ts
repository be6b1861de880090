/*
 * Runs one small workspace through `searchWorkspace` and checks the ranking, the excerpt, the
 * shown names and the empty search. The cards of canvas `c` are passed first, which makes it the
 * open one, so its cards show their text while the card on `d` shows its place.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { CanvasList, ProjectSummary } from '../../../config/contracts/project-answers.ts';
import { searchWorkspace } from './search-results.ts';

test('names come before texts, and an unreadable project is not offered', () => {
  const projects = [
    { projectId: 'p', title: 'The harbour' },
    { projectId: 'gone', title: 'Harbour', unavailable: true },
  ] as ProjectSummary[];
  const canvases = {
    p: {
      canvases: [
        { canvasId: 'c', displayName: 'Harbour at dawn' },
        { canvasId: 'd', displayName: '画布2' },
      ],
    } as CanvasList,
  };
  const node = (id: string, title: string, text: string) => ({
    id,
    type: 'text',
    position: { x: 0, y: 0 },
    size: { width: 1, height: 1 },
    data: { title, text },
  });
  // 150 characters come before "the", so the match is at 154 and the excerpt starts at 114. That
  // is why the detail has to open with an ellipsis.
  const nodes = [node('n', 'Scene', `${'long '.repeat(30)}the harbour wakes`), node('m', 'Other', '')];
  const titleOf = ({ data }: CanvasNode) => String(data.title);
  const cards = [
    { projectId: 'p', canvasId: 'c', nodes },
    { projectId: 'p', canvasId: 'd', nodes: [node('far', 'Harbour light', '')] },
  ];
  const canvasName = (name: string) => name.replace('画布', 'Canvas ');
  const sources = { projects, canvases, cards, titleOf, canvasName };
  const found = searchWorkspace(' HARBOUR', sources);
  assert.deepEqual(
    found.map(({ key }) => key),
    ['p c', 'p d far', 'p', 'p c n'],
  );
  assert.match(found[3]!.detail, /^….*the harbour wakes$/);
  assert.equal(found[1]!.detail, 'The harbour / Canvas 2');
  // The stored name is 画布2, so this only matches because the search looks at the name `canvasName`
  // returns.
  assert.deepEqual(
    searchWorkspace('canvas 2', sources).map(({ key }) => key),
    ['p d'],
  );
  // Blanks are trimmed to nothing, which leaves the canvases alone, in their listed order.
  const toOpen = searchWorkspace('  ', sources);
  assert.deepEqual(
    toOpen.map(({ key }) => key),
    ['p c', 'p d'],
  );
});
