/*
 * Runs the memory controller together with a real settings controller, while plain objects play
 * the server and the projects. setUp makes that storage, and each call of open puts another dialog
 * on top of it, which is how the tests play a second window or a later visit. Between the steps
 * they change the storage directly, as an agent or another window would, then save and look at
 * what is stored.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testBackend } from '../../backend/test-backend.ts';
import {
  compactMemory,
  createMemoryEntryDraft,
  isWrittenByUser,
  type MemoryEntry,
} from '../../settings/memory-entry.ts';
import { createSettingsController } from '../settings-controller.ts';
import { createUserMemoryController } from './memory-controller.ts';
import { createMemorySnapshot, keepMemorySnapshots, readMemorySnapshots } from './memory-snapshots.ts';

/**
 * Name and description are filled, since saveMemory refuses an entry where either is blank.
 */
const entry = (id: string, scope: MemoryEntry['scope'], more: Partial<MemoryEntry> = {}): MemoryEntry => ({
  ...createMemoryEntryDraft(1),
  id,
  scope,
  name: id,
  description: 'd',
  ...more,
});

/** The user's entries as the server keeps them, and those of two projects. */
function setUp() {
  // Snapshots are kept outside the objects made here, so those of an earlier test would otherwise
  // turn up as memorySnapshots[0].
  keepMemorySnapshots([]);
  const server = { revision: 1, entries: [entry('likes', 'user')] };
  const projects: Record<string, MemoryEntry[]> = { film: [entry('hero', 'project')], other: [] };
  const backend = {
    // Copies go out, as from a real server: what the controller holds doesn't change when a test
    // alters the server, nor the reverse.
    agentUserMemoryGet: async () => structuredClone(server),
    agentUserMemorySave: async (request: { expectedRevision: number; entries: MemoryEntry[] }) => {
      // A save that is based on an old revision is refused and answered with the current entries,
      // which the controller needs for merging.
      if (request.expectedRevision !== server.revision) {
        return { ok: false, error: 'revision_conflict', current: structuredClone(server) };
      }
      // Changed in place, so the server object that a test holds shows the new revision and
      // entries.
      Object.assign(server, { revision: server.revision + 1, entries: request.entries });
      return { ok: true, ...structuredClone(server) };
    },
  };
  // A fresh pair of controllers over the same storage; nothing but storage and snapshots is shared
  // between two calls.
  const open = (projectId = 'film') => {
    let isClosed = false;
    const settings = createSettingsController({
      appearance: { current: () => ({}) as never, change() {}, subscribe: () => () => {} },
      application: { current: () => ({}), change() {}, subscribe: () => () => {} },
      backend: () => testBackend(backend),
      projectMemory: {
        projectId,
        read: () => projects[projectId],
        async write(entries) {
          projects[projectId] = entries as MemoryEntry[];
        },
      },
      onClose: () => {
        isClosed = true;
      },
    });
    const memory = createUserMemoryController(settings);
    const said = () => settings.state.getState().feedback.memory?.text;
    return { settings, memory, said, isClosed: () => isClosed };
  };
  const ids = (list: readonly MemoryEntry[]) => list.map(({ id }) => id);
  return { server, projects, open, ids };
}

test('a snapshot from before the user’s entries were read does not erase them', async () => {
  const { server, open, ids } = setUp();
  const first = open();
  // Taken before loadOnce, so it holds only 'hero' and is marked as not holding the user's
  // entries. Restoring it must not read that gap as an empty list.
  first.memory.snapshotMemory();
  const { settings, memory, isClosed } = open();
  await memory.loadOnce();
  memory.restoreMemorySnapshot(memory.state.getState().memorySnapshots[0]!.id);
  await settings.saveAll();
  // The dialog closes only if everything was saved, so this also shows that no save failed.
  assert.ok(isClosed());
  assert.deepEqual(ids(server.entries), ['likes']);
});

test('a snapshot brings back the user’s entries in another project, whose own ones stay', async () => {
  const { server, projects, open, ids } = setUp();
  const film = open();
  await film.memory.loadOnce();
  film.memory.snapshotMemory();
  // The user's entries vanish and the revision jumps to 7 after the snapshot was taken, so 'likes'
  // can come back only from the snapshot.
  server.entries = [];
  server.revision = 7;
  projects.other = [entry('villain', 'project')];
  const { settings, memory } = open('other');
  await memory.loadOnce();
  memory.restoreMemorySnapshot(memory.state.getState().memorySnapshots[0]!.id);
  assert.deepEqual(server.entries, [], 'nothing is stored before the settings are saved');
  await settings.saveAll();
  // 'hero' belongs to the snapshot's project, film, and is not carried over to the other one.
  assert.deepEqual([ids(server.entries), ids(projects.other!)], [['likes'], ['villain']]);
});

test('a snapshot that is restored before the user’s entries were read is saved all the same', async () => {
  const { server, projects, open, ids } = setUp();
  open().memory.snapshotMemory();
  projects.film = [];
  const { settings, memory } = open();
  memory.restoreMemorySnapshot(memory.state.getState().memorySnapshots[0]!.id);
  // The read ends after the restore and must not replace the restored list: 'hero' stays, and
  // 'likes' comes from the server, as the snapshot had no user entries.
  await memory.loadOnce();
  await settings.saveAll();
  assert.deepEqual([ids(projects.film), ids(server.entries)], [['hero'], ['likes']]);
});

test('what an agent learns while an entry is edited stays', async () => {
  const { server, open, ids } = setUp();
  const { memory, said } = open();
  memory.set({ editingMemory: entry('late', 'user') });
  // Refused, as the user's entries are unread; the entry stays in the editor for the second try.
  await memory.saveMemory();
  assert.equal(said(), '用户记忆正在读取，请稍后保存。');
  await memory.loadOnce();
  // The controller still knows revision 1, so its next save meets a conflict and has to merge:
  // 'late' is its own addition, 'learned' and the new body come from the server.
  server.entries = [entry('likes', 'user', { body: 'tea' }), entry('learned', 'user')];
  server.revision = 2;
  await memory.saveMemory();
  assert.deepEqual(ids(server.entries).toSorted(), ['late', 'learned', 'likes']);
  assert.equal(server.entries.find(({ id }) => id === 'likes')?.body, 'tea');
});

test('what its user has corrected is his own from then on, whoever had learned it', async () => {
  const { server, open } = setUp();
  const { memory } = open();
  await memory.loadOnce();
  const learned = entry('likes', 'user', { source: 'agent', body: 'tea, not coffee' });
  memory.set({ editingMemory: learned });
  await memory.saveMemory();
  // The first half makes sure that the entry did not count as the user's before, or the second
  // would prove nothing.
  assert.ok(!isWrittenByUser(learned) && server.entries.every(isWrittenByUser));
});

test('what others note in the project while an entry is edited stays', async () => {
  const { projects, open, ids } = setUp();
  const { settings, memory, isClosed } = open();
  await memory.loadOnce();
  // Replaced after the dialog has read the project, so its basis is out of date when it saves.
  projects.film = [entry('hero', 'project', { body: 'limps' }), entry('learned', 'project')];
  // A name without a description counts as being edited but can't be saved, so saveAll has to
  // stop.
  memory.set({ editingMemory: entry('late', 'project', { description: '' }) });
  await settings.saveAll();
  assert.ok(!isClosed(), 'half an entry is not thrown away');
  memory.set({ editingMemory: entry('late', 'project') });
  await settings.saveAll();
  assert.ok(isClosed());
  assert.deepEqual(ids(projects.film), ['hero', 'learned', 'late']);
  assert.equal(projects.film[0]?.body, 'limps');
});

test('twenty snapshots are kept, and tidying up loses no line', () => {
  setUp();
  const content = { entries: [], projectId: 'film', holdsUserEntries: true };
  let kept = createMemorySnapshot(content, 0);
  for (let time = 1; time <= 20; time += 1) kept = createMemorySnapshot(content, time);
  // Times 0 to 20 make 21 snapshots. The oldest, 0, is dropped, and the list begins with 1.
  assert.deepEqual([kept.length, kept[0]?.createdAt], [20, 1]);

  const long = { name: 'Long', body: 'x'.repeat(7000) };
  // 'a' and 'b' share scope and name, apart from case and spaces, so they become one under the
  // later id, with 'hot' kept once. 'c' has another scope and stays. 'd' and 'e' share a name too,
  // but with 7000 characters each they are left apart.
  const tidy = compactMemory([
    entry('a', 'user', { name: 'Tea', body: 'green\nhot', updatedAt: 1 }),
    entry('b', 'user', { name: 'tea ', body: 'hot\nno sugar', updatedAt: 2 }),
    entry('c', 'project', { name: 'Tea', body: 'black' }),
    entry('d', 'user', long),
    entry('e', 'user', { ...long, body: 'y'.repeat(7000) }),
  ]);
  assert.deepEqual(
    tidy.map(({ id, body }) => [id, body.length < 99 ? body : '…']),
    [
      ['b', 'green\nhot\nno sugar'],
      ['c', 'black'],
      ['d', '…'],
      ['e', '…'],
    ],
  );
});

test('whoever removes a snapshot leaves those that another window has made meanwhile', () => {
  const { open } = setUp();
  const { memory } = open();
  memory.snapshotMemory();
  const [own] = memory.state.getState().memorySnapshots;
  // Made past the controller, whose own list therefore doesn't know it; the newest is last.
  const theirs = createMemorySnapshot({ entries: [], projectId: 'other', holdsUserEntries: false }).at(-1);
  memory.removeMemorySnapshot(own!.id);
  assert.deepEqual(readMemorySnapshots(), [theirs]);
});

test('a memory that is opened while another one is being stored stays open', async () => {
  const { open, ids, projects } = setUp();
  const { memory } = open();
  memory.set({ editingMemory: entry('place', 'project') });
  // Not awaited on purpose: the next entry has to be opened while this one is still being stored.
  const saving = memory.saveMemory();
  const next = entry('weather', 'project');
  memory.set({ editingMemory: next });
  assert.equal(await saving, true);
  // The finished save may close only the entry it has stored, so 'weather' is still in the editor.
  assert.deepEqual([memory.state.getState().editingMemory, ids(projects.film!)], [next, ['hero', 'place']]);
});
