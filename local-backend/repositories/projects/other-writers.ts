// Whether somebody else than its user may have written in a project: whoever it came from, or a paired phone. What its cards have
// ComfyUI run is then read before it runs for the first time.
import { hash, randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import { machineFolder } from '../../files/machine-folder.ts';
import { persist } from '../database/database-image.ts';
import { readMeta, writeMeta } from '../database/meta-table.ts';
import type { ProjectStore } from './project-store.ts';

const KEY = 'other_writers';

const isNoted = ({ image }: ProjectStore): boolean => readMeta(image.db, KEY) === '1';

export const hasOtherWriters = (store: ProjectStore): boolean => isNoted(store) || !wasBegunHere(store);

export function noteOtherWriter(store: ProjectStore): void {
  if (isNoted(store)) return;
  writeMeta(store.image.db, KEY, '1');
  persist(store);
}

/** With an empty file for each project that was begun here. Whoever hands over a whole folder has written all that is in it. */
export const marksOf = (projectsRoot: string): string =>
  join(machineFolder(), 'own-projects', hash('sha256', projectsRoot));

function wasBegunHere({ projectsRoot, projectId }: ProjectStore): boolean {
  const marks = marksOf(projectsRoot);
  return !existsSync(marks) || existsSync(join(marks, projectId));
}

/** Those that were there before anybody kept marks count as begun here. */
export function markPresentProjects(projectsRoot: string): void {
  const marks = marksOf(projectsRoot);
  if (existsSync(marks)) return;
  const unfinished = `${marks}-${randomUUID()}`;
  try {
    mkdirSync(unfinished, { recursive: true, mode: 0o700 });
    const present = existsSync(projectsRoot) ? readdirSync(projectsRoot) : [];
    for (const name of present) if (PROJECT_ID.test(name)) writeFileSync(join(unfinished, name), '');
    renameSync(unfinished, marks);
  } catch {
    // Another process was first, or nothing can be noted here.
    rmSync(unfinished, { recursive: true, force: true });
  }
}

export function markBegunHere(projectsRoot: string, projectId: string): void {
  try {
    writeFileSync(join(marksOf(projectsRoot), projectId), '');
  } catch (error) {
    // Then its user is asked once more than he would have to be.
    console.error('[projects] a new project could not be noted', error);
  }
}

/** Whatever gets its id later is another project. */
export function forgetMark(projectsRoot: string, projectId: string): void {
  rmSync(join(marksOf(projectsRoot), projectId), { force: true });
}

export function moveMark(projectsRoot: string, projectId: string, nextProjectId: string): void {
  if (!existsSync(join(marksOf(projectsRoot), projectId))) return;
  markBegunHere(projectsRoot, nextProjectId);
  forgetMark(projectsRoot, projectId);
}
