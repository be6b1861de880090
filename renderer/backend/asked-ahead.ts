// What the first screen shows, asked for while its script is still on the way.
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import type { ProjectSnapshot } from '../../config/contracts/project-answers.ts';
import { withOperations } from './local-backend.ts';

type Question = 'projectList' | 'projectCanvasList' | 'projectOpen';
type Ask = (payload?: object) => Promise<unknown>;

export interface AnswersAhead {
  /** The same backend, which has these answers ready and gives each of them once. */
  backend: LocalBackend;
  /** Settled once the names in the frame of the window are there, or can't be had. */
  names: Promise<unknown>;
}

export function askAhead(backend: LocalBackend, projectId: string): AnswersAhead {
  const answers = new Map<string, Promise<unknown>>();
  const keyOf = (question: Question, payload?: object) => JSON.stringify([question, payload]);
  const askNow = (question: Question, payload?: object) => (backend[question] as Ask)(payload);
  const ask = (question: Question, payload?: object) => {
    const answer = askNow(question, payload);
    // Whoever takes it hears of its failure.
    answer.catch(() => {});
    answers.set(keyOf(question, payload), answer);
    return answer;
  };
  const take = (question: Question, payload?: object) => {
    const key = keyOf(question, payload);
    const answer = answers.get(key) ?? askNow(question, payload);
    answers.delete(key);
    return answer;
  };
  // Nobody else hears yet what others change. The news of earlier changes come as well.
  let newest = 0;
  const unfollow = backend.onProjectChanged(({ revision = 0 }) => {
    newest = Math.max(newest, revision);
  }, projectId);
  const takeProject = async (payload: object) => {
    try {
      const snapshot = (await take('projectOpen', payload)) as ProjectSnapshot;
      return snapshot.projectId === projectId && snapshot.revision < newest
        ? await backend.projectOpen(payload as { projectId: string })
        : snapshot;
    } finally {
      // Whoever opens the project follows it by himself.
      unfollow();
      newest = 0;
      answers.clear();
    }
  };
  const names = Promise.allSettled([ask('projectList'), ask('projectCanvasList', { projectId })]);
  void ask('projectOpen', { projectId });
  return {
    names,
    backend: withOperations(backend, {
      projectList: (() => take('projectList')) as LocalBackend['projectList'],
      projectCanvasList: ((payload) =>
        take('projectCanvasList', payload)) as LocalBackend['projectCanvasList'],
      projectOpen: takeProject,
    }),
  };
}
