// What helps when something is wrong: the reports of this application, and its documentation.
import { existsSync } from 'node:fs';
import { mkdir, readdir, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import type { CrashRecoveryManager } from '../../release/crashes/crash-recovery.ts';
import type { DesktopRuntime, IpcRegistry } from '../../runtime/desktop-runtime.ts';
import { saidOver } from '../dialog-texts.ts';

/**
 * Opens and exports the runtime diagnostics, and opens the documentation and the system's
 * notification settings. Both diagnostics channels get their folder from `diagnosticsFolder`,
 * which creates it when absent, so they work before anything was logged. An export asks for the
 * place first, then gathers the file list and crash records, and writes the report last.
 */
export interface SupportIpcCollaborators {
  ipc: Pick<IpcRegistry, 'handle'>;
  app: Pick<DesktopRuntime['app'], 'path' | 'version'>;
  dialogs: Pick<DesktopRuntime['dialogs'], 'saveFile'>;
  shell: Pick<DesktopRuntime['shell'], 'openPath' | 'openNotificationSettings'>;
  crashRecovery: Pick<CrashRecoveryManager, 'status' | 'listIncidents'>;
}

const MOST_FILES = 100;
const MOST_INCIDENTS = 20;

export function registerDesktopSupportIpc(collaborators: SupportIpcCollaborators): void {
  const { ipc, app, dialogs, shell, crashRecovery } = collaborators;
  // A failure to open becomes an error whose message is the given code, with the original kept as
  // its cause.
  const opened = async (path: string, code: string) => {
    await shell.openPath(path).catch((cause) => {
      throw new Error(code, { cause });
    });
    return { opened: true };
  };
  async function diagnosticsFolder(): Promise<string> {
    const folder = join(app.path('userData'), 'runtime-diagnostics');
    // With `recursive`, a folder that exists already is no error.
    await mkdir(folder, { recursive: true });
    return folder;
  }

  ipc.handle(CHANNELS.openRuntimeDiagnosticsFolder, async () =>
    opened(await diagnosticsFolder(), 'diagnostics_folder_open_failed'),
  );
  ipc.handle(CHANNELS.exportRuntimeDiagnostics, async ({ window }) => {
    const generatedAt = new Date().toISOString();
    // A destroyed window can't carry a dialog, so null is passed in its place. The suggested name
    // takes the first ten characters of the ISO time, the year, month and day in UTC.
    const filePath = await dialogs.saveFile(window.destroyed ? null : window, {
      title: saidOver(window, ['导出诊断信息', 'Export diagnostics']),
      path: join(app.path('documents'), `fabrio-diagnostics-${generatedAt.slice(0, 10)}.json`),
      filters: [{ name: 'JSON', extensions: ['json'] }],
    });
    // A dismissed dialog ends here, before any folder is created or read.
    if (!filePath) return { exported: false };
    const report = {
      schema: 'fabrio.runtime-diagnostics.v2',
      generatedAt,
      appVersion: app.version,
      platform: process.platform,
      files: await listFiles(await diagnosticsFolder()),
      crashRecovery: crashRecovery.status(),
      recentCrashIncidents: crashRecovery.listIncidents(MOST_INCIDENTS),
    };
    await writeFile(filePath, JSON.stringify(report, null, 2));
    return { exported: true, filePath };
  });
  ipc.handle(CHANNELS.openLocalDocumentation, async () => {
    // The first path that exists wins, so the readme goes before the `docs` folder.
    const found = ['README.md', 'docs'].map((name) => join(app.path('app'), name)).find(existsSync);
    if (!found) throw new Error('documentation_unavailable');
    return opened(found, 'documentation_open_failed');
  });
  ipc.handle(CHANNELS.openSystemNotificationSettings, async () => ({
    opened: await shell.openNotificationSettings(),
  }));
}

/** Names, sizes and times; what the files hold stays on this machine. */
async function listFiles(folder: string) {
  const entries = await readdir(folder, { withFileTypes: true });
  // Folders are dropped before the cut, so they don't use up places. The cut keeps the end of the
  // list in the order `readdir` gave: of 130 files, the first 30 are left out.
  const files = entries.filter((entry) => entry.isFile()).slice(-MOST_FILES);
  return Promise.all(
    files.map(async ({ name }) => {
      // One failing `stat` rejects the whole list and with it the export, before the report is
      // written.
      const { size: bytes, mtime } = await stat(join(folder, name));
      return { name, bytes, modifiedAt: mtime.toISOString() };
    }),
  );
}
