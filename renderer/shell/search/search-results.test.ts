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
  const canvases = { p: { canvases: [{ canvasId: 'c', displayName: 'Harbour at dawn' }] } as CanvasList };
  const node = (id: string, title: string, text: string) => ({
    id,
    type: 'text',
    position: { x: 0, y: 0 },
    size: { width: 1, height: 1 },
    data: { title, text },
  });
  const nodes = [node('n', 'Scene', `${'long '.repeat(30)}the harbour wakes`), node('m', 'Other', '')];
  const titleOf = ({ data }: CanvasNode) => String(data.title);
  const found = searchWorkspace(' HARBOUR', { projects, canvases, nodes, titleOf });
  assert.deepEqual(
    found.map(({ key }) => key),
    ['p c', 'p', 'n'],
  );
  assert.match(found[2]!.detail, /^….*the harbour wakes$/);
  assert.deepEqual(searchWorkspace('  ', { projects, canvases, nodes, titleOf }), []);
});
