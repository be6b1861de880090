// Whether somebody else than its user may have written in a project: whoever it came from, or a paired phone. What its cards have
// ComfyUI run is then read before it runs for the first time.
import { PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import { optionalNames } from '../../files/optional-file.ts';
import { type OwnMarks, openOwnMarks } from '../../files/own-marks.ts';
import { persist } from '../database/database-image.ts';
import { readMeta, writeMeta } from '../database/meta-table.ts';
import type { ProjectStore } from './project-store.ts';

const KEY = 'other_writers';
export const OWN_PROJECTS = 'own-projects';

const isNoted = ({ image }: ProjectStore): boolean => readMeta(image.db, KEY) === '1';

export const hasOtherWriters = (store: ProjectStore): boolean =>
  isNoted(store) || !marksOf(store.projectsRoot).has(store.projectId);

export function noteOtherWriter(store: ProjectStore): void {
  if (isNoted(store)) return;
  writeMeta(store.image.db, KEY, '1');
  persist(store);
}

/** Of the projects that were begun here. */
const marksOf = (projectsRoot: string): OwnMarks =>
  openOwnMarks(OWN_PROJECTS, projectsRoot, () =>
    optionalNames(projectsRoot).filter((name) => PROJECT_ID.test(name)),
  );

/** Called first: those that are there before anybody has kept marks count as begun here. */
export const markPresentProjects = (projectsRoot: string): void => void marksOf(projectsRoot);

export const markBegunHere = (projectsRoot: string, projectId: string): void =>
  marksOf(projectsRoot).add(projectId);

export const forgetMark = (projectsRoot: string, projectId: string): void =>
  marksOf(projectsRoot).forget(projectId);

export function moveMark(projectsRoot: string, projectId: string, nextProjectId: string): void {
  const marks = marksOf(projectsRoot);
  if (marks.has(projectId)) marks.add(nextProjectId);
  marks.forget(projectId);
}
