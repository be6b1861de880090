// Whether somebody else than its user may have written in a project: whoever it came from, or a paired phone. What its cards have
// ComfyUI run is then read before it runs for the first time. An agent counts, too: what it has read may have told it what to write.
import { persist } from '../database/database-image.ts';
import { readMeta, writeMeta } from '../database/meta-table.ts';
import { OTHER_WRITERS, type Writers } from './own-signature.ts';
import type { ProjectStore } from './project-store.ts';

const notedIn = ({ image }: ProjectStore) => readMeta(image.db, OTHER_WRITERS) as Writers | undefined;

/** Agents don't count for what they ask about before they write it. */
export function hasOtherWriters(store: ProjectStore, { besideAgents = false } = {}): boolean {
  const noted = notedIn(store);
  return noted !== undefined && !(besideAgents && noted === 'agent');
}

/** Of other people: its user's own agent and phone are none. */
export const holdsWordsOfOthers = (store: ProjectStore): boolean => notedIn(store) === '1';

export function noteOtherWriter(store: ProjectStore, writers: Writers = '1'): void {
  const noted = notedIn(store);
  if (noted === '1' || noted === writers || (noted && writers === 'agent')) return;
  writeMeta(store.image.db, OTHER_WRITERS, writers);
  persist(store);
}

/** What stands in `source` stands in `store` from now on. */
export function noteWritersOf(store: ProjectStore, source: ProjectStore): void {
  const writers = notedIn(source);
  if (writers) noteOtherWriter(store, writers);
}
