// The memory while the settings are open. An entry that is saved by itself is stored at once; a snapshot or a compaction
// only with the whole dialog.
import { createStore, type StoreApi } from 'zustand/vanilla';
import { equalJson } from '../../../config/contracts/json-values.ts';
import {
  compactMemory,
  type MemoryEntry,
  type MemoryFilter,
  memoryEntriesIn,
  mergeMemory,
  ofScope,
} from '../../settings/memory-entry.ts';
import { createUserMemory } from '../../settings/user-memory.ts';
import type { SettingsController } from '../settings-controller.ts';
import {
  createMemorySnapshot,
  keepMemorySnapshots,
  type MemorySnapshot,
  readMemorySnapshots,
  restoredMemory,
} from './memory-snapshots.ts';

export interface MemoryState extends MemoryFilter {
  /**
   * Project and user entries in one list, as shown. It can be ahead of what is stored after a
   * restore or a compaction.
   */
  memoryEntries: readonly MemoryEntry[];
  memorySnapshots: readonly MemorySnapshot[];
  /**
   * Null while there is nothing to apply.
   */
  memoryCompactionPreview: readonly MemoryEntry[] | null;
  /** The entry in the editor. */
  editingMemory: MemoryEntry | null;
  /**
   * False until the user's entries have been read once. Until then their absence from the list
   * means unknown, not empty, and they are neither written nor edited.
   */
  userMemoryDraftLoaded: boolean;
}

export type UserMemoryController = ReturnType<typeof createUserMemoryController>;

/**
 * Unsaved work is recognised by identity: memoryEntries and stored are the same array as long as
 * nothing is pending. Whoever stores or reads must therefore put one array in both places; an
 * equal copy would make the dialog look unsaved.
 */
export function createUserMemoryController(settings: SettingsController) {
  // May be missing when no project is open; reading then gives no project entries, and writing
  // changed ones fails.
  const project = settings.projectMemory;
  const userMemory = createUserMemory(settings.backend);
  const state: StoreApi<MemoryState> = createStore(() => ({
    memoryQuery: '',
    memoryScopeFilter: 'all',
    memoryKindFilter: 'all',
    memoryEntries: memoryEntriesIn(project?.read()),
    memorySnapshots: readMemorySnapshots(),
    memoryCompactionPreview: null,
    editingMemory: null,
    userMemoryDraftLoaded: false,
  }));
  const { getState, setState } = state;
  const say = (text: string, values?: Parameters<typeof settings.say>[2]) =>
    settings.say('memory', text, values);
  /** Nothing was restored or compacted since it was stored. */
  let stored = getState().memoryEntries;

  async function load(): Promise<boolean> {
    const entries = await userMemory.load();
    if (!entries) return false;
    // Read after the await, so that a restore made during the reading is noticed.
    const { memoryEntries } = getState();
    // Has to be compared before stored is replaced on the next line, or it would always be false.
    const isStored = memoryEntries === stored;
    stored = [...ofScope(stored, 'project'), ...entries];
    // A snapshot that was restored meanwhile is still to be saved.
    const restored = ofScope(memoryEntries, 'user');
    // With nothing pending, the list becomes the stored array itself. Otherwise the pending
    // project entries stay, and so do pending user entries if there are some: a restored 'hero'
    // and a read 'likes' give both.
    setState({
      memoryEntries: isStored
        ? stored
        : [...ofScope(memoryEntries, 'project'), ...(restored.length > 0 ? restored : entries)],
      userMemoryDraftLoaded: true,
    });
    return true;
  }

  async function loadOnce(): Promise<void> {
    try {
      // After a failure the flag is still false, so a later call tries again.
      if (!getState().userMemoryDraftLoaded) await load();
    } catch (error) {
      settings.sayFailure('memory', '读取记忆失败：{reason}', error);
    }
  }

  /** Answers what is stored now, with what others have added meanwhile. */
  async function writeProject(basis: readonly MemoryEntry[], edited: readonly MemoryEntry[]) {
    // Read anew for each write, since others may have changed the project since the dialog opened.
    const there = ofScope(memoryEntriesIn(project?.read()), 'project');
    // Entries are compared as objects, place by place. Filtering keeps the same objects, so an
    // edit to a user entry leaves the project part unchanged and it isn't written.
    const isEdited = edited.length !== basis.length || edited.some((entry, at) => entry !== basis[at]);
    if (!isEdited) return there;
    if (!project) throw new Error('agent_memory_unavailable');
    // If the project still matches the basis, the edited list is taken as it is. If not, the three
    // are merged: basis is what both sides started from, edited is this dialog's version, and
    // there is the others'.
    const next = equalJson(there, basis) ? [...edited] : mergeMemory(basis, edited, there);
    await project.write(next);
    return next;
  }

  async function write(entries: readonly MemoryEntry[]): Promise<void> {
    const { userMemoryDraftLoaded } = getState();
    const own = await writeProject(ofScope(stored, 'project'), ofScope(entries, 'project'));
    // While the user's entries are unread they are left out of the write, as an empty list would
    // otherwise replace them.
    const users = userMemoryDraftLoaded ? await userMemory.write(ofScope(entries, 'user')) : [];
    // Reached only when both writes have succeeded. After a failure the list and stored stay as
    // they were.
    stored = [...own, ...users];
    setState({ memoryEntries: stored });
  }

  // Turns a failed write into a message and false, so callers go by the answer and need no catch.
  const replaceAndStore = async (entries: readonly MemoryEntry[], told: string) => {
    try {
      await write(entries);
      say(told);
      return true;
    } catch (error) {
      settings.sayFailure('memory', '保存记忆失败：{reason}', error);
      return false;
    }
  };

  /** Something was written into the editor. */
  function isEditing(): boolean {
    // An entry that was opened from the list and not touched is still the same object as there, so
    // it doesn't count. Nor does a new one with nothing but blanks in its texts.
    const { editingMemory: edited, memoryEntries } = getState();
    return (
      edited !== null &&
      !memoryEntries.includes(edited) &&
      [edited.name, edited.description, edited.body].some((text) => text.trim() !== '')
    );
  }

  async function saveMemory(): Promise<boolean> {
    const { editingMemory: edited, memoryEntries, userMemoryDraftLoaded } = getState();
    if (!edited?.name.trim() || !edited.description.trim()) return false;
    if (edited.scope === 'user' && !userMemoryDraftLoaded) {
      say('用户记忆正在读取，请稍后保存。');
      return false;
    }
    const entry = {
      ...edited,
      name: edited.name.trim(),
      description: edited.description.trim(),
      body: edited.body.trim(),
      // Whoever has learned it: nothing that an agent learns takes its place unasked.
      source: 'manual',
      updatedAt: Date.now(),
    };
    // An entry with the same id is replaced and moves to the end; a new id is simply added.
    const others = memoryEntries.filter(({ id }) => id !== entry.id);
    const isStored = await replaceAndStore([...others, entry], '记忆已保存。');
    // Another one may have been opened meanwhile, or more been written in this one.
    if (isStored && getState().editingMemory === edited) setState({ editingMemory: null });
    return isStored;
  }

  settings.lookAfter({
    isUnsaved: () => isEditing() || getState().memoryEntries !== stored,
    async save() {
      // The editor goes first, because storing its entry also replaces the list and stored. The
      // list is read again below for that reason, and is usually already stored by then.
      if (isEditing() && !(await saveMemory())) {
        const { name, description } = getState().editingMemory!;
        // Other refusals have given their reason already; a blank field is the one case where
        // saveMemory says nothing.
        if (!name.trim() || !description.trim()) say('请填写记忆的名称和说明。');
        settings.show('memory');
        return false;
      }
      const { memoryEntries } = getState();
      if (memoryEntries === stored) return true;
      const isStored = await replaceAndStore(memoryEntries, '');
      if (!isStored) settings.show('memory');
      return isStored;
    },
  });

  return Object.freeze({
    state,
    loadOnce,
    set: (patch: Partial<MemoryState>) => setState(patch),
    saveMemory,
    // Stored at once. If that fails, the entry stays in the list, since the list changes only
    // after the write.
    async removeMemory(removed: string): Promise<void> {
      await replaceAndStore(
        getState().memoryEntries.filter(({ id }) => id !== removed),
        '记忆已删除。',
      );
    },
    async refreshMemory(): Promise<void> {
      try {
        // Drops a pending restore or compaction. List and stored must be made the same before load
        // runs, or load would take the old list for unsaved work and keep it.
        setState({ memoryEntries: memoryEntriesIn(project?.read()) });
        stored = getState().memoryEntries;
        await load();
        say('记忆列表已从项目与用户存储重新加载。');
      } catch (error) {
        settings.sayFailure('memory', '读取记忆失败：{reason}', error);
      }
    },
    snapshotMemory(): void {
      const { memoryEntries, userMemoryDraftLoaded } = getState();
      // holdsUserEntries records whether the user's entries had been read, so that a restore can
      // tell a list that was empty from one that was unknown.
      const memorySnapshots = createMemorySnapshot({
        entries: [...memoryEntries],
        projectId: project?.projectId ?? '',
        holdsUserEntries: userMemoryDraftLoaded,
      });
      setState({ memorySnapshots });
      say('已创建记忆快照，共 {count} 条。', { count: memoryEntries.length });
    },
    restoreMemorySnapshot(id: string): void {
      const { memoryEntries, memorySnapshots } = getState();
      const snapshot = memorySnapshots.find((each) => each.id === id);
      if (!snapshot) {
        say('恢复失败：快照不存在。');
        return;
      }
      const restored = restoredMemory(memoryEntries, snapshot, project?.projectId ?? '');
      // Only the shown list changes. As it now differs from stored, the dialog counts as unsaved
      // and its save writes it.
      setState({ memoryEntries: restored });
      say('已载入快照预览，共 {count} 条；点击保存设置后持久化。', { count: restored.length });
    },
    removeMemorySnapshot(id: string): void {
      // Another window may have made some since they were read here.
      const others = readMemorySnapshots().filter((each) => each.id !== id);
      // Takes effect at once, without the dialog's save; the list that was kept becomes the one
      // shown.
      setState({ memorySnapshots: keepMemorySnapshots(others) });
      say('已删除所选记忆快照。');
    },
    previewMemoryCompaction(): void {
      const { memoryEntries } = getState();
      const compacted = compactMemory(memoryEntries);
      setState({ memoryCompactionPreview: compacted });
      say('压缩预览已生成：{before} 条 → {after} 条；尚未写入。', {
        before: memoryEntries.length,
        after: compacted.length,
      });
    },
    applyMemoryCompaction(): void {
      const { memoryCompactionPreview } = getState();
      if (!memoryCompactionPreview) return;
      // Both change in one step, so the preview is gone once it is applied and a second call does
      // nothing.
      setState({ memoryEntries: memoryCompactionPreview, memoryCompactionPreview: null });
      say('压缩预览已载入；点击保存设置后持久化。');
    },
  });
}
