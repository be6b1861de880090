// The conversations of a project, as the agent may look after them. What it changes is read back: it never claims what nobody
// can confirm.
import { failure } from '../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isNonBlank,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { textUpTo } from '../../../config/contracts/schema.ts';
import {
  changeStoredConversation,
  deleteStoredConversation,
  readConversationBack,
} from '../conversations/stored-conversations.ts';
import type { MethodCall } from './agent-method.ts';
import { invalidParam } from './agent-method.ts';
import { beginning } from './canvas/card-in-brief.ts';
import { changing, reading } from './method-rows.ts';

const MAX_TITLE = 120;
const ID = textUpTo(240, 1);

/**
 * Turns the stored index into the entries that the agent sees; the preview of a deletion looks up
 * its conversation here too. An entry without a status counts as open, and one without a canvas
 * gets the id of the project. The archive time and the mark ofOthers appear only where they are
 * set.
 */
async function listed({ backend, place }: MethodCall) {
  const index = await backend.projectAgentSessionIndex({ projectId: place.projectId });
  // Without an index nothing is known. An empty list would claim that the project has no
  // conversations.
  if (!index) throw failure('CONVERSATION_AUTHORITY_UNAVAILABLE');
  const { conversations, defaultSessionId } = objectOf(index);
  const entries = listOf(conversations)
    .map(objectOf)
    .map(({ id, title, status, canvasId, updatedAt, archivedAt, ofOthers }) => ({
      id,
      title,
      status: status ?? 'open',
      canvasId: canvasId ?? place.projectId,
      updatedAt,
      ...(isFiniteNumber(archivedAt) && { archivedAt }),
      ...(ofOthers === true && { ofOthers }),
    }));
  return {
    projectId: place.projectId,
    conversations: entries,
    defaultConversationId: defaultSessionId ?? null,
  };
}

const MOST_WORDS = 200;

/** Its title may be the agent's: its user knows it by what he has said in it. */
async function toldByWords({ id, title }: JsonObject, { backend, place: { projectId } }: MethodCall) {
  const { messages } = objectOf(
    await backend.projectAgentConversation({ projectId, conversationId: String(id) }),
  );
  // What the assistant wrote is left out: the user is to recognise the conversation by his own
  // words.
  const said = listOf(messages)
    .map(objectOf)
    .filter(({ role }) => role === 'user');
  const words = beginning(said.map(({ text }) => textOf(text)).join(' · '), MOST_WORDS);
  // An empty title or empty words drop out together with the colon. 'Sketches' with one question
  // becomes 'Sketches: What does my contract say?'.
  return { id: String(id), title: [textOf(title), words].filter(Boolean).join(': ') };
}

/**
 * Returns the trimmed id as bare text, not as an object. The methods that spread ONE rely on that.
 */
function idOf({ conversationId }: JsonObject): string {
  if (!isNonBlank(conversationId)) throw invalidParam('conversationId');
  return conversationId.trim();
}

/**
 * Writes the members, then reads the conversation again and returns what was found. It doesn't
 * judge whether the change held: each caller compares the conversation with what it wanted. If the
 * write throws, nothing is read back.
 */
async function changed(
  conversationId: string,
  { backend, place: { projectId } }: MethodCall,
  members: Parameters<typeof changeStoredConversation>[3],
) {
  await changeStoredConversation(backend, projectId, conversationId, members);
  const { conversation, readback, readError } = await readConversationBack(
    backend,
    projectId,
    conversationId,
  );
  const facts = { projectId, conversationId, readback, authority: 'host', ...(readError && { readError }) };
  return { conversation, facts };
}

/**
 * Shared by archiving and restoring. Only closing sends a time; opening sends the status alone. If
 * nothing could be read back, the status is null, verified is false and unknown is true.
 */
async function withStatus(conversationId: string, status: 'open' | 'closed', call: MethodCall) {
  const members = { status, ...(status === 'closed' && { archivedAt: Date.now() }) };
  const { conversation, facts } = await changed(conversationId, call, members);
  const verified = conversation?.status === status;
  return { ...facts, status: conversation?.status ?? null, verified, unknown: !verified };
}

/**
 * Since check is idOf, the change of these methods gets the id itself as its first argument,
 * whereas rename gets an object.
 */
const ONE = { parameters: { conversationId: ID }, check: idOf };

export const CONVERSATION_METHODS = [
  reading({
    method: 'conversation.list',
    description: 'List the conversations of this project, with those that were put away.',
    read: (_, call) => listed(call),
  }),
  changing({
    method: 'conversation.rename',
    description: 'Give a conversation another title.',
    parameters: { conversationId: ID, title: textUpTo(MAX_TITLE, 1) },
    check(params) {
      const { title } = params;
      if (!isNonBlank(title)) throw invalidParam('title');
      // Trimmed before it is sent, because the title read back is later compared with exactly this
      // text.
      return { conversationId: idOf(params), title: title.trim() };
    },
    async change({ conversationId, title: requestedTitle }, call) {
      // The mark is only ever set here, never sent as false: a rename can add it but doesn't ask
      // for its removal. A call without hasReadOthers sends no mark.
      const isLed = await call.hasReadOthers?.();
      const members = { title: requestedTitle, ...(isLed && { ofOthers: true as const }) };
      const { conversation, facts } = await changed(conversationId, call, members);
      // Null stands for a conversation that wasn't read back. It equals no requested title, so
      // such a rename is never reported as verified.
      const title = conversation ? textOf(conversation.title) : null;
      const verified = title === requestedTitle;
      return { ...facts, requestedTitle, title, verified, unknown: !verified };
    },
  }),
  changing({
    ...ONE,
    method: 'conversation.archive',
    description: 'Put a conversation away. It can be taken up again.',
    async change(conversationId, call) {
      const answer = await withStatus(conversationId, 'closed', call);
      // Archived is claimed only if the status read back is closed.
      return { ...answer, archived: answer.verified };
    },
  }),
  changing({
    ...ONE,
    method: 'conversation.restore',
    description: 'Take up a conversation that was put away.',
    change: (conversationId, call) => withStatus(conversationId, 'open', call),
  }),
  changing({
    ...ONE,
    method: 'conversation.delete',
    description: 'Delete a conversation for good. The user confirms exactly this one.',
    async shown(id, call) {
      // The list is read anew for the preview, so a conversation that is no longer in it is
      // refused before the user is asked.
      const { conversations } = await listed(call);
      const wanted = conversations.find((each) => each.id === id);
      if (!wanted) throw failure('CONVERSATION_NOT_FOUND');
      // The one in which this call stands is at work until it has ended: nobody's word would help.
      if (id === call.place.threadKey) throw failure('agent_conversation_active_request');
      return { targets: [await toldByWords(wanted, call)] };
    },
    async change(conversationId, { backend, place: { projectId } }) {
      // There are three outcomes. If the conversation is still read back, the call fails; if the
      // readback is 'host-missing', it is reported as deleted; in any other case it is neither,
      // and the answer says unknown.
      await deleteStoredConversation(backend, projectId, conversationId);
      const { conversation, readback, readError } = await readConversationBack(
        backend,
        projectId,
        conversationId,
      );
      if (conversation) throw failure('CONVERSATION_DELETE_UNCONFIRMED');
      const isGone = readback === 'host-missing';
      const facts = {
        projectId,
        conversationId,
        readback,
        authority: 'host',
        ...(readError && { readError }),
      };
      return { ...facts, deleted: isGone, verified: isGone, unknown: !isGone };
    },
  }),
];
