// The unfinished tasks of one process on disk: what the next one finds when this one was killed.
import { mkdirSync, readFileSync, renameSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isNonEmptyText, isObject, objectOf, textOf } from '../../config/contracts/json-values.ts';
import type {
  LocalInferenceSnapshot,
  LocalInferenceTask,
} from '../../config/contracts/models/inference-activity.ts';
import { placeFileSync } from '../files/atomic-file.ts';
import { errorCode } from '../files/error-code.ts';
import { isUnfinished } from './inference-task.ts';

export function inferenceJournalFile(root: string, owner: string): string {
  return join(root, '.quillion', 'local-inference-activity', `${owner}.json`);
}

export function writeInferenceJournal(
  file: string,
  instanceId: string,
  tasks: Iterable<LocalInferenceTask>,
): void {
  const unfinished = [...tasks].filter(isUnfinished).map(({ cancel: _, ...task }) => task);
  const text = JSON.stringify({ instanceId, observedAt: Date.now(), tasks: unfinished });
  mkdirSync(dirname(file), { recursive: true });
  placeFileSync(file, text, `${file}.${process.pid}.tmp`);
}

/** What an earlier process was at work on. A file that can't be read fails; none at all is an empty one. */
export function unfinishedInJournal(file: string): LocalInferenceTask[] {
  let saved: unknown;
  try {
    saved = JSON.parse(readFileSync(file, 'utf8'));
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return [];
    throw new Error('local_inference_journal_unreadable', { cause: error });
  }
  return tasksOf(saved).filter((task) => isNonEmptyText(task.taskId) && isUnfinished(task));
}

const tasksOf = (saved: unknown): LocalInferenceTask[] => {
  const { tasks } = objectOf(saved);
  return Array.isArray(tasks) ? tasks.filter(isObject).map((task) => task as LocalInferenceTask) : [];
};

/** Of another process, which can't be asked. */
export function readLocalInferenceJournal(root: string, owner: string): LocalInferenceSnapshot | null {
  try {
    const saved = objectOf(JSON.parse(readFileSync(inferenceJournalFile(root, owner), 'utf8')));
    if (!isNonEmptyText(saved.instanceId) || !Array.isArray(saved.tasks)) return null;
    const tasks = tasksOf(saved).map((task) => ({
      ...task,
      cancel: undefined,
      status: 'outcome-unknown',
      observationLost: true,
      canCancel: false,
    }));
    return { instanceId: textOf(saved.instanceId), observedAt: Number(saved.observedAt), tasks };
  } catch {
    return null;
  }
}

/** Takes up the journal of an earlier process. A damaged one is kept aside: it is no reason not to start. */
export function openInferenceJournal(
  activity: { configure(root: string, owner: string): void },
  root: string,
  owner: string,
): void {
  try {
    activity.configure(root, owner);
  } catch (error) {
    const file = inferenceJournalFile(root, owner);
    console.error('[local-inference] the list of running tasks can’t be read and was kept aside:', error);
    try {
      renameSync(file, file.replace(/\.json$/, `.damaged-${Date.now()}.json`));
    } catch {
      // The next change replaces it.
    }
  }
}
