/*
 * Gathers what one request of the user needs before the model is asked: the system prompt with a
 * note on the canvas, memories, tools, actions and ways to find the card that is meant.
 * createRequestTurns is bound to one place; the function it returns is called for each request.
 * The RunningAnswer passed in is shared with whoever runs the request: its signal stops the work,
 * and the id and budget written to it later are read by the helpers and by the confirmation of
 * films. So onRequestId has to be called before those can refer to the request.
 */
import { systemText } from '../../config/contracts/agents/system-text.ts';
import { type JsonObject, textOf } from '../../config/contracts/json-values.ts';
import type { LocalBackend } from '../backend/local-backend.ts';
import type { ActionRuntime } from './actions/action-runtime.ts';
import type { WordsOfOthers } from './actions/words-of-others.ts';
import type { AgentPlace } from './agent-place.ts';
import { ROLE_TEXTS } from './controller/role-texts.ts';
import type { AgentConversationStore } from './conversations/conversation-store.ts';
import { childExecutor } from './delegation/child-executor.ts';
import { speaksOfPictures } from './intent/direct-media.ts';
import type { SaidByUser } from './intent/own-words.ts';
import { createRequestTools } from './intent/request-tools.ts';
import { canvasNote, cardsInSight } from './methods/canvas/canvas-summary.ts';
import { resolveMediaSourceNode } from './methods/media/media-source.ts';
import { readGenerationConfirmation } from './methods/media/planned-card.ts';
import type { RunningAnswer } from './one-at-a-time.ts';
import { mediaPromptsOf, openEditors, toolbox } from './page-tools.ts';
import type { AgentTransport, ChosenProvider } from './turns/agent-transport.ts';
import { pageLedger as ledger } from './turns/page-transport.ts';
import { systemPromptFor } from './turns/system-prompt.ts';

interface Host {
  readonly place: Pick<AgentPlace, 'projectId' | 'canvasId' | 'nodes' | 'selectedNodes' | 'media'>;
  readonly conversation: AgentConversationStore;
  readonly transport: AgentTransport;
  readonly actions: ActionRuntime;
  readonly wordsOfOthers: Pick<WordsOfOthers, 'wereMet'>;
  backend(): LocalBackend;
  /** What is remembered that bears on it. */
  recall(text: string): Promise<string>;
}

/**
 * Derived from what the inner function returns, so a field added there is known to its users
 * without a second declaration.
 */
export type RequestTurn = Awaited<ReturnType<ReturnType<typeof createRequestTurns>>>;

export function createRequestTurns(host: Host) {
  const { place, conversation, transport, actions, wordsOfOthers, backend, recall } = host;
  // Read once: these turns stay with this canvas, and another one needs its own call. Cards and
  // selection are read anew for each request.
  const { projectId, canvasId } = place;
  // A function, so that tools which came or went with a refresh of the toolbox are seen at the
  // next use.
  const catalog = () => toolbox.catalog(projectId);
  const toolsFor = createRequestTools(catalog);
  const helperOf = (chosen: ChosenProvider, own: RunningAnswer) =>
    childExecutor({
      chosen,
      // Read when a helper asks, not when it is made, because the id of the request isn't known
      // until the server has given it. With a policy but no root id yet, the answer is undefined.
      budget() {
        const { policy, rootRequestId } = own.budget ?? {};
        return policy && rootRequestId
          ? { policy, rootRequestId, rootThreadKey: conversation.id }
          : undefined;
      },
      ...{ ledger, texts: ROLE_TEXTS, place: { projectId, canvasId } },
      transport,
      catalog,
      // A helper's actions get its own refusals, and neither the user's words nor a further
      // helper, unlike those of the request itself below.
      actions: (refusalOf) => actions.begin(refusalOf),
    });

  return async function turnOf(own: RunningAnswer, said: SaidByUser, chosen: ChosenProvider) {
    const text = said.userText;
    // Taken before anything is awaited, so the note on the canvas and the cards in sight speak of
    // the same selection even if the user clicks elsewhere meanwhile.
    const selected = place.selectedNodes();
    // Neither needs the other, so they run side by side; if one fails, there is no turn.
    const [memory, canvas] = await Promise.all([
      recall(text),
      canvasNote(backend(), { projectId, canvasId }, selected, openEditors({ projectId, canvasId })),
    ]);
    const { messages = [] } = conversation.state.getState().conversation ?? {};
    const earlier = messages.filter(({ role }) => role === 'user').map((message) => message.text);
    async function bindMediaTarget(method: string, params: JsonObject): Promise<JsonObject> {
      // Opened at each call, so that the target is sought among the cards as they are by then. If
      // there is no project to open, the parameters go back unchanged.
      const opened = await backend().projectOpen({ projectId, canvasId });
      return opened ? resolveMediaSourceNode(method, opened.document, params, said, projectId) : params;
    }
    const tools = toolsFor({
      userText: text,
      earlierText: earlier.at(-1),
      cards: cardsInSight(place.nodes(), selected, said.providerPrompt),
      provider: chosen.provider,
    });
    // standsAlone holds only if nothing was remembered and no earlier message of the user speaks
    // of pictures; a single one that does makes it false.
    return {
      chosen,
      systemPrompt: systemText(systemPromptFor(chosen, ROLE_TEXTS.roles), canvas),
      memory,
      recall,
      transport,
      actions: actions.begin(tools.refusalOf, said, helperOf(chosen, own)),
      tools,
      mediaPrompts: mediaPromptsOf({ projectId, canvasId }),
      standsAlone:
        !memory && !messages.some((message) => message.role === 'user' && speaksOfPictures(message.text)),
      signal: own.stop.signal,
      bindMediaTarget,
      // No parameters are given, so an id that comes out was found by resolveMediaSourceNode.
      // Empty text becomes undefined, which means no card.
      sourceNode: async (method: string) =>
        textOf((await bindMediaTarget(method, {})).sourceNodeId) || undefined,
      async readFilm(params: JsonObject, first: boolean) {
        const at = { projectId, canvasId, threadKey: conversation.id, provider: chosen.provider };
        // Put together at each call, since the id of the request may have arrived after the turn
        // was made.
        const call = {
          place: { ...at, requestId: own.requestId ?? '' },
          ...{ actionId: '', signal: own.stop.signal, backend: backend(), said },
          // It knows which model makes a further film. Without it another one would be asked about.
          ...(place.media && { media: place.media }),
          hasReadOthers: wordsOfOthers.wereMet,
        };
        return readGenerationConfirmation(params, call, first);
      },
      onRequestId(requestId: string) {
        own.requestId = requestId;
        // The first id stays the root, while requestId follows the latest: after "r1" and "r2",
        // requestId is "r2" and the cost is still counted with "r1". A root that was set
        // beforehand is kept as well.
        if (own.budget) own.budget.rootRequestId ??= requestId;
      },
    };
  };
}
