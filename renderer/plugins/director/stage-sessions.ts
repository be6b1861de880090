// What was done on a stage is taken back and done again there, also after it was closed and opened again.
import type { DirectorScene } from '../../../config/contracts/plugins/director/scene.ts';
import { EMPTY_HISTORY, historyAt } from '../../../config/contracts/plugins/director/scene-edit.ts';
import type { DirectorEditorSession } from './director-commits.ts';

export interface StageSessions {
  /** The steps of a stage from where its scene stands now. */
  open(stage: string, scene: DirectorScene): DirectorEditorSession;
}

const MOST_STAGES = 20;

export function createStageSessions(): StageSessions {
  const sessions = new Map<string, DirectorEditorSession>();
  return Object.freeze<StageSessions>({
    open(stage, scene) {
      const session = sessions.get(stage) ?? { history: EMPTY_HISTORY };
      session.history = historyAt(session.history, scene);
      sessions.delete(stage);
      sessions.set(stage, session);
      if (sessions.size > MOST_STAGES) sessions.delete(sessions.keys().next().value!);
      return session;
    },
  });
}

/** Of the page. */
export const stageSessions = createStageSessions();
