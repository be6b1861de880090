/*
 * Checks the export of diagnostics against a real temporary folder, with the dialogs, shell and
 * crash recovery replaced by stubs. Registration puts the handlers into a map, from which the test
 * takes the export and calls it twice: once with the dialog dismissed, once with a path. The
 * report is then read back from disk.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { IpcRegistry, Sender } from '../../runtime/desktop-runtime.ts';
import { registerDesktopSupportIpc } from './support-ipc.ts';

test('the report names the files of diagnostics, not what they hold', async () => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-support-'));
  const folder = join(root, 'runtime-diagnostics');
  // A folder among the diagnostics, which the report must leave out: `others` has to be empty
  // further down.
  mkdirSync(join(folder, 'crashes'), { recursive: true });
  // Sixteen characters of one byte each, hence the 16 expected as the size.
  writeFileSync(join(folder, 'comfyui.log'), 'token=top-secret');
  const handlers = new Map<string, (sender: Sender) => Promise<{ exported: boolean; filePath?: string }>>();
  // Taken in order by the save dialog: null for the first export, the path for the second.
  const answers = [null, join(root, 'report.json')];
  registerDesktopSupportIpc({
    ipc: { handle: (channel: string, handler: never) => handlers.set(channel, handler) } as unknown as Pick<
      IpcRegistry,
      'handle'
    >,
    app: { path: () => root, version: '1.2.3' },
    dialogs: { saveFile: async () => answers.shift()! },
    shell: { openPath: async () => {}, openNotificationSettings: async () => false },
    crashRecovery: { status: () => ({}) as never, listIncidents: () => [] },
  });
  const exported = handlers.get('diagnostics:export')!;
  const sender = { window: { destroyed: false } } as Sender;
  assert.deepEqual(await exported(sender), { exported: false });
  const { filePath } = await exported(sender);
  const text = readFileSync(filePath!, 'utf8');
  const [file, ...others] = JSON.parse(text).files;
  assert.deepEqual([file.name, file.bytes, others], ['comfyui.log', 16, []]);
  assert.equal(text.includes('top-secret'), false);
  rmSync(root, { recursive: true });
});
