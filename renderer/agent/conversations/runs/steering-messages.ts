// What a user has added to a request at work: of that, only what the project has counts.

import type { AgentChatMessage } from '../../../../config/contracts/agents/chat-message.ts';
import { composerReferencesOf } from '../../../../config/contracts/agents/composer-references.ts';
import type {
  AgentControllerEvent,
  AgentControllerRun,
  ControllerSteeringState,
} from '../../../../config/contracts/agents/controller-runs.ts';
import {
  acceptedSteeringInputs,
  controllerSteeringState,
} from '../../../../config/contracts/agents/steering.ts';
import { isText, listOf, objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import { hasRunEnded } from './run-calls.ts';

/**
 * The same request and input give the same id each time: 'r1' and 'i2' give 'r1:steering:i2'.
 */
export const steeringMessageId = (requestId: string, inputId: string): string =>
  `${requestId}:steering:${inputId}`;

/**
 * Events from the first sequence that failed to be saved, or is still waiting to be, are left out.
 * With a failure at 8 and a pending 6, only events up to 5 count; with neither, the end is
 * Infinity and the list itself comes back.
 */
function savedEvents(run: AgentControllerRun): readonly AgentControllerEvent[] {
  const { events, checkpointFailure, checkpointPendingSequence: pending } = run;
  const end = Math.min(checkpointFailure?.sequence ?? Infinity, pending ?? Infinity);
  return end === Infinity ? events : events.filter(({ sequence }) => sequence < end);
}

export const committedSteeringState = (run: AgentControllerRun): ControllerSteeringState =>
  controllerSteeringState(savedEvents(run));

/** The same list where nothing was added. */
export function projectSteeringMessages(
  messages: readonly AgentChatMessage[],
  run: AgentControllerRun,
  parentId: string,
): readonly AgentChatMessage[] {
  // The inputs and their state are both read from the saved events, so an input can't show as
  // applied because of an event that isn't saved yet.
  const events = savedEvents(run);
  const inputs = acceptedSteeringInputs(events);
  if (inputs.size === 0) return messages;
  const { appliedIds } = committedSteeringState(run);
  // What nobody hears any more can be sent again.
  const waiting = hasRunEnded(run) ? 'failed' : 'accepted';
  const next = [...messages];
  for (const [inputId, input] of inputs) {
    // A user message without a requestId counts as belonging to this run. Where nothing is found,
    // the index is -1, so known is undefined and a new message is made.
    const at = next.findIndex(
      ({ role, requestId, data }) =>
        role === 'user' && data?.inputId === inputId && (requestId ?? run.requestId) === run.requestId,
    );
    const known = next[at];
    const { text, references, promptTokens, annotations, ofOthers } = objectOf(input.message);
    const { queueItemId } = objectOf(input);
    // The event that brought the input gives a new message its time; a message that is already
    // there keeps its own.
    const accepted = events.find(({ detail }) => objectOf(detail?.input).id === inputId);
    // The known message is spread first, so its references, tokens and annotations stay unless the
    // input brings lists of its own. Its text and status are set anew each time.
    const message: AgentChatMessage = {
      ...known,
      id: known?.id ?? steeringMessageId(run.requestId, inputId),
      role: 'user',
      requestId: run.requestId,
      parentId: known?.parentId ?? parentId,
      createdAt: known?.createdAt ?? accepted?.at ?? 0,
      text: textOf(text) || input.text,
      ...(Array.isArray(references) && { references: composerReferencesOf(references, run.projectId) }),
      ...(Array.isArray(promptTokens) && { promptTokens }),
      ...(Array.isArray(annotations) && { annotations: listOf(annotations) }),
      ...(ofOthers === true && { ofOthers }),
      status: appliedIds.includes(inputId) ? 'applied' : waiting,
      error: false,
      data: { ...known?.data, steering: true, inputId, ...(isText(queueItemId) && { queueItemId }) },
    };
    // Replacing it in place keeps its position in the conversation; only new ones go to the end.
    if (known) next[at] = message;
    else next.push(message);
  }
  return next;
}
