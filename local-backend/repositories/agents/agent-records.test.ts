/*
 * Tests how a project keeps conversations, runs, actions and controller steps, against a store
 * that each test opens for itself. Most steps go through the public writes and then read back,
 * often from a store opened again, so that what reached the disk is checked and not only what is
 * in memory. Conversations and runs meet in one place: the threadKey of a run is the id of a
 * conversation, and an unsettled run keeps that conversation from being closed or deleted. The
 * later tests also search the project's files byte by byte and damage some of them. Steps within a
 * test build on each other, so their order matters.
 */
import assert from 'node:assert/strict';
import { appendFileSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { newHelperThread } from '../../../config/contracts/agents/provider-threads.ts';
import type { AgentRunRecord } from '../../../config/contracts/agents/run-records.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import { recoveryCopies } from '../database/database-image.ts';
import { openAgain, openTestProject, withFailingDisk } from '../database/test-project.ts';
import { saveProjectBackup } from '../portable/project-backups.ts';
import { hasOtherWriters } from '../projects/other-writers.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { transact } from '../writes/transact.ts';
import {
  agentSessionIndex,
  deleteAgentConversation,
  getAgentConversation,
  updateAgentConversationView,
  upsertAgentConversation,
} from './agent-conversations.ts';
import { upsertAgentRun } from './agent-runs.ts';
import { checkpointAgentController } from './controllers/controller-checkpoint.ts';
import { admitAgentProviderDispatch } from './dispatch-admission.ts';
import { getAgentRun, listAgentRuns } from './stored-runs.ts';

/**
 * Read afresh before each write: a successful write moves the revision on, and a conversation
 * written with an older one gets a conflict for an answer.
 */
const now = (store: ProjectStore) => requireSnapshot(store).revision;
/**
 * The cast lets a test hand in records that are incomplete or wrong, which the type would refuse.
 */
const write = (store: ProjectStore, run: object) =>
  upsertAgentRun(store, { run: run as AgentRunRecord, expectedRevision: now(store) });
/**
 * The projectId has to be that of the test project, else the write throws
 * agent_conversation_invalid. This message has neither role nor status, so a phone that drops it
 * loses nothing that conversationLosing counts.
 */
const chat = (members: object = {}) => ({
  id: 'chat_1',
  projectId: 'film',
  messages: [{ text: 'a' }],
  ...members,
});
/**
 * Unsettled by default, and tied to chat() by its threadKey: once written, it puts chat_1 at work.
 */
const request = (members: object = {}) => ({
  kind: 'provider-request',
  requestId: 'r1',
  projectId: 'film',
  provider: 'local',
  threadKey: 'chat_1',
  status: 'running',
  ...members,
});

test('a conversation is written on what its writer has seen', (t) => {
  const store = openTestProject(t);
  // Without a base hash the write overwrites whatever is stored; with one, the revision is
  // compared first and the body after it.
  const put = (conversation: object, baseBodyHash?: string) =>
    upsertAgentConversation(store, {
      conversation: conversation as never,
      expectedRevision: now(store),
      ...(baseBodyHash && { baseBodyHash }),
    });
  const first = put(chat());
  assert.ok(first.ok);
  const second = put(chat({ messages: [{ text: 'a' }, { text: 'b' }] }), first.bodyHash);
  assert.ok(second.ok);
  // The revision is current here, so the refusal comes from the body alone: first.bodyHash stands
  // for the one message "a", while "a" and "b" are stored by now.
  assert.deepEqual(put(chat({ messages: [] }), first.bodyHash), {
    ok: false,
    error: 'conversation_body_conflict',
  });
  assert.deepEqual(
    getAgentConversation(openAgain(t, store), { conversationId: 'chat_1', includeMetadata: true }),
    {
      conversation: chat({ messages: [{ text: 'a' }, { text: 'b' }] }),
      bodyHash: second.bodyHash,
    },
  );

  write(store, request());
  assert.deepEqual(agentSessionIndex(store).activeThreadIds, ['chat_1']);
  // No base hash is given, so the write gets past the comparison of bodies and is stopped by the
  // running r1.
  assert.throws(() => put(chat({ status: 'closed' })), { message: 'agent_conversation_active_request' });
  // Nobody may ever learn how it ended: that keeps no conversation open.
  write(store, request({ status: 'outcome-unknown' }));
  // The second write replaced the status of the same r1, and isAtWork passes over outcome-unknown.
  assert.ok(put(chat({ status: 'closed' })).ok);
});

test('what a phone takes out of a conversation stays beside it, put away', (t) => {
  const store = openTestProject(t);
  const said = { id: 'said', role: 'user', text: 'a tale of ten years' };
  // Still streaming, and not by the user: its text may change without counting as lost.
  const answer = { id: 'answer', role: 'assistant', status: 'streaming', text: 'Once' };
  const put = (fromPhone: boolean, ...messages: object[]) => {
    const conversation = chat({ messages }) as never;
    assert.ok(upsertAgentConversation(store, { conversation, expectedRevision: now(store), fromPhone }).ok);
    return agentSessionIndex(store).conversations.filter(({ id }) => id !== 'chat_1');
  };
  put(false, said, answer);
  // Only the streaming answer differs, and "said" is the same as before, so no copy is made beside
  // chat_1.
  assert.deepEqual(put(true, said, { ...answer, text: 'Well, once' }), [], 'an answer that still comes');
  // The stored text of "said" is no longer found under its id, so the earlier body is put away
  // under a new id in the same write that stores the emptied one.
  const [kept, ...more] = put(true, { ...said, text: '' });
  assert.deepEqual([kept?.status, more], ['closed', []]);
  const { messages } = getAgentConversation(store, kept!.id) as { messages: unknown[] };
  assert.deepEqual(messages[0], said);

  // A conversation without canvasId belongs to the canvas named like the project, here "film".
  // "nowhere" differs from that, and a phone may not move a conversation.
  const conversation = chat({ messages: [said], canvasId: 'nowhere' }) as never;
  const moving = () =>
    upsertAgentConversation(store, { conversation, expectedRevision: now(store), fromPhone: true });
  assert.throws(moving, { message: 'agent_conversation_invalid' }, 'nobody could open it there');
});

test('a conversation that no page could show is refused', (t) => {
  const store = openTestProject(t);
  const put = (more: object) =>
    upsertAgentConversation(store, { conversation: chat(more) as never, expectedRevision: now(store) });
  // As a page writes it that shows its end.
  const { bodyHash } = put({ scrollTop: null, scrollIndex: null }) as { bodyHash: string };
  // These are refused for their shape before anything is written, so the hash from above still
  // fits the stored body in the step after the loop.
  for (const more of [{ title: 5 }, { queue: {} }, { messages: 'x' }, { providerSessions: null }]) {
    assert.throws(() => put(more), { message: 'agent_conversation_invalid' }, JSON.stringify(more));
  }
  // The hash is right and the revision is left out, which means the current one. What remains to
  // be refused is the view itself.
  const view = { conversationId: 'chat_1', view: { composerTokens: 5 }, bodyHash };
  assert.throws(() => updateAgentConversationView(store, view), {
    message: 'project_conversation_view_invalid',
  });
});

test('the list of conversations tells in which of them a phone has written, also only into the field', (t) => {
  const store = openTestProject(t);
  const view = { draft: 'Make four pictures first' };
  for (const id of ['here', 'said', 'typed']) {
    const conversation = chat({ id }) as never;
    // Each id takes another way: "said" comes from a phone as a whole conversation, "typed" only
    // as a view, and "here" not at all.
    const write = { conversation, expectedRevision: now(store), fromPhone: id === 'said' };
    const { bodyHash } = upsertAgentConversation(store, write) as { bodyHash: string };
    const typed = { conversationId: id, view, bodyHash, fromPhone: id === 'typed' };
    assert.ok(updateAgentConversationView(store, typed).ok);
  }
  const { conversations } = agentSessionIndex(store);
  const onPhone = conversations.filter(({ changedOnPhoneAt }) => Number(changedOnPhoneAt) > 0);
  // Sorted, because the index goes by time of writing, and writes within the same millisecond have
  // no fixed order.
  assert.deepEqual(onPhone.map(({ id }) => id).sort(), ['said', 'typed']);
});

test('a request ends once, and spends no more than its task may', (t) => {
  const store = openTestProject(t);
  const policy = { providerHttp: 2 };
  const dispatchRoot = { requestId: 'r1', threadKey: 'chat_1', policy };
  const own = { dispatchRoot, dispatchBudgetPolicy: policy };
  // A run may not bring its own count of dispatches, not even 0: otherwise a write could set back
  // what has been spent.
  assert.throws(() => write(store, request({ ...own, providerHttpDispatches: 0 })), {
    message: 'AGENT_DISPATCH_BUDGET_IMMUTABLE',
  });
  write(store, request(own));
  // Two admissions against a limit of 2 answer with consumed 1 and then 2; the next one, below, is
  // over the limit.
  assert.deepEqual(
    [1, 2].map(() => admitAgentProviderDispatch(store, { requestId: 'r1', dispatchRoot })),
    [1, 2].map((consumed) => ({ bounded: true, rootRequestId: 'r1', consumed, limit: 2 })),
  );
  // The count must outlast the process, or opening the project again would grant a new budget.
  const again = openAgain(t, store);
  assert.throws(() => admitAgentProviderDispatch(again, { requestId: 'r1' }), {
    message: 'AGENT_DISPATCH_BUDGET_EXHAUSTED',
  });
  const ended = request({ ...own, status: 'completed', outputPreview: 'Hi' });
  assert.ok(write(store, ended).ok);
  const stored = getAgentRun(store, 'r1') as object;
  // The final record came without a count, and the stored one keeps the 2 that were admitted.
  assert.deepEqual(stored, { ...ended, providerHttpDispatches: 2 });
  // The same end told twice is no conflict, even on revision 0: the answer carries the current
  // revision and ledgerId 0.
  const repeated = upsertAgentRun(store, { run: ended as AgentRunRecord, expectedRevision: 0 });
  assert.deepEqual(repeated, {
    ok: true,
    idempotent: true,
    projectId: 'film',
    revision: now(store),
    ledgerId: 0,
  });
  assert.throws(() => write(store, request({ ...own, status: 'failed' })), {
    message: 'provider_request_terminal_immutable',
  });
  assert.deepEqual(listAgentRuns(store, { kind: 'provider-request', threadKey: 'chat_1' }), [stored]);
  // The summary leaves out the rest of the record, such as outputPreview and the budget.
  const identity = { kind: 'provider-request', requestId: 'r1', projectId: 'film', threadKey: 'chat_1' };
  assert.deepEqual(listAgentRuns(store, { requestId: 'r1', summary: 'identity' }), [
    { ...identity, provider: ended.provider, status: ended.status },
  ]);
});

test('a helper spends what the request may that has begun it; another conversation doesn’t', (t) => {
  const store = openTestProject(t);
  const policy = { providerHttp: 1 };
  const dispatchRoot = { requestId: 'r1', threadKey: 'chat_1', policy };
  write(store, request({ dispatchRoot, dispatchBudgetPolicy: policy }));
  // It has a thread of its own, but its root names r1, whose single dispatch it then uses up.
  const helper = { requestId: 'r2', threadKey: newHelperThread(), dispatchRoot };
  write(store, request(helper));
  assert.equal(admitAgentProviderDispatch(store, helper).bounded, true);
  assert.throws(() => admitAgentProviderDispatch(store, { requestId: 'r1' }), {
    message: 'AGENT_DISPATCH_BUDGET_EXHAUSTED',
  });
  // The same root, but from chat_2, which is neither the root's thread nor one made by
  // newHelperThread.
  assert.throws(() => write(store, request({ ...helper, requestId: 'r3', threadKey: 'chat_2' })), {
    message: 'AGENT_DISPATCH_ROOT_MISMATCH',
  });
});

test('a change counts as made only with the entry that the project has of it', (t) => {
  const store = openTestProject(t);
  const identity = { actionId: 'a1', requestId: 'r1', threadKey: 'chat_1', callId: 'c1', projectId: 'film' };
  const record = (members: object) => {
    const action = {
      ...identity,
      method: 'canvas.edit',
      pluginId: 'core-canvas',
      params: {},
      mutates: true,
      ...members,
    };
    const { status, canonicalState } = action as { status?: string; canonicalState?: string };
    return {
      kind: 'agent-action',
      requestId: 'a1',
      projectId: 'film',
      status,
      canonicalState,
      identity,
      action,
    };
  };
  // "pluginId" is part of the identity too.
  const whole = (members: object) => {
    const made = record(members);
    return { ...made, identity: { ...identity, pluginId: 'core-canvas' } };
  };
  // The action names a pluginId that the identity lacks, so the two don't match. Nothing is
  // stored, as the next check shows.
  assert.throws(() => write(store, record({ status: 'running', canonicalState: 'dispatched' })), {
    message: 'agent_action_record_identity_mismatch',
  });
  assert.equal(hasOtherWriters(store), false);
  write(store, whole({ status: 'running', canonicalState: 'dispatched' }));
  // From then on its user reads what ComfyUI runs for the first time.
  assert.equal(hasOtherWriters(store), true);
  // Two edits alike but for the payload: only the first names the action a1, and that is what ties
  // an entry to it.
  const document = { ...requireSnapshot(store).stored.document, title: 'new' };
  const edit = transact(store, {
    expectedRevision: now(store),
    document,
    action: 'canvas.edit',
    payload: { actionId: 'a1' },
  });
  const foreign = transact(store, {
    expectedRevision: now(store),
    document,
    action: 'canvas.edit',
    payload: {},
  });
  assert.ok(edit.ok && foreign.ok);
  const completed = (ledgerId: unknown) =>
    whole({
      status: 'succeeded',
      canonicalState: 'completed',
      surfaceHistoryRef: `project-ledger:${ledgerId}`,
    });
  // In turn: no entry named, a reference that is no entry's number, a real entry that doesn't name
  // a1, and a step back from dispatched to created.
  const refused: [record: object, message: string][] = [
    [whole({ status: 'succeeded', canonicalState: 'completed' }), 'agent_action_settlement_evidence_missing'],
    [completed('x'), 'agent_action_project_evidence_invalid'],
    [completed(foreign.ledgerId), 'agent_action_history_identity_mismatch'],
    [whole({ status: 'running', canonicalState: 'created' }), 'agent_action_transition_invalid'],
  ];
  for (const [given, message] of refused) assert.throws(() => write(store, given), { message });
  // Still possible after the refusals, as none of them changed the stored action.
  const answer = write(store, completed(edit.ledgerId));
  assert.ok(answer.ok && 'settlement' in answer);
  // Two entries are told apart: the edit itself, and the one that this write made to record its
  // completion.
  assert.equal(answer.settlement?.historyRef, `project-ledger:${edit.ledgerId}`);
  assert.equal(answer.settlement?.auditHistoryRef, `project-ledger:${answer.ledgerId}`);
  assert.ok('idempotent' in write(store, completed(edit.ledgerId)));
});

test('a view changes without its words, and a deleted conversation is gone from every file', (t) => {
  const store = openTestProject(t);
  // Unusual enough to turn up in a file only where this test has put it.
  const words = 'Xylophon am Strand';
  const put = (members: object) =>
    upsertAgentConversation(store, { conversation: chat(members) as never, expectedRevision: now(store) });
  const kept = { id: 'chat_2', title: 'Kept', messages: [{ text: 'still here' }] };
  put(kept);
  // What it was called before stays behind where nothing else has come to stand since.
  for (const times of [60, 20, 1]) put({ title: `${words} `.repeat(times) });
  const written = put({ title: words, messages: [{ text: words }], draft: 'x' });
  assert.ok(written.ok && 'bodyHash' in written);
  const view = (members: object, bodyHash?: string) =>
    updateAgentConversationView(store, {
      conversationId: 'chat_1',
      view: members,
      expectedRevision: now(store),
      ...(bodyHash && { bodyHash }),
    });
  // Without a hash a view is refused as well, since nobody could tell which body it belongs to.
  assert.deepEqual(view({}), { ok: false, error: 'conversation_body_conflict' });
  const viewed = view({ scrollTop: 4 }, written.bodyHash);
  assert.deepEqual('view' in viewed && viewed.view, { scrollTop: 4 });
  assert.throws(() => view({ messages: [] }, written.bodyHash), {
    message: 'project_conversation_view_invalid',
  });

  write(store, request());
  const remove = () =>
    deleteAgentConversation(store, { conversationId: 'chat_1', expectedRevision: now(store) });
  assert.throws(remove, { message: 'agent_conversation_active_request' });
  // Does two things: r1 no longer holds up the deletion, and the words now also stand in a run,
  // from which they must vanish too.
  write(store, request({ status: 'outcome-unknown', prompt: words }));
  // A line that a crash has torn stops no deletion.
  const journal = store.payloadFiles.folder(`${store.payloadFiles.sessionDirectory('chat_2')}/events`);
  appendFileSync(join(journal, readdirSync(journal)[0]!), '{"checkpoint":');
  // Has to come before the deletion, so that a backup with the words exists from which they must
  // be taken.
  saveProjectBackup(store);
  const filesWith = (text: string) =>
    readdirSync(store.projectDirectory, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map((entry) => join(entry.parentPath, entry.name))
      .filter((path) => readFileSync(path).includes(text));
  // Shows that the search finds the words at all; without it, finding none after the deletion
  // would prove nothing.
  assert.notDeepEqual(filesWith(words), []);
  const deleted = remove();
  assert.ok('deleted' in deleted && !deleted.idempotent);
  assert.deepEqual(filesWith(words), []);
  assert.notDeepEqual(filesWith('still here'), []);
  // The row is gone, but the mark of the deletion remains, so a second call runs the cleanup again
  // instead of throwing agent_conversation_not_found.
  assert.ok('idempotent' in remove());
  assert.throws(() => put({}), { message: 'agent_conversation_deleted' });
  // A late run would bring the thread back just as a late conversation would, even under a new
  // requestId.
  assert.throws(() => write(store, request({ requestId: 'r2' })), { message: 'agent_conversation_deleted' });
  assert.deepEqual(agentSessionIndex(openAgain(t, store)).deleted, ['chat_1']);
});

test('what is damaged holds up neither what is whole nor a deletion', (t) => {
  const store = openTestProject(t);
  t.mock.method(console, 'warn', () => {});
  const [said, lost] = ['Hello', 'Xylophon'].map((text) => ({ id: text, text }));
  for (const id of ['chat_1', 'chat_2']) {
    const conversation = chat({ id, title: `${id} am Strand`, messages: [said, lost] });
    assert.ok(upsertAgentConversation(store, { conversation, expectedRevision: now(store) }).ok);
    const state = { kind: 'agent-controller', requestId: `run_${id}`, projectId: 'film', threadKey: id };
    const event = { sequence: 1, at: 1, type: `step ${id}`, stage: 'executor' };
    const run = { ...state, provider: 'local', sequence: 1, status: 'completed', events: [event] };
    assert.ok(checkpointAgentController(store, { run, expectedSequence: 0 }).ok);
  }
  const holding = (place: RegExp, text: string) =>
    readdirSync(store.projectDirectory, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map((entry) => join(entry.parentPath, entry.name))
      .filter((path) => place.test(path) && readFileSync(path, 'utf8').includes(text));
  const damaged = [
    ...holding(/controller-objects/, 'step chat_1'),
    ...holding(/sessions.active.*objects/, 'Xylophon'),
    recoveryCopies(store.projectDirectory)[0]!,
  ];
  // Guards the patterns above: if they matched fewer files, the rest would pass without the damage
  // it is about.
  assert.equal(damaged.length, 4);
  for (const path of damaged) writeFileSync(path, '{');
  // As a kill in mid-save leaves it.
  writeFileSync(`${store.databasePath}.tmp-1`, 'chat_2 am Strand');

  // Only the message whose file is damaged drops out; the title and the other message are still
  // read.
  assert.deepEqual(
    getAgentConversation(store, 'chat_1'),
    chat({ title: 'chat_1 am Strand', messages: [said] }),
  );
  const deleted = deleteAgentConversation(store, { conversationId: 'chat_2', expectedRevision: now(store) });
  assert.ok(deleted.ok);
  // Covers the whole project folder, so the leftover temporary file must be gone along with the
  // rows, objects and copies.
  assert.deepEqual(holding(/./, 'chat_2 am Strand'), []);
  for (const path of holding(/sessions.active.*content/, '')) writeFileSync(path, '{');
  // Once nothing can be read, the answer is null itself, not an object with a null conversation
  // and a hash.
  assert.equal(getAgentConversation(store, { conversationId: 'chat_1', includeMetadata: true }), null);
});

test('a conversation can be deleted on a full disk', (t) => {
  const store = openTestProject(t);
  assert.ok(upsertAgentConversation(store, { conversation: chat(), expectedRevision: now(store) }).ok);
  // Put together while the disk still works, so that only the deletion itself meets the failures.
  const deletion = { conversationId: 'chat_1', expectedRevision: now(store) };
  let isDeleted = false;
  withFailingDisk(2, () => {
    isDeleted = deleteAgentConversation(store, deletion).ok;
  });
  assert.ok(isDeleted);
  // Opened again, to show that the deletion reached the disk and not just the open store.
  assert.equal(getAgentConversation(openAgain(t, store), 'chat_1'), null);
});
