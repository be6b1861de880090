/*
 * Runs project backups over a made-up canvas and a backend whose only operation records what it is
 * asked to write. The tests steer the revision, the failure and the pace of that operation, then
 * compare what was written with what save answers and what the user is told. Backups announce
 * themselves on the global window, so each test puts an event target there and removes it
 * afterwards.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { messageFor } from '../../../config/contracts/messages/message-for.ts';
import { testBackend } from '../../backend/test-backend.ts';
import type { CanvasStore } from '../../model/canvas-store.ts';
import type { SavingSettings } from '../../settings/saving-settings.ts';
import { createProjectBackups } from './project-backups.ts';

/** Those of an open project with an empty canvas. */
function backupsOf(
  projectSaveBackup: (given: unknown) => Promise<object>,
  revision: () => number,
  flushPendingChanges = async () => {},
) {
  const canvas = {
    projectId: 'film',
    // Asks for the revision at each call, so a test can raise it between two backups.
    getState: () => ({ status: 'ready', projectRevision: revision() }),
    getDocument: () => ({ nodes: [], edges: [] }),
    flushPendingChanges,
  } as unknown as CanvasStore;
  const settings: SavingSettings = { autoSave: true, autoSaveDirectory: '', autoSaveIntervalMinutes: 5 };
  return createProjectBackups({
    backend: () => testBackend({ projectSaveBackup }),
    canvas: () => canvas,
    onChange: () => () => {},
    settings: { current: () => settings, change: () => {}, subscribe: () => () => {} },
  });
}

test('a backup is written when the user saves, and by the clock only when something changed', async (t) => {
  // Only the interval is mocked: the turns awaited below are real and let a save that the clock
  // has set off run to its end.
  t.mock.timers.enable({ apis: ['setInterval'] });
  const page = new EventTarget();
  Object.assign(globalThis, { window: page });
  const notices: string[] = [];
  for (const name of ['quillion:save-receipt', 'quillion:held-save-receipt', 'quillion:save-failure']) {
    page.addEventListener(name, (event) =>
      notices.push(messageFor((event as CustomEvent).detail.message, 'zh')),
    );
  }
  let projectRevision = 1;
  let failure: Error | null = null;
  const written: unknown[] = [];
  const saveBackup = async (given: unknown) => {
    if (failure) throw failure;
    written.push(given);
    return { ok: true, projectId: 'film', revision: projectRevision, missingAssetCount: 2 };
  };
  const { start, save } = backupsOf(saveBackup, () => projectRevision);
  t.after(start());
  t.after(() => Reflect.deleteProperty(globalThis, 'window'));
  const minutes = async (count: number) => {
    t.mock.timers.tick(count * 60_000);
    for (let step = 0; step < 5; step += 1) await turn();
  };
  // The first five minutes write revision 1. After the next five, revision, directory and viewport
  // are the same, so save answers true without writing.
  await minutes(5);
  await minutes(5);
  assert.equal(written.length, 1);
  projectRevision = 2;
  await minutes(5);
  assert.equal(written.length, 2);
  // Revision 2 is in a backup already, but a save by the user is written regardless of that.
  assert.equal(await save(), true);
  assert.equal(written.length, 3);
  failure = new Error('project_backup_disk_full');
  assert.equal(await save(), false);
  const without = '；备份未包含 2 项素材文件，请另行保留。';
  // The missing files are told with the first timed backup, left out of the second, and told again
  // when the user saves. A failure gives a notice and the answer false, not a rejection.
  assert.deepEqual(notices, [
    `工程备份已自动保存${without}`,
    '工程备份已自动保存',
    `工程备份已保存${without}`,
    '工程备份保存失败：保存失败：磁盘空间不足，请清理空间或更换保存目录。',
  ]);
});

test('what is written while a backup is under way is in the one that the user asks for meanwhile', async (t) => {
  Object.assign(globalThis, { window: new EventTarget() });
  t.after(() => Reflect.deleteProperty(globalThis, 'window'));
  let projectRevision = 1;
  const written: number[] = [];
  const slow = Promise.withResolvers<void>();
  const saveBackup = async () => {
    written.push(projectRevision);
    await slow.promise;
    // By the time the first call answers, this is 2. The backup goes by the revision it read
    // before calling, 1, and so finds that there is news.
    return { ok: true, projectId: 'film', revision: projectRevision, missingAssetCount: 0 };
  };
  const { save } = backupsOf(saveBackup, () => projectRevision);
  const byClock = save('auto');
  // Lets the timed backup reach the backend with revision 1 before the revision changes.
  await turn();
  projectRevision = 2;
  // Joins the running backup instead of starting a second one beside it. Once that is done, 2 > 1
  // shows something newer, and a further backup is written before this answers.
  const byUser = save();
  slow.resolve();
  assert.deepEqual([await byClock, await byUser], [true, true]);
  assert.deepEqual(written, [1, 2]);
});

test('a backup whose time comes while a card is being moved is written once it is let go', async () => {
  let isMoving = true;
  setTimeout(() => {
    isMoving = false;
  }, 20);
  const written = async () => ({ ok: true, projectId: 'film', revision: 1, missingAssetCount: 0 });
  const { save } = backupsOf(
    written,
    () => 1,
    async () => {
      // Refuses for about 20 ms. Only a timed save goes through betweenGestures; one by the user
      // would be told of the failure and answer false.
      if (isMoving) throw new Error('canvas_in_gesture');
    },
  );
  // The receipt is dispatched on the window before save answers, so without one it couldn't answer
  // true.
  Object.assign(globalThis, { window: new EventTarget() });
  assert.equal(await save('auto'), true);
  Reflect.deleteProperty(globalThis, 'window');
});
