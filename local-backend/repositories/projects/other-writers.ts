// Whether somebody else than its user may have written in a project: whoever it came from, or a paired phone. What its cards have
// ComfyUI run is then read before it runs for the first time. An agent counts, too: what it has read may have told it what to write.
import { PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import { optionalNames } from '../../files/optional-file.ts';
import { type OwnMarks, openOwnMarks } from '../../files/own-marks.ts';
import { persist } from '../database/database-image.ts';
import { readMeta, writeMeta } from '../database/meta-table.ts';
import type { ProjectStore } from './project-store.ts';

const KEY = 'other_writers';
export const OWN_PROJECTS = 'own-projects';

/** Nothing where nobody else has written. Once somebody else has, agents make no difference. */
type Writers = 'agent' | '1';

const notedIn = ({ image }: ProjectStore) => readMeta(image.db, KEY) as Writers | undefined;

export const hasOtherWriters = (store: ProjectStore): boolean =>
  notedIn(store) !== undefined || holdsWordsOfOthers(store);

/** Of other people: its user's own agent is none. */
export const holdsWordsOfOthers = (store: ProjectStore): boolean =>
  notedIn(store) === '1' || !marksOf(store.projectsRoot).has(store.projectId);

export function noteOtherWriter(store: ProjectStore, writers: Writers = '1'): void {
  const noted = notedIn(store);
  if (noted === '1' || noted === writers) return;
  writeMeta(store.image.db, KEY, writers);
  persist(store);
}

/** What stands in `source` stands in `store` from now on. */
export function noteWritersOf(store: ProjectStore, source: ProjectStore): void {
  if (hasOtherWriters(source)) noteOtherWriter(store, holdsWordsOfOthers(source) ? '1' : 'agent');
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
