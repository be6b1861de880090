// The memories of a project lie in the settings of the canvas on which they were learned, those of the user with the
// application. Nothing counts as learned before it was read back.
import { thrown } from '../../../config/contracts/failure.ts';
import { type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { type MemoryEntry, memoryEntriesIn, ofScope } from '../../settings/memory-entry.ts';
import { createUserMemory } from '../../settings/user-memory.ts';
import { holdsAll, withLearned } from './memories.ts';

export interface MemoryPlace {
  readonly projectId: string;
  readonly canvasId: string;
  /** Of this canvas, whichever is in sight. */
  backend(): LocalBackend | undefined;
  /** Of the canvas while it is in sight: there is no need to read the whole of it. */
  canvasSettings?(): JsonObject | undefined;
}

const ATTEMPTS = 4;

export async function readMemories(
  { projectId, canvasId, backend, canvasSettings }: MemoryPlace,
  withUser: boolean,
): Promise<MemoryEntry[]> {
  const shown = canvasSettings?.();
  const opened = shown ? undefined : await backend()?.projectOpen?.({ projectId, canvasId });
  const { memoryEntries } = shown ?? objectOf(opened?.document.settings);
  const own = ofScope(memoryEntriesIn(memoryEntries), 'project');
  const ofUser = withUser ? await createUserMemory(backend).load() : [];
  return [...own, ...(ofUser ?? [])];
}

export async function persistProjectMemory(
  learned: readonly MemoryEntry[],
  { projectId, canvasId, backend }: MemoryPlace,
  compacts = true,
): Promise<void> {
  if (learned.length === 0) return;
  const { projectOpen: open, projectCanonicalPatch: write } = backend() ?? {};
  if (!open || !write) throw new Error('项目记忆保存服务不可用，未确认学习完成');
  for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
    const { revision, document, projectId: found } = await open({ projectId, canvasId });
    if (found !== undefined && found !== projectId) throw new Error('项目记忆读回来源不匹配');
    const { settings } = document;
    const known = ofScope(memoryEntriesIn(settings?.memoryEntries), 'project');
    const memoryEntries = withLearned(known, learned, compacts);
    const answer = await write({
      projectId,
      canvasId,
      expectedRevision: revision,
      patch: [
        settings
          ? { op: 'add', path: '/settings/memoryEntries', value: memoryEntries }
          : { op: 'add', path: '/settings', value: { memoryEntries } },
      ],
      action: 'agent.memory.learn',
      summary: '保存本轮学习的项目记忆',
      payload: { learned: learned.length },
    });
    if (!answer.ok) continue;
    const stored = await open({ projectId, canvasId });
    const isThere = holdsAll(memoryEntriesIn(stored.document.settings?.memoryEntries), learned);
    if (stored.revision < answer.revision || !isThere) {
      throw new Error('项目记忆保存后读回不一致，未确认学习完成');
    }
    return;
  }
  throw new Error('项目记忆保存冲突，请稍后重试');
}

export async function persistUserMemory(
  learned: readonly MemoryEntry[],
  { backend }: Pick<MemoryPlace, 'backend'>,
  compacts = true,
): Promise<void> {
  if (learned.length === 0) return;
  const memory = createUserMemory(backend);
  const known = await memory.load();
  const stored = await memory.write(withLearned(known ?? [], learned, compacts));
  if (!holdsAll(stored, learned)) throw thrown('agent_memory_unavailable');
}
