/*
 * Checks that answers fetched early are handed out once and are not used when outdated. A fake
 * store counts questions and followers and raises its revision on demand, which shows whether an
 * answer was kept or asked for again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import { askAhead } from './asked-ahead.ts';

function openStore() {
  let revision = 1;
  const listeners = new Set<(news: { revision: number }) => void>();
  const asked: string[] = [];
  const answering = (name: string) => async () => {
    asked.push(name);
    // The revision is read when the question is asked, so an early answer keeps the old number
    // after a change.
    return { projectId: 'film', revision };
  };
  const backend = {
    projectList: answering('list'),
    projectCanvasList: answering('canvases'),
    projectOpen: answering('open'),
    onProjectChanged(listener: (news: { revision: number }) => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  } as unknown as LocalBackend;
  const change = () => {
    revision += 1;
    for (const tell of listeners) tell({ revision });
  };
  return { backend, asked, listeners, change };
}

test('what was asked ahead is answered once, and asked anew afterwards', async () => {
  const { backend, asked, listeners } = openStore();
  const { backend: ahead } = askAhead(backend, 'film');
  assert.deepEqual(asked, ['list', 'canvases', 'open']);
  await ahead.projectList();
  await ahead.projectOpen({ projectId: 'film' });
  assert.equal(asked.length, 3);
  // Opening the project ends the following of its changes.
  assert.equal(listeners.size, 0);
  await ahead.projectOpen({ projectId: 'film' });
  assert.equal(asked.length, 4);
});

test('another project is read by itself, and what others change meanwhile is seen', async () => {
  const { backend, change } = openStore();
  const { backend: elsewhere } = askAhead(backend, 'film');
  change();
  // The early answer has revision 1 and the news said 2, so the project is opened again.
  assert.equal((await elsewhere.projectOpen({ projectId: 'film' })).revision, 2);
  const { backend: ahead } = askAhead(backend, 'film');
  change();
  // The other projectId matches no early answer, so this asks directly and gets revision 3.
  assert.equal((await ahead.projectOpen({ projectId: 'other' })).revision, 3);
});
