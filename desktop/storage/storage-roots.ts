// The folders of the projects and of the asset center. Moves that were planned happen here, before anything opens them.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { failureOf } from '../../config/contracts/failure.ts';
import { hasMessage, messageFor } from '../../config/contracts/messages/message-for.ts';
import { assetCenterRoot, ensureStorageRoot, resolveDesktopProjectRoot } from '../app/application-folders.ts';
import type { DesktopRuntime } from '../runtime/desktop-runtime.ts';
import { createStorageMigrationAuthority, type StorageMigrationAuthority } from './storage-authority.ts';
import { type StorageOutcome, stagingFolder } from './storage-migration.ts';

export interface StorageFolder {
  root: string;
  migration: StorageMigrationAuthority;
}

export interface StorageFolders {
  projects: StorageFolder;
  assetCenter: StorageFolder;
}

/** A small folder has moved before anybody could read of it. */
const PATIENCE_MS = 500;

export async function openStorageFolders(
  runtime: Pick<DesktopRuntime, 'app' | 'dialogs'>,
  args: readonly string[],
): Promise<StorageFolders> {
  const { app } = runtime;
  const documents = app.path('documents');
  const journal = (name: string) => join(app.path('userData'), name);
  const projects = createStorageMigrationAuthority({
    journalPath: journal('storage-migration.json'),
    kind: 'projects',
  });
  const assets = createStorageMigrationAuthority({ journalPath: journal('asset-center-migration.json') });
  const open = async (migration: StorageMigrationAuthority, usual: string, label: string) => ({
    root: await ensureStorageRoot(await applied(runtime, migration, usual, label)),
    migration,
  });
  return {
    projects: await open(projects, resolveDesktopProjectRoot(args, documents), '项目文件夹'),
    assetCenter: await open(assets, assetCenterRoot(documents), '素材中心'),
  };
}

async function applied(
  { app, dialogs }: Pick<DesktopRuntime, 'app' | 'dialogs'>,
  migration: StorageMigrationAuthority,
  usual: string,
  label: string,
): Promise<string> {
  const { status, source, target } = migration.status();
  const startedAt = Date.now();
  const moving = migration.applyPendingAsync(usual);
  const isSlow =
    status === 'pending' && (await Promise.race([moving, sleep(PATIENCE_MS, 'slow')])) === 'slow';
  if (isSlow && app.hasDisplay) {
    const title = `正在移动${label}`;
    const detail = `从 ${source}\n到 ${target}\n\n完成后 Fabrio 会自动打开。文件较多时需要一些时间，请不要关闭电脑。`;
    dialogs.notice({ title, message: title, detail }, moving).catch(() => {});
  }
  const outcome = await moving;
  if (outcome.status === 'failed' && isNews(outcome, startedAt)) {
    console.warn(`[desktop] the storage folder did not move: ${outcome.error}`);
    if (app.hasDisplay) tellFailure(dialogs, outcome, label);
  }
  const isBack = status === 'failed' && outcome.status === 'complete';
  if (isBack && app.hasDisplay) tellReturn(dialogs, outcome, label);
  return outcome.activeRoot;
}

/** A damaged journal is news at each start: the projects may lie somewhere else. */
const isNews = ({ failedAt = 0, recoveredAt = 0, relocationError }: StorageOutcome, startedAt: number) =>
  Math.max(failedAt, recoveredAt) >= startedAt || relocationError !== undefined;

type Dialogs = Pick<DesktopRuntime['dialogs'], 'message'>;

function tellFailure(dialogs: Dialogs, outcome: StorageOutcome, label: string): void {
  const { activeRoot, target, error } = outcome;
  const reason = failureOf(error);
  const lines = [
    `正在使用：${activeRoot}`,
    `新位置：${target ?? '未知'}`,
    `原因：${hasMessage(reason) ? messageFor(reason, 'zh') : error}`,
  ];
  const copy = stagingFolder(outcome);
  if (existsSync(copy)) lines.push('', `未完成的副本可以删除：${copy}`);
  tell(dialogs, 'warning', `${label}没有使用新位置`, lines);
}

/** What was done while the disk was away is in the old folder, and nobody would look for it there. */
function tellReturn(dialogs: Dialogs, { activeRoot, source }: StorageOutcome, label: string): void {
  const lines = [`正在使用：${activeRoot}`, '', `找不到它时使用的是原文件夹，那时的修改仍在那里：${source}`];
  tell(dialogs, 'folder', `${label}已回到新位置`, lines);
}

function tell(dialogs: Dialogs, type: 'warning' | 'folder', title: string, lines: readonly string[]): void {
  const box = { type, title, message: title, detail: lines.join('\n'), buttons: ['知道了'] };
  dialogs.message(null, { ...box, defaultId: 0, cancelId: 0 }).catch(() => {});
}
