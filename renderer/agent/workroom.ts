// What a conversation works with in its window: its way to models, its tools, what it has learnt, and what it knows of requests that
// were left or have stopped. Nothing happens here by itself.
import { createStore } from 'zustand/vanilla';
import { isText, listOf, objectOf } from '../../config/contracts/json-values.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { filesStartedWith } from '../backend/workspace-files.ts';
import { pause } from '../persistence/pause.ts';
import { isPersistencePreparing, registerExitGuard } from '../persistence/persistence-registry.ts';
import { leftPhoneOf } from '../settings/left-phones.ts';
import { readApplicationSettings } from '../settings/stored-settings.ts';
import { createActionRuntime } from './actions/action-runtime.ts';
import { createWordsOfOthers } from './actions/words-of-others.ts';
import type { AgentPlace } from './agent-place.ts';
import { createCanvasBeside } from './canvas-beside.ts';
import { createStoppedRequests } from './controller/stopped-requests.ts';
import { createUserQuestions } from './controller/user-questions.ts';
import { writtenOnPhone } from './conversations/brought-words.ts';
import { isLeftByDeleted } from './conversations/conversation-branch.ts';
import { lockOfConversation } from './conversations/conversation-lock.ts';
import type { AgentConversationStore } from './conversations/conversation-store.ts';
import { createForsakenWork } from './conversations/runs/forsaken-work.ts';
import type { SetActivities } from './conversations/runs/live-activities.ts';
import { showChild } from './delegation/shown-children.ts';
import { holdsWordsOfOthers } from './intent/own-words.ts';
import { createLearning } from './learning/learning.ts';
import { createLearningNotices } from './learning/learning-notices.ts';
import { type AgentServiceState, createOneAtATime } from './one-at-a-time.ts';
import { bindApproval, checkpointController, children, toolbox } from './page-tools.ts';
import { createRequestTurns } from './request-turns.ts';
import { createAgentSkillHost } from './skills/skill-host.ts';
import type { AgentTransport, TurnRequest } from './turns/agent-transport.ts';
import { createPageTransport, pageLedger as ledger } from './turns/page-transport.ts';

const QUIET_MS = 1500;

export type Workroom = ReturnType<typeof createWorkroom>;

/**
 * Builds the parts in the order in which they need each other. Some closures name constants that
 * are declared further down, such as wordsOfOthers in stream and turns in quiet, so they may run
 * only once those lines have been passed.
 */
export function createWorkroom(place: AgentPlace, conversation: AgentConversationStore) {
  const { projectId, canvasId } = place;
  const backend = () => getLocalBackend({ projectId, canvasId });
  const state = createStore<AgentServiceState>(() => ({
    isAnswering: false,
    isPreparing: false,
    isElsewhere: false,
    hasUnfinished: false,
    activities: [],
  }));
  // The change gets the current list and returns the next one. setState merges, so the other flags
  // of the state stay as they are.
  const setActivities: SetActivities = (change) =>
    state.setState(({ activities }) => ({ activities: change(activities) }));
  const canvas = createCanvasBeside(place, backend);
  const page = createPageTransport(place.catalogProblem);
  const transport: AgentTransport = Object.freeze({
    ...page,
    // Replaces the stream of the page's transport and leaves its other methods alone. A canvas
    // that can't be read doesn't keep the request from being sent.
    async stream(request: TurnRequest) {
      // What can't be read is asked for again once something depends on it.
      await canvas.look().catch(() => {});
      // Spread last, so what hearMessage returns wins over fields of the same name in the request.
      return page.stream({ ...request, ...wordsOfOthers.hearMessage(request) });
    },
  });
  /** A branch begins with what was said and read in another conversation. */
  const threads = () => {
    const { conversation: now } = conversation.state.getState();
    // Origins come first and the conversation itself last: branched from 'a', conversation 'b'
    // gives ['a', 'b'].
    return [...listOf(now?.branchedFrom).filter(isText), conversation.id];
  };
  /** Its model still knows what came of these. */
  async function earlier<Run>(runsOf: (projectId: string, threadKey: string) => Promise<readonly Run[]>) {
    // Asks for all threads at once, yet Promise.all keeps their order, so runs of the origins
    // precede its own. If one thread can't be read, the whole answer fails.
    return (await Promise.all(threads().map((id) => runsOf(projectId, id)))).flat();
  }
  const earlierCalls = () => earlier(ledger.heard);
  const wordsOfOthers = createWordsOfOthers({
    // Goes from the nearest source to the farthest and stops at the first yes: flags on the
    // messages in memory, then what a deleted conversation left, then the project as the backend
    // knows it.
    async isOfOthers() {
      const { conversation: now } = conversation.state.getState();
      if (now?.messages.some(({ ofOthers }) => ofOthers === true)) return true;
      if (now && (await isLeftByDeleted(now, backend()))) return true;
      return backend().projectHoldsWordsOfOthers({ projectId });
    },
    ...{ look: canvas.look, nodes: canvas.nodes },
    // Gathers canvas settings, what was written in these threads, and the data of the nodes, and
    // looks for a left phone in all of it together. Any match counts as yes.
    async isOfLeftPhone() {
      const said = await writtenOnPhone(backend(), projectId, threads());
      const written = [objectOf(canvas.settings()), ...said, ...canvas.nodes().map(({ data }) => data)];
      return (await leftPhoneOf(backend(), written)) !== undefined;
    },
    // Takes calls of whatever status, and the requests after them; the action runtime below gets
    // succeeded calls only.
    earlier: async () => [...(await earlierCalls()), ...(await earlier(ledger.requests))],
  });
  const actions = createActionRuntime({
    ledger,
    methods: toolbox.methods,
    // The canvas comes from whoever acts and may differ from the one this room was made for; the
    // project stays fixed.
    backend: ({ canvasId: scope }) => getLocalBackend({ projectId, canvasId: scope }),
    ...(place.media && { media: place.media }),
    savePage: place.savePage,
    guardExit: registerExitGuard,
    isClosing: isPersistencePreparing,
    bindApproval,
    startedWith: filesStartedWith,
    wordsOfOthers,
    earlier: async () => (await earlierCalls()).filter(({ status }) => status === 'succeeded'),
  });
  // The children come from a module and aren't bound to one room, so both project and thread must
  // match before a child is shown in this conversation.
  children.subscribe((child) => {
    if (child.owner.projectId === projectId && child.owner.threadKey === conversation.id) {
      showChild(conversation, child);
    }
  });

  // One lock is shared by forsaken work, stopped requests and turns. Giving any of them a lock of
  // its own would let them act on the same conversation without waiting for each other.
  const lock = lockOfConversation(projectId, conversation.id);
  const records = { projectId, ledger, backend, checkpointController };
  const cancelProvider = transport.cancel;
  const forsaken = createForsakenWork({ ...records, conversation, lock, cancelProvider });
  const stoppedRequests = createStoppedRequests({ ...records, lock, threadKey: conversation.id });
  const turns = createOneAtATime({ state, conversation, lock, forsaken, stoppedRequests });

  const learning = createLearning({
    projectId,
    canvasId,
    backend,
    canvasSettings: place.canvasSettings,
    transport,
    settings: () => readApplicationSettings({}),
    hasReadOthers: wordsOfOthers.wereRead,
    async quiet() {
      // Pauses at least once, and again for as long as a turn is found running at the end of a
      // pause. A turn that ends after 2000 ms is seen at 1500 and found gone at 3000, so quiet
      // comes after about 3 s.
      do await pause(QUIET_MS);
      while (turns.now());
    },
    tell: createLearningNotices(),
  });
  const { recall } = learning;
  return Object.freeze({
    ...{ state, setActivities, backend, transport, actions, forsaken, stoppedRequests, turns, learning },
    wordsOfOthers,
    userQuestions: createUserQuestions((answer) => {
      // An answer to a question can bring in foreign text just as a message can, so it is checked
      // in the same shape, as userText.
      if (holdsWordsOfOthers({ userText: answer })) wordsOfOthers.hearRequest();
    }),
    skills: createAgentSkillHost(backend, wordsOfOthers.hear),
    turnOf: createRequestTurns({
      ...{ place, conversation, transport, actions, wordsOfOthers, backend, recall },
    }),
    isTelling: actions.isTelling,
  });
}
