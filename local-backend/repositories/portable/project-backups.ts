// The backup of a project: its project file under a name that never changes, so that each backup replaces the last.
import { randomUUID } from 'node:crypto';
import { closeSync, existsSync, lstatSync, mkdirSync, openSync, realpathSync, rmSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { hasControlCharacter, listOf, objectOf, parsedJson } from '../../../config/contracts/json-values.ts';
import type { BackupDirectory, ProjectBackup } from '../../../config/contracts/project-answers.ts';
import { replaceFileSync } from '../../files/atomic-file.ts';
import { errorCode } from '../../files/error-code.ts';
import { optionalBytes } from '../../files/optional-file.ts';
import { isFile } from '../../files/path-facts.ts';
import { DATABASE_NAME } from '../database/database-image.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { exportProjectFile, type ProjectExportOptions } from './project-export.ts';

/** Why a project can't be read now. */
const PROJECT_FAILURES: Readonly<Record<string, string>> = {
  project_file_revision_conflict: 'project_backup_outdated',
  project_file_canvas_transition_pending: 'project_backup_canvas_changing',
};

/** What is wrong with the folder, by the system's own code. */
const FOLDER_FAILURES: Readonly<Record<string, string>> = {
  ENOENT: 'project_backup_directory_missing',
  EACCES: 'project_backup_directory_read_only',
  EPERM: 'project_backup_directory_read_only',
  ENOSPC: 'project_backup_disk_full',
};

const USUAL_FOLDER = 'backups';

/** Media stay in the project. */
export function saveProjectBackup(
  store: ProjectStore,
  options: ProjectExportOptions & { directory?: unknown } = {},
): ProjectBackup {
  const { directory } = resolveBackupDirectory(options.directory, store);
  const exporting = () => exportProjectFile(store, options);
  const { content, fileName: _, ...exported } = namingFailures(exporting, PROJECT_FAILURES);
  return namingFailures(() => {
    const fileName = backupName(store.projectId);
    const filePath = join(directory, fileName);
    const found = lstatSync(filePath, { throwIfNoEntry: false });
    if (found && !found.isFile()) throw failure('project_backup_name_taken');
    replaceFileSync(filePath, content, join(directory, `.${fileName}.${randomUUID()}.tmp`));
    return { ...exported, directory, filePath, fileName };
  });
}

const backupName = (projectId: string) => `${projectId}-latest.fbos`;

/** A conversation that was deleted leaves the project's own backup as well; all else in it stays. */
export function forgetInBackup({ projectId, projectDirectory }: ProjectStore, conversationId: string): void {
  const path = join(projectDirectory, USUAL_FOLDER, backupName(projectId));
  const file = parsedJson(optionalBytes(path)?.toString('utf8') ?? '');
  const summaries = listOf(objectOf(file).chatSummaries);
  const chatSummaries = summaries.filter((summary) => objectOf(summary).id !== conversationId);
  if (chatSummaries.length === summaries.length) return;
  replaceFileSync(path, JSON.stringify({ ...objectOf(file), chatSummaries }));
}

/** Where backups of a project go. Without a choice, into the project itself; its folder is named once there is a project. */
export function resolveBackupDirectory(
  chosen: unknown,
  { projectsRoot, projectDirectory }: { projectsRoot: string; projectDirectory?: string },
): BackupDirectory {
  if (chosen !== undefined && typeof chosen !== 'string') throw failure('project_backup_directory_invalid');
  const directory = chosen?.trim() ?? '';
  const isDefault = directory === '' || isOwnFolder(directory, projectsRoot);
  if (isDefault && projectDirectory === undefined) return { ok: true, directory: '', isDefault };
  if (!isDefault && (!isAbsolute(directory) || hasControlCharacter(directory))) {
    throw failure('project_backup_directory_incomplete');
  }
  const path = isDefault ? join(projectDirectory!, USUAL_FOLDER) : resolve(directory);
  return namingFailures(() => {
    if (isDefault) mkdirSync(path, { recursive: true });
    if (!lstatSync(path).isDirectory()) throw failure('project_backup_directory_not_plain');
    const real = realpathSync(path);
    requireWritable(real);
    return { ok: true, directory: real, isDefault };
  });
}

/**
 * The choice is one for all projects. An earlier version stored the usual folder of the project that was open as if it had been
 * chosen: the backups of the others would go with that project when it is deleted, and have no place once it is.
 */
function isOwnFolder(directory: string, projectsRoot: string): boolean {
  const project = dirname(directory);
  if (!isAbsolute(directory) || basename(directory) !== USUAL_FOLDER) return false;
  return realPath(dirname(project)) === realPath(projectsRoot) || isFile(join(project, DATABASE_NAME));
}

const realPath = (path: string) => (existsSync(path) ? realpathSync(path) : path);

function requireWritable(directory: string): void {
  const probe = join(directory, `.fbos-write-check-${randomUUID()}`);
  closeSync(openSync(probe, 'wx'));
  rmSync(probe);
}

function namingFailures<Answer>(work: () => Answer, names = FOLDER_FAILURES): Answer {
  try {
    return work();
  } catch (error) {
    const reason = failureOf(error);
    const code = names[errorCode(error) ?? ''] ?? names[reason.code];
    throw code
      ? failure(code, {}, { cause: error })
      : failure('project_backup_failed', { reason }, { cause: error });
  }
}
