// Whether somebody else than its user may have written in a project: whoever it came from, or a paired phone. What its cards have
// ComfyUI run is then read before it runs for the first time.
import { persist } from '../database/database-image.ts';
import { readMeta, writeMeta } from '../database/meta-table.ts';
import type { ProjectStore } from './project-store.ts';

const KEY = 'other_writers';

export const hasOtherWriters = ({ image }: ProjectStore): boolean => readMeta(image.db, KEY) === '1';

export function noteOtherWriter(store: ProjectStore): void {
  if (hasOtherWriters(store)) return;
  writeMeta(store.image.db, KEY, '1');
  persist(store);
}
