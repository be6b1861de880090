// The backup of a project: its project file under a name that never changes, so that each backup replaces the last. What another
// project of that name has saved there stays: every installation calls its first project alike.
import { randomUUID } from 'node:crypto';
import {
  closeSync,
  existsSync,
  lstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  realpathSync,
  rmSync,
} from 'node:fs';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { hasControlCharacter, listOf, objectOf, parsedJson } from '../../../config/contracts/json-values.ts';
import type { BackupDirectory, ProjectBackup } from '../../../config/contracts/project-answers.ts';
import { replaceFileSync } from '../../files/atomic-file.ts';
import { passesLink } from '../../files/contained-path.ts';
import { errorCode } from '../../files/error-code.ts';
import { optionalNames } from '../../files/optional-file.ts';
import { isFile } from '../../files/path-facts.ts';
import { DATABASE_NAME } from '../database/database-image.ts';
import { signedFile, writersOfFile } from '../projects/own-signature.ts';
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
    const fileName = freeName(directory, store.projectId, content);
    const filePath = join(directory, fileName);
    replaceFileSync(filePath, content, join(directory, `.${fileName}.${randomUUID()}.tmp`));
    return { ...exported, directory, filePath, fileName };
  });
}

const BACKUP = /-(?:latest(?:-\d+)?|before-phone-[\d-]+)\.fbos$/;
const BEFORE_PHONE = /-before-phone-(\d+)-(\d+)-(\d+)-(\d+)-(\d+)\.fbos$/;
const [MINUTE, HOUR, DAY] = [60_000, 3600_000, 24 * 3600_000];
/** How old a copy is, and in what time it is the only one. */
const KEPT = [
  [2 * HOUR, 10 * MINUTE],
  [DAY, HOUR],
  [30 * DAY, DAY],
] as const;
/** Projects larger than a project file may be, and since when: none of them is written out for each letter that is typed on a phone. */
const tooLarge = new Map<string, number>();

/** The first name under which no other project lies: one without a single card of this one's. */
function freeName(directory: string, projectId: string, content: string): string {
  const own = new Set(cardsIn(content));
  for (let count = 1; ; count += 1) {
    const name = `${projectId}-latest${count === 1 ? '' : `-${count}`}.fbos`;
    const path = join(directory, name);
    const found = lstatSync(path, { throwIfNoEntry: false });
    if (!found) return name;
    if (!found.isFile()) throw failure('project_backup_name_taken');
    const cards = cardsIn(readFileSync(path, 'utf8'));
    if (cards.length === 0 || cards.some((id) => own.has(id))) return name;
  }
}

function cardsIn(content: string): unknown[] {
  const { document, canvases } = objectOf(parsedJson(content));
  const documents = [document, ...listOf(canvases).map((canvas) => objectOf(canvas).document)];
  return documents.flatMap((each) => listOf(objectOf(each).nodes).map((node) => objectOf(node).id));
}

/**
 * Before a phone changes anything, once in ten minutes: who has found it may take out whatever he likes, and the steps of undo end.
 * Of earlier copies fewer and fewer stay, for a month. No number of changes pushes one out.
 */
export function backUpBeforePhone(store: ProjectStore, now = Date.now()): void {
  const { projectDirectory, projectId } = store;
  const folder = join(projectDirectory, USUAL_FOLDER);
  const begun = now - (now % KEPT[0][1]);
  if (tooLarge.get(projectDirectory) === begun || passesLink(projectDirectory, folder)) return;
  const copies = optionalNames(folder)
    .flatMap((name) => {
      const [year = 0, month = 0, ...rest] = BEFORE_PHONE.exec(name)?.slice(1).map(Number) ?? [];
      return year > 0 ? { name, time: new Date(year, month - 1, ...rest).getTime() } : [];
    })
    .sort((one, other) => one.time - other.time);
  if (copies.some(({ time }) => time === begun)) return;
  try {
    const { content } = exportProjectFile(store);
    const at = new Date(begun);
    const parts = [at.getFullYear(), at.getMonth() + 1, at.getDate(), at.getHours(), at.getMinutes()];
    const when = parts.map((part) => String(part).padStart(2, '0')).join('-');
    mkdirSync(folder, { recursive: true });
    const path = join(folder, `${projectId}-before-phone-${when}.fbos`);
    replaceFileSync(path, content, join(folder, `.${randomUUID()}.tmp`));
    const held = new Set<string>();
    for (const { name, time } of copies) {
      const [, only] = KEPT.find(([age]) => now - time < age) ?? [];
      const within = only && `${only}: ${Math.floor(time / only)}`;
      if (!within || held.has(within)) rmSync(join(folder, name));
      else held.add(within);
    }
  } catch (error) {
    // What is done on the phone is stored all the same.
    if (failureOf(error).code === 'project_file_size_invalid') tooLarge.set(projectDirectory, begun);
    console.error('PROJECT_BACKUP_BEFORE_PHONE_FAILED', projectId, error);
  }
}

/** A conversation that was deleted leaves the project's own backups as well; all else in them stays. */
export function forgetInBackups({ projectDirectory }: ProjectStore, conversationId: string): void {
  const folder = join(projectDirectory, USUAL_FOLDER);
  // Somebody's project may bring a link to those of others.
  if (passesLink(projectDirectory, folder)) return;
  for (const name of optionalNames(folder).filter((each) => BACKUP.test(each))) {
    const path = join(folder, name);
    const text = readFileSync(path, 'utf8');
    const { writtenHere: _, ...file } = objectOf(parsedJson(text));
    const summaries = listOf(file.chatSummaries);
    const chatSummaries = summaries.filter((summary) => objectOf(summary).id !== conversationId);
    if (chatSummaries.length < summaries.length)
      replaceFileSync(path, signedFile(writersOfFile(text), JSON.stringify({ ...file, chatSummaries })));
  }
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
