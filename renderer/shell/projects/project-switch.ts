// Which project a window works on, and how it moves from one to another.
import { createStore, type StoreApi } from 'zustand/vanilla';
import { DEFAULT_PROJECT_ID, PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import type { ProjectSummary } from '../../../config/contracts/project-answers.ts';

export interface WorkspaceQuery {
  projectId: string;
  /** The address asks for the workspace itself, not for wherever the user was last. */
  workspaceRequested: boolean;
}

export function readWorkspaceQuery(search: string): WorkspaceQuery {
  const query = new URLSearchParams(search);
  const projectId = query.get('project') ?? '';
  return {
    projectId: PROJECT_ID.test(projectId) ? projectId : '',
    workspaceRequested: query.has('workspace'),
  };
}

export type ProjectSwitch = { ok: true; projectId: string } | { ok: false };

/** Only a listed project that can be read may be switched to; the active one needs no list. */
export function resolveProjectSwitch(
  projects: readonly ProjectSummary[],
  activeId: string,
  requestedId: string,
): ProjectSwitch {
  const isOpenable = projects.some(({ projectId, unavailable }) => projectId === requestedId && !unavailable);
  return requestedId === activeId || isOpenable ? { ok: true, projectId: requestedId } : { ok: false };
}

export interface ActiveProject {
  readonly state: StoreApi<{ activeProjectId: string; activePluginDirty: boolean }>;
  /** The address asked for the workspace itself. */
  readonly initialProjectActivation: boolean;
  setActiveProjectId(projectId: string): void;
  setActivePluginDirty(dirty: boolean): void;
  selectProject(
    requestedId: string,
    projects: readonly ProjectSummary[],
    confirm: () => boolean | Promise<boolean>,
    beforeSwitch?: () => Promise<unknown>,
  ): void;
}

export function createActiveProject(
  first: string,
  notifyError: (error: unknown) => void,
  initialProjectActivation = true,
): ActiveProject {
  const state = createStore(() => ({
    activeProjectId: first || DEFAULT_PROJECT_ID,
    activePluginDirty: false,
  }));
  const active = () => state.getState().activeProjectId;
  const setActiveProjectId = (activeProjectId: string) => state.setState({ activeProjectId });
  let newestTicket = 0;

  async function switchAfter(step: () => Promise<unknown>, from: string, projectId: string): Promise<void> {
    newestTicket += 1;
    const ticket = newestTicket;
    // A later request, or a switch by another way, leaves this one without effect.
    const isCurrent = () => ticket === newestTicket && active() === from;
    try {
      await step();
      if (isCurrent()) setActiveProjectId(projectId);
    } catch (error) {
      if (isCurrent()) notifyError(error);
    }
  }

  return Object.freeze<ActiveProject>({
    state,
    initialProjectActivation,
    setActiveProjectId,
    setActivePluginDirty: (activePluginDirty) => state.setState({ activePluginDirty }),
    selectProject(requestedId, projects, confirm, beforeSwitch) {
      const from = active();
      const target = resolveProjectSwitch(projects, from, requestedId);
      if (!target.ok) return;
      if (target.projectId === from) {
        newestTicket += 1;
        return;
      }
      const proceed = (confirmed: boolean) => {
        if (!confirmed || active() !== from) return;
        if (beforeSwitch) void switchAfter(beforeSwitch, from, target.projectId);
        else {
          newestTicket += 1;
          setActiveProjectId(target.projectId);
        }
      };
      const answer = confirm();
      if (answer instanceof Promise) void answer.then(proceed);
      else proceed(answer);
    },
  });
}
