// The folders of the projects and of the asset center. Moves that were planned happen here, before anything opens them.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { failureOf } from '../../config/contracts/failure.ts';
import { hasMessage, messageFor } from '../../config/contracts/messages/message-for.ts';
import type { Sentence } from '../../config/contracts/messages/message-table.ts';
import { assetCenterRoot, ensureStorageRoot, resolveDesktopProjectRoot } from '../app/application-folders.ts';
import { languageOf, type Speaking, saidOver } from '../app/dialog-texts.ts';
import type { DesktopRuntime } from '../runtime/desktop-runtime.ts';
import { createStorageMigrationAuthority, type StorageMigrationAuthority } from './storage-authority.ts';
import { type StorageOutcome, stagingFolder } from './storage-migration.ts';

/**
 * Settles where the projects and the asset center lie, and hands each folder back as a root
 * together with the migration authority that looks after it. For a normal start, a planned move is
 * applied first, and its root is given out only after that move has settled and the folder has
 * been ensured. The two folders keep separate journals and go through the same steps one after the
 * other. What happened to a move is told in dialogs whose answers hold nothing up. A temporary run
 * gets the same pair of folders inside one given folder, without applying a move or telling
 * anything.
 */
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
  reader: Speaking,
): Promise<StorageFolders> {
  const { app } = runtime;
  const documents = app.path('documents');
  const journal = (name: string) => join(app.path('userData'), name);
  const projects = createStorageMigrationAuthority({
    journalPath: journal('storage-migration.json'),
    kind: 'projects',
  });
  // No kind is given here. In the storage worker, only a request of the kind 'projects' gets a
  // relocator for the paths inside projects.
  const assets = createStorageMigrationAuthority({ journalPath: journal('asset-center-migration.json') });
  const open = async (migration: StorageMigrationAuthority, usual: string, name: Sentence) => {
    const notices = createNotices(runtime, reader, saidOver(reader, name));
    return { root: await ensureStorageRoot(await applied(migration, usual, notices)), migration };
  };
  // The awaits in this object run in order, so the asset center begins to move only once the
  // projects folder is open. If opening the projects throws, the asset center is not touched.
  return {
    projects: await open(projects, resolveDesktopProjectRoot(args, documents), [
      '项目文件夹',
      'the projects folder',
    ]),
    assetCenter: await open(assets, assetCenterRoot(documents), ['素材中心', 'the asset center']),
  };
}

/** For a run that leaves the user's own folders alone, and moves nothing. */
export async function openTemporaryFolders(folder: string): Promise<StorageFolders> {
  // Each journal lies beside its folder: the name 'projects' gives the folder `projects` and the
  // journal `projects.json`. Spreading an undefined kind adds nothing, so the asset center's
  // options have no such property at all.
  const open = async (name: string, kind?: 'projects') => ({
    root: await ensureStorageRoot(join(folder, name)),
    migration: createStorageMigrationAuthority({
      journalPath: join(folder, `${name}.json`),
      ...(kind && { kind }),
    }),
  });
  return { projects: await open('projects', 'projects'), assetCenter: await open('asset-center') };
}

async function applied(
  migration: StorageMigrationAuthority,
  usual: string,
  notices: ReturnType<typeof createNotices>,
): Promise<string> {
  // Read before the move is applied, because the checks below compare this state with the outcome:
  // 'failed' before and 'complete' now means that the new place is back, and damaged projects are
  // told only if the paths had not been rebased already.
  const { status, source, target, projectPathsRebased: wasRebased } = migration.status();
  // Taken before the move begins, so that a failure stamped during this attempt counts as new.
  // With a start at 1000, a failedAt of 1200 is told, while one of 900 from an earlier start is
  // not told again.
  const startedAt = Date.now();
  const moving = migration.applyPendingAsync(usual);
  // The timer resolves to 'slow' after half a second and cancels nothing. A move done in 120 ms
  // wins the race with its outcome, so no notice flashes up; after 500 ms the string wins, and the
  // same promise is awaited further down.
  const isSlow =
    status === 'pending' && (await Promise.race([moving, sleep(PATIENCE_MS, 'slow')])) === 'slow';
  if (isSlow) notices.moving(`${source}`, `${target}`, moving);
  const outcome = await moving;
  if (outcome.status === 'failed' && isNews(outcome, startedAt)) {
    console.warn(`[desktop] the storage folder did not move: ${outcome.error}`);
    notices.failed(outcome);
  }
  if (status === 'failed' && outcome.status === 'complete') notices.isBack(outcome);
  if (outcome.status === 'complete' && !wasRebased) notices.damaged(outcome);
  // A failed move does not stop the start: its outcome also names a root in use, and that is the
  // one opened.
  return outcome.activeRoot;
}

/** A damaged journal is news at each start: the projects may lie somewhere else. */
const isNews = ({ failedAt = 0, recoveredAt = 0, relocationError }: StorageOutcome, startedAt: number) =>
  Math.max(failedAt, recoveredAt) >= startedAt || relocationError !== undefined;

/** What the user reads of the moves of one folder; nobody waits for an answer. */
function createNotices(
  { app, dialogs }: Pick<DesktopRuntime, 'app' | 'dialogs'>,
  reader: Speaking,
  folder: string,
) {
  const said = (zh: string, en: string) => saidOver(reader, [zh, en]);
  const inUse = (root: string) => said(`正在使用：${root}`, `In use: ${root}`);
  function tell(type: 'warning' | 'folder', title: string, lines: readonly string[]): void {
    if (!app.hasDisplay) return;
    const buttons = [said('知道了', 'OK')];
    const box = { type, title, message: title, detail: lines.join('\n'), buttons };
    // The single button is both the default and the cancel choice. The promise is not awaited, so
    // its rejection is swallowed here; otherwise a dialog that fails would become an unhandled
    // rejection.
    dialogs.message(null, { ...box, defaultId: 0, cancelId: 0 }).catch(() => {});
  }
  return {
    moving(source: string, target: string, until: Promise<unknown>): void {
      if (!app.hasDisplay) return;
      const title = said(`正在移动${folder}`, `Moving ${folder}`);
      const detail = said(
        `从 ${source}\n到 ${target}\n\n完成后 Fabrio 会自动打开。文件较多时需要一些时间，请不要关闭电脑。`,
        `From ${source}\nTo ${target}\n\nFabrio opens by itself afterwards. Many files take a while: please don’t turn the computer off.`,
      );
      dialogs.notice({ title, message: title, detail }, until).catch(() => {});
    },
    failed(outcome: StorageOutcome): void {
      const { activeRoot, target, error } = outcome;
      const failed = failureOf(error);
      // An error with a known message is told in the reader's language; any other is shown as its
      // raw text.
      const reason = hasMessage(failed) ? messageFor(failed, languageOf(reader)) : error;
      const lines = [
        inUse(activeRoot),
        said(`新位置：${target ?? '未知'}`, `New place: ${target ?? 'unknown'}`),
        said(`原因：${reason}`, `Reason: ${reason}`),
      ];
      const copy = stagingFolder(outcome);
      // The copy is mentioned only if it is on the disk, so nobody is sent to delete a folder that
      // isn't there.
      if (existsSync(copy)) {
        lines.push('', said(`未完成的副本可以删除：${copy}`, `This unfinished copy may be deleted: ${copy}`));
      }
      tell('warning', said(`${folder}没有使用新位置`, `The new place of ${folder} is not in use`), lines);
    },
    damaged({ activeRoot, source, damagedProjects = [] }: StorageOutcome): void {
      if (damagedProjects.length === 0) return;
      tell('warning', said('有项目已损坏，无法打开', 'Some projects are damaged and can’t be opened'), [
        ...damagedProjects,
        '',
        said(
          `它们已原样复制到 ${activeRoot}，原文件仍在 ${source}。`,
          `They were copied to ${activeRoot} as they are. Their originals are still in ${source}.`,
        ),
      ]);
    },
    /** What was done while the disk was away is in the old folder, and nobody would look for it there. */
    isBack({ activeRoot, source }: StorageOutcome): void {
      const hint = said(
        `找不到它时使用的是原文件夹，那时的修改仍在那里：${source}`,
        `While it could not be found the former folder was in use, and what you changed then is still there: ${source}`,
      );
      tell('folder', said(`${folder}已回到新位置`, `The new place of ${folder} is in use again`), [
        inUse(activeRoot),
        '',
        hint,
      ]);
    },
  };
}
