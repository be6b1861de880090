// Keeps a project loaded in the backend while a window shows it, and lets go of it some time after.
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { type LoadConversations, withoutConversations } from '../../persistence/conversation-port.ts';
import {
  isProjectReleased,
  PROJECT_MEMORY_ACTIVATE_EVENT,
  PROJECT_MEMORY_RELEASE_EVENT,
} from './project-memory.ts';

/**
 * Goes out in three forms: active true as the heartbeat, active false as the farewell, and active
 * false with probe true as the question.
 */
export interface PresenceCall {
  projectId: string;
  token: string;
  active: boolean;
  /** Only asks whether the project could go. */
  probe?: boolean;
}

export type SendPresence = (call: PresenceCall) => Promise<{ ok?: boolean; canRelease?: boolean }>;

const HEARTBEAT_MS = 30_000;
/**
 * 15 minutes after a project is hidden or left; later attempts follow one minute after the one
 * before has ended.
 */
const FIRST_PROBE_MS = 900_000;
const NEXT_PROBE_MS = 60_000;

export interface ProjectMemoryPresence {
  /** Follows one project as shown or not. Answers the end of that. */
  follow(projectId: string, shown: boolean): () => void;
}

/** One for each part of the page that shows a project. */
export function createProjectMemoryPresence(
  send: SendPresence | undefined,
  {
    loadConversations = withoutConversations,
    target = window,
  }: { loadConversations?: LoadConversations; target?: Pick<EventTarget, 'dispatchEvent'> } = {},
): ProjectMemoryPresence {
  const token = randomUUID();
  // An entry stands from the start of a countdown until it is cancelled or the project is let go.
  // The object itself is the mark by which a running attempt knows that it still counts.
  const probes = new Map<string, { timer?: ReturnType<typeof setTimeout> }>();
  let lastCall: Promise<unknown> = Promise.resolve();
  const tell = (name: string, projectId: string) =>
    target.dispatchEvent(new CustomEvent(name, { detail: { projectId } }));

  /** One after the other: a farewell must not overtake the heartbeat before it. */
  function call(presence: PresenceCall, isOver: () => boolean): void {
    // The catch sits inside the chain, so a failed call does not block the next. isOver is asked
    // at the time of failure: once the project is left, failures stay quiet, those of the farewell
    // included.
    lastCall = lastCall
      .then(() => send!(presence))
      .catch((error) => isOver() || console.warn('PROJECT_MEMORY_PRESENCE_FAILED', error));
  }

  function cancelProbe(projectId: string): void {
    clearTimeout(probes.get(projectId)?.timer);
    probes.delete(projectId);
  }

  function scheduleProjectMemoryRelease(projectId: string): void {
    // A countdown that runs is not started over: hidden at minute 0 and again at minute 5, a
    // project is still first probed at minute 15.
    if (probes.has(projectId)) return;
    const probe: { timer?: ReturnType<typeof setTimeout> } = {};
    // Compares the object rather than asking for the key, since showing and leaving again puts a
    // new probe under the same project.
    const isCancelled = () => probes.get(projectId) !== probe;
    const attempt = async (): Promise<void> => {
      try {
        const { canRelease } = await send!({ projectId, token, active: false, probe: true });
        const conversations = await loadConversations();
        // The project may have been shown again during either wait, so this comes before anything
        // is let go.
        if (isCancelled()) return;
        // releaseProjectBodies comes last because it acts: it runs only when the backend and the
        // residents of this window both agree.
        if (canRelease && isProjectReleased(projectId) && conversations.releaseProjectBodies(projectId)) {
          tell(PROJECT_MEMORY_RELEASE_EVENT, projectId);
          cancelProbe(projectId);
        }
      } catch (error) {
        if (!isCancelled()) console.warn('PROJECT_MEMORY_RELEASE_FAILED', error);
      }
      // Reached after a refusal and after a failure alike, so both are tried again. After a
      // release, cancelProbe has removed the entry and no timer follows.
      if (!isCancelled()) probe.timer = setTimeout(attempt, NEXT_PROBE_MS);
    };
    probes.set(projectId, probe);
    probe.timer = setTimeout(attempt, FIRST_PROBE_MS);
  }

  return Object.freeze<ProjectMemoryPresence>({
    follow(projectId, shown) {
      if (!send) return () => {};
      if (!shown) {
        scheduleProjectMemoryRelease(projectId);
        // Ending this does not stop the countdown; only showing the project again does.
        return () => {};
      }
      let isOver = false;
      cancelProbe(projectId);
      // Waits for the current turn to end, so watchers that register later in it still hear the
      // event, and a project left within the same turn sends none.
      queueMicrotask(() => {
        if (!isOver) tell(PROJECT_MEMORY_ACTIVATE_EVENT, projectId);
      });
      loadConversations()
        .then((conversations) => conversations.resumeProjectBodies(projectId))
        .catch((error) => console.warn('PROJECT_SESSION_RELOAD_FAILED', error));
      const beat = () => call({ projectId, token, active: true }, () => isOver);
      // setInterval first fires after 30 seconds, so the first heartbeat is sent by hand.
      beat();
      const heartbeat = setInterval(beat, HEARTBEAT_MS);
      return () => {
        isOver = true;
        clearInterval(heartbeat);
        call({ projectId, token, active: false }, () => isOver);
        scheduleProjectMemoryRelease(projectId);
      };
    },
  });
}
