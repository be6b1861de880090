import { randomUUID } from '../../config/contracts/values/random-uuid.ts';

export type MemoryEntryDraft = {
  id: string;
  scope: 'project';
  kind: 'preference';
  source: 'manual';
  name: string;
  description: string;
  body: string;
  updatedAt: number;
};

export function createMemoryEntryDraft(now = Date.now()): MemoryEntryDraft {
  return {
    id: newId(now),
    scope: 'project',
    kind: 'preference',
    source: 'manual',
    name: '',
    description: '',
    body: '',
    updatedAt: now,
  };
}

function newId(now: number): string {
  try {
    return randomUUID();
  } catch {
    return `memory-${now}`;
  }
}
