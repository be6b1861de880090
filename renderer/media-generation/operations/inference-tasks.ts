// What the models on this machine are at work on, asked for only while somebody looks at one of their tasks.
import { isSameText } from '../../../config/contracts/json-values.ts';
import type { LocalInferenceTask } from '../../../config/contracts/models/inference-activity.ts';
import { type ForegroundPoll, pollInForeground } from '../../backend/foreground-poll.ts';
import { getLocalBackend, type LocalBackend } from '../../backend/local-backend.ts';

export interface InferenceTasksCollaborators {
  backend(): Pick<LocalBackend, 'localInferenceActivity'>;
  startPoll(poll: () => Promise<boolean>): ForegroundPoll;
}

/**
 * One poll serves all subscriptions of a project; `followers` counts them and decides when the
 * poll ends.
 */
interface FollowedProject {
  followers: number;
  poll: ForegroundPoll;
}

export function createInferenceTasks({ backend, startPoll }: InferenceTasksCollaborators) {
  const listeners = new Map<string, Set<() => void>>();
  const projects = new Map<string, FollowedProject>();
  // Replaced as a whole with each publication, so a task that is no longer told can't be found any
  // more.
  let tasks: ReadonlyMap<string, LocalInferenceTask> = new Map();

  /** Answers whether anything is new. */
  function publishLocalInferenceTasks(told: readonly LocalInferenceTask[]): boolean {
    const earlier = tasks;
    tasks = new Map(
      told.map((task) => {
        // A task with the same content keeps its earlier object. The comparisons by identity below
        // depend on this: without it, each poll would look like a change.
        const known = earlier.get(task.taskId);
        return [task.taskId, known && isSameText(known, task) ? known : task];
      }),
    );
    // The copies let a listener subscribe or end its subscription while it is being called. A task
    // that has vanished is told too, since its object gives way to undefined.
    for (const [taskId, own] of [...listeners]) {
      if (earlier.get(taskId) !== tasks.get(taskId)) for (const listener of [...own]) listener();
    }
    // The size shows removals, the identities show new or changed tasks. If one task replaces
    // another, the size stays the same, but the new id has no earlier object.
    return earlier.size !== tasks.size || [...tasks].some(([taskId, task]) => earlier.get(taskId) !== task);
  }

  function follow(projectId: string): FollowedProject {
    const poll = startPoll(async () => {
      const activity = await backend().localInferenceActivity({ projectId });
      // Without an answer the tasks stay as they were, and nothing counts as new.
      return activity !== undefined && publishLocalInferenceTasks(activity.tasks);
    });
    return { followers: 0, poll };
  }

  return Object.freeze({
    publishLocalInferenceTasks,
    /** Something has changed at one of the project's tasks. Nobody is asked where nobody looks. */
    wakeInferenceTasks(projectId: string): void {
      projects.get(projectId)?.poll.wake();
    },
    findInferenceTask: (taskId: string): LocalInferenceTask | undefined => tasks.get(taskId),

    subscribeInferenceTask(projectId: string, taskId: string, listener: () => void): () => void {
      // Only the first follower of a project starts a poll; `follow` begins at zero, and the count
      // goes up here.
      const project = projects.get(projectId) ?? follow(projectId);
      projects.set(projectId, project);
      project.followers += 1;
      const own = listeners.get(taskId) ?? new Set();
      listeners.set(taskId, own.add(listener));
      return () => {
        // Ending twice in a row must not lower the count twice, or the poll would stop while
        // others still follow.
        if (!own.delete(listener)) return;
        if (own.size === 0 && listeners.get(taskId) === own) listeners.delete(taskId);
        project.followers -= 1;
        if (project.followers > 0) return;
        // The last follower stops the poll, and the next one starts a new one. The tasks told so
        // far can still be found.
        project.poll.dispose();
        projects.delete(projectId);
      };
    },
  });
}

export const { publishLocalInferenceTasks, wakeInferenceTasks, findInferenceTask, subscribeInferenceTask } =
  createInferenceTasks({ backend: getLocalBackend, startPoll: pollInForeground });
