/*
 * Checks what the sidebar's commands do once their awaited work is over: whether a later failure
 * is reported, and whether the view is left alone if the user moved on meanwhile. Each test builds
 * a workspace with just the members its command touches and a runner of its own, then calls the
 * handler. Hooks run inside the faked backend work change what is open at the moment that matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { messageOf } from '../../../config/contracts/failure.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { pageAlerts } from '../../ui/notices/alerts.ts';
import type { Workspace } from '../workspace.ts';
import { createSidebarOperations } from './sidebar-operations.ts';

test('whoever wants to see a new archive is told when its folder can’t be opened', async () => {
  const told: string[] = [];
  const workspace = {
    catalog: { archiveProject: async () => ({ archivePath: '/archives/film' }) },
    backend: () => testBackend({ revealPath: async () => ({ ok: false, error: 'path_reveal_unavailable' }) }),
  };
  const { handleArchiveProject } = createSidebarOperations(
    workspace as unknown as Workspace,
    async (label, action) => {
      // Turns a rejection into false and notes its label, the behaviour the handler relies on.
      try {
        await action();
        return true;
      } catch (error) {
        told.push(`${label} ${messageOf(error)}`);
        return false;
      }
    },
  );
  const archived = handleArchiveProject('film');
  // The question appears some turns after the call, so the loop yields to the timer queue until
  // one is there to settle.
  while (!pageAlerts.current()) await new Promise((resolve) => setTimeout(resolve));
  pageAlerts.current()!.settle(true);
  // Still true, since the archiving itself worked; only the second command failed.
  assert.equal(await archived, true);
  assert.deepEqual(told, ['打开所在文件夹 path_reveal_unavailable']);
});

test('who went elsewhere while a canvas was deleted stays there', async () => {
  const opened: string[] = [];
  let shown = { projectId: 'film', canvasId: 'film-c1' };
  let whileDeleting = () => {};
  const workspace = {
    directory: { deleteCanvas: async () => whileDeleting() },
    open: { getState: () => ({ canvas: shown }) },
    openCanvas: async (_projectId: string, canvasId: string) => void opened.push(canvasId),
  };
  const { handleDeleteCanvas } = createSidebarOperations(
    workspace as unknown as Workspace,
    async (_label, action) => {
      await action();
      return true;
    },
  );
  await handleDeleteCanvas({ projectId: 'film' }, 'film-c1');
  // The second argument of openCanvas is recorded: after deleting film-c1 the canvas with the
  // project's own id opens.
  assert.deepEqual(opened, ['film']);
  whileDeleting = () => {
    shown = { projectId: 'letters', canvasId: 'letters' };
  };
  await handleDeleteCanvas({ projectId: 'film' }, 'film-c1');
  assert.deepEqual(opened, ['film']);
});

test('who went elsewhere while a canvas was made stays there', async () => {
  const opened: unknown[][] = [];
  const film = { projectId: 'film', canvasId: 'film' };
  let shown = film;
  let whileMaking = () => {};
  const workspace = {
    directory: {
      async createCanvas() {
        whileMaking();
        return 'film-c2';
      },
    },
    open: { getState: () => ({ canvas: shown }) },
    openCanvas: async (...request: unknown[]) => void opened.push(request),
  };
  const { handleCreateCanvas } = createSidebarOperations(
    workspace as unknown as Workspace,
    async (_label, action) => {
      await action();
      return true;
    },
  );
  await handleCreateCanvas({ projectId: 'film' });
  await handleCreateCanvas({ projectId: 'letters' });
  // The third item is the canvas being left, passed on just when it lies in the same project.
  const expected = [
    ['film', 'film-c2', 'film'],
    ['letters', 'film-c2', undefined],
  ];
  assert.deepEqual(opened, expected);
  whileMaking = () => {
    // Changes the same object in place, so comparing object identity alone would miss it.
    film.canvasId = 'film-c1';
  };
  await handleCreateCanvas({ projectId: 'film' });
  whileMaking = () => {
    shown = { projectId: 'letters', canvasId: 'letters' };
  };
  await handleCreateCanvas({ projectId: 'film' });
  assert.deepEqual(opened, expected);
});
