/*
 * Tests which requests and waiting messages may go on by themselves, by writing them as the desk
 * or as a phone and then asking isOwnAgentWork. Its answer depends on two things: the content
 * stored in the project, and the notes kept in the machine's folder. Swapping the home for a while
 * changes the notes but not the project, which is how another machine is played. The tests finish
 * by ending the run or emptying the queue, which drops the notes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openTestHome } from '../../files/test-home.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import { openTestProject } from '../database/test-project.ts';
import { upsertAgentConversation } from './agent-conversations.ts';
import { checkpointAgentController } from './controllers/controller-checkpoint.ts';
import { isOwnAgentWork } from './own-work.ts';

/** As in a project that was copied to another machine. Nothing else runs meanwhile. */
function elsewhere(work: () => void): void {
  // The home is disposed of as soon as this function returns or throws, so the work has to be
  // synchronous.
  using _home = openTestHome();
  work();
}

test('a request goes on by itself where it was begun, as it was left, and as long as it isn’t over', (t) => {
  const store = openTestProject(t);
  const requestId = crypto.randomUUID();
  const events: object[] = [];
  // Adds one event per call, so the sequence equals the number of events and the expected one is
  // always one less.
  function step(fromPhone: boolean, status = 'running') {
    const sequence = events.length + 1;
    events.push({ sequence, at: sequence, type: 'step', stage: 'executor' });
    const state = {
      kind: 'agent-controller',
      requestId,
      projectId: 'film',
      threadKey: 'chat',
      provider: 'x',
    };
    const run = { ...state, sequence, status, stage: 'executor', events };
    assert.ok(checkpointAgentController(store, { run, expectedSequence: sequence - 1, fromPhone }).ok);
  }
  const isOwn = (fromPhone?: boolean) => isOwnAgentWork(store, { of: requestId, id: requestId, fromPhone });
  // The desk's answer comes first, the phone's second.
  const looks = () => [isOwn(), isOwn(true)];
  step(true);
  assert.deepEqual(looks(), [false, true]);
  // A step from the desk makes the request the desk's, and a phone may go on with that as well.
  step(false);
  assert.deepEqual(looks(), [true, true]);
  elsewhere(() => {
    assert.deepEqual(looks(), [false, false], 'it came along with the project');
    step(false);
  });
  // The notes here still hold digests from before the foreign step, and the stored content matches
  // none of them.
  assert.deepEqual(looks(), [false, false], 'it came back with another step');
  // This step alone would make the request the desk's again; completing it removes the note.
  step(false);
  step(false, 'completed');
  assert.deepEqual(looks(), [false, false]);
});

test('a message that waits is its writer’s, whoever writes the conversation later', (t) => {
  const store = openTestProject(t);
  const id = crypto.randomUUID();
  const message = (name: string, members: object = {}) => ({
    id: name,
    text: name,
    status: 'queued',
    ...members,
  });
  const put = (queue: readonly object[], fromPhone = false) =>
    upsertAgentConversation(store, {
      conversation: { id, projectId: 'film', messages: [], queue },
      expectedRevision: requireSnapshot(store).revision,
      fromPhone,
    });
  const own = () => ['desk', 'phone'].filter((name) => isOwnAgentWork(store, { of: id, id: name }));

  put([message('phone')], true);
  // The desk writes both messages, but the phone's is unchanged and stays the phone's.
  put([message('phone'), message('desk')]);
  assert.deepEqual(own(), ['desk']);
  elsewhere(() => {
    assert.deepEqual(own(), []);
    // Going from sending back to queued doesn't count as sent by hand, so a message without a note
    // here gains none.
    put([message('phone', { status: 'sending' }), message('desk')]);
    put([message('phone'), message('desk')]);
    assert.deepEqual(own(), []);
    // A message held for manual sending that is then queued plainly counts as sent by whoever
    // writes it.
    put([message('phone', { manualOnly: true }), message('desk')]);
    put([message('phone'), message('desk')]);
    assert.deepEqual(own(), ['phone'], 'its user has sent it by his own hand');
  });
  assert.deepEqual(own(), ['desk']);
  elsewhere(() => put([message('desk', { text: 'something else' })]));
  assert.deepEqual(own(), [], 'who gives the project back has other words in it');
  put([]);
  // The emptied queue has forgotten the message, so it is new and the desk's, until the phone
  // changes its text.
  put([message('desk')]);
  put([message('desk', { text: 'what a phone says' })], true);
  assert.deepEqual(own(), []);
  put([]);
});

test('the first conversations of two folders of projects are told apart', (t) => {
  const stores = [openTestProject(t), openTestProject(t)];
  const conversation = { id: 'chat_default_film', projectId: 'film', messages: [] };
  const [own, other] = stores.map((store) => (queue: object[]) => {
    const expectedRevision = requireSnapshot(store).revision;
    return upsertAgentConversation(store, { conversation: { ...conversation, queue }, expectedRevision });
  });
  own!([{ id: 'next', text: 'next', status: 'queued' }]);
  // If both projects shared one file of notes, this empty queue would erase the note just made for
  // the first.
  other!([]);
  assert.ok(isOwnAgentWork(stores[0]!, { of: conversation.id, id: 'next' }));
  own!([]);
});
