/*
 * Takes a group through chosenCards and downloadCardFiles and compares the last two page toasts,
 * one for a download that leaves a card behind and one for a download that leaves none.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { finding } from '../../../config/contracts/failure.ts';
import { pageToasts } from '../../ui/notices/toasts.ts';
import { chosenCards, downloadCardFiles } from './card-files.ts';

test('whoever downloads a group in which a table stands reads that the table stays', async (context) => {
  // Mocked timeouts fire when ticked, which does not happen here, so none can remove a toast
  // before it is read.
  context.mock.timers.enable({ apis: ['setTimeout'] });
  Object.assign(globalThis, { document: { createElement: () => ({ click() {} }) } });
  const card = (id: string, type: string, data: object): CanvasNode => ({
    id,
    type,
    position: { x: 0, y: 0 },
    size: { width: 1, height: 1 },
    data: { title: id, ...data },
    ...(type !== 'group' && { parentId: 'Film' }),
  });
  const nodes = [
    card('Film', 'group', {}),
    card('Idea', 'text', { text: 'A fox' }),
    card('Shots', 'table', { columns: ['a'], rows: [['b']] }),
  ];
  const chosen = chosenCards({ nodes, edges: [] }, ['Film']);
  // The group yields Idea and Shots, two cards with one file between them, so the count of those
  // that stay is 2 - 1 = 1.
  await downloadCardFiles('film', chosen, nodes[0], (text) => text);
  // Without the table the count is 0, and saveFile is given no message about a part.
  await downloadCardFiles('film', chosen.slice(0, 1), undefined, (text) => text);
  const [partly, wholly] = pageToasts
    .list()
    .slice(-2)
    .map(({ text }) => text);
  assert.deepEqual(partly, finding('cards_exported_in_part', { name: 'Idea.txt', count: 1 }));
  assert.deepEqual(wholly, finding('project_exported', { name: 'Idea.txt' }));
});
