// The memories of a project lie in the settings of the canvas on which they were learned, those of the user with the
// application. Nothing counts as learned before it was read back.
import { thrown } from '../../../config/contracts/failure.ts';
import { type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { isOvertaken } from '../../../config/contracts/on-newest.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { editStoredCanvas } from '../../model/saving/edit-stored-canvas.ts';
import { type MemoryEntry, memoryEntriesIn, ofScope } from '../../settings/memory-entry.ts';
import { createUserMemory } from '../../settings/user-memory.ts';
import { holdsAll, type Keeping, withLearned } from './memories.ts';

export interface MemoryPlace {
  readonly projectId: string;
  readonly canvasId: string;
  /** Of this canvas, whichever is in sight. */
  backend(): LocalBackend;
  /** Of the canvas while it is in sight: there is no need to read the whole of it. */
  canvasSettings?(): JsonObject | undefined;
}

export async function readMemories(
  { projectId, canvasId, backend, canvasSettings }: MemoryPlace,
  withUser: boolean,
): Promise<MemoryEntry[]> {
  const shown = canvasSettings?.();
  const opened = shown ? undefined : await backend().projectOpen({ projectId, canvasId });
  const { memoryEntries } = shown ?? objectOf(opened?.document.settings);
  const own = ofScope(memoryEntriesIn(memoryEntries), 'project');
  const ofUser = withUser ? await createUserMemory(backend).load() : [];
  return [...own, ...(ofUser ?? [])];
}

export async function persistProjectMemory(
  learned: readonly MemoryEntry[],
  { projectId, canvasId, backend }: MemoryPlace,
  keeping: Keeping,
): Promise<void> {
  if (learned.length === 0) return;
  const { offers, projectOpen: open } = backend();
  if (!offers('projectOpen')) throw new Error('项目记忆保存服务不可用，未确认学习完成');
  const place = { projectId, canvasId };
  const { revision } = await editStoredCanvas(
    place,
    (document) => {
      const known = ofScope(memoryEntriesIn(document.settings?.memoryEntries), 'project');
      const memoryEntries = withLearned(known, learned, keeping);
      return { ...document, settings: { ...document.settings, memoryEntries } };
    },
    {
      action: 'agent.memory.learn',
      summary: '保存本轮学习的项目记忆',
      payload: { learned: learned.length },
    },
  ).catch((cause) => {
    throw isOvertaken(cause) ? new Error('项目记忆保存冲突，请稍后重试', { cause }) : cause;
  });
  const stored = await open(place);
  const isThere = holdsAll(memoryEntriesIn(stored.document.settings?.memoryEntries), learned);
  if (stored.revision < revision || !isThere) {
    throw new Error('项目记忆保存后读回不一致，未确认学习完成');
  }
}

export async function persistUserMemory(
  learned: readonly MemoryEntry[],
  { backend }: Pick<MemoryPlace, 'backend'>,
  keeping: Keeping,
): Promise<void> {
  if (learned.length === 0) return;
  const memory = createUserMemory(backend);
  const known = await memory.load();
  const stored = await memory.write(withLearned(known ?? [], learned, keeping));
  if (!holdsAll(stored, learned)) throw thrown('agent_memory_unavailable');
}
