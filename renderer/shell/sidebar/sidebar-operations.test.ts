import assert from 'node:assert/strict';
import { test } from 'node:test';
import { messageOf } from '../../../config/contracts/failure.ts';
import { pageAlerts } from '../../ui/notices/alerts.ts';
import type { Workspace } from '../workspace.ts';
import { createSidebarOperations } from './sidebar-operations.ts';

test('whoever wants to see a new archive is told when its folder can’t be opened', async () => {
  const told: string[] = [];
  const workspace = {
    catalog: { archiveProject: async () => ({ archivePath: '/archives/film' }) },
    backend: () => ({ revealPath: async () => ({ ok: false, error: 'path_reveal_unavailable' }) }),
  };
  const { handleArchiveProject } = createSidebarOperations(
    workspace as unknown as Workspace,
    async (label, action) => {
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
  while (!pageAlerts.current()) await new Promise((resolve) => setTimeout(resolve));
  pageAlerts.current()!.settle(true);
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
  assert.deepEqual(opened, ['film']);
  whileDeleting = () => {
    shown = { projectId: 'letters', canvasId: 'letters' };
  };
  await handleDeleteCanvas({ projectId: 'film' }, 'film-c1');
  assert.deepEqual(opened, ['film']);
});
