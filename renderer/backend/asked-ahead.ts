// What the first screen shows, asked for while its script is still on the way.
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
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
  const taking =
    (question: Question): Ask =>
    (payload) => {
      const key = keyOf(question, payload);
      const answer = answers.get(key);
      answers.delete(key);
      // Whoever opens the project follows it by himself.
      if (question === 'projectOpen') forget();
      return answer ?? askNow(question, payload);
    };
  const forget = () => {
    answers.clear();
    unfollow();
  };
  // Nobody else hears yet what others change.
  const unfollow = backend.onProjectChanged(() => answers.clear(), projectId);
  const names = Promise.allSettled([ask('projectList'), ask('projectCanvasList', { projectId })]);
  void ask('projectOpen', { projectId });
  return {
    names,
    backend: withOperations(backend, {
      projectList: taking('projectList') as LocalBackend['projectList'],
      projectCanvasList: taking('projectCanvasList') as LocalBackend['projectCanvasList'],
      projectOpen: taking('projectOpen') as LocalBackend['projectOpen'],
    }),
  };
}
