// The list of projects, and what can be done to whole projects. Its views turn failures into words.

import { createStore, type StoreApi } from 'zustand/vanilla';
import { createDefaultCanvasDocument } from '../../../config/canvas-model/document/default-canvas-document.ts';
import { type Failure, failureOf, renamed, thrown } from '../../../config/contracts/failure.ts';
import { UNGROUPED_PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import { textOf } from '../../../config/contracts/json-values.ts';
import type { ProjectArchiveAnswer, ProjectSummary } from '../../../config/contracts/project-answers.ts';
import { nextFreeName } from '../../../config/contracts/values/free-name.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { translateHere } from '../../i18n/translate.ts';
import type { CanvasPersistenceStatus } from '../../model/canvas-state.ts';
import { shownProjectTitle, UNTITLED_PROJECT } from '../../model/project/project-title.ts';
import { withExitGuard } from '../../persistence/persistence-registry.ts';
import { isEmptyProject } from './empty-project.ts';
import { newProjectId, titleFromPrompt } from './project-names.ts';
import type { ActiveProject } from './project-switch.ts';

export type ProjectCatalogState = 'loading' | 'ready' | 'error';

export interface ProjectDeletions {
  deleted: string[];
  failed: { projectId: string; reason: Failure }[];
}

export interface ProjectCatalogHost {
  backend(): LocalBackend;
  active: ActiveProject;
  authorityStatus(): CanvasPersistenceStatus;
  /** The newest revision that the window has seen of the active project. */
  projectRevision(): number;
  /** Saves what is pending on the open canvas. */
  flushPendingChanges(): Promise<void>;
  /** The same before another project is opened: the user may go although it failed. */
  saveBeforeLeaving(): Promise<unknown>;
  /** Nobody can edit the open canvas until the answer is called. */
  holdInput(): () => void;
  /** What models were told in the conversations of a project that is deleted. */
  forgetConversations(projectId: string): Promise<void>;
  /** Asks the user; called only when a plug-in editor holds unsaved changes. */
  confirmLeavingEditor(): Promise<boolean>;
}

export interface ProjectCatalog {
  readonly state: StoreApi<{
    projects: readonly ProjectSummary[];
    projectCatalogState: ProjectCatalogState;
    /** Raised to have the list read again. */
    reloads: number;
  }>;
  load(): Promise<void>;
  reloadProjectCatalog(): void;
  confirmProjectTransition(): Promise<boolean>;
  /** Names a project that came from a file anew where another one has its name: nobody would know which is the earlier state. */
  tellApart(projectId: string): Promise<void>;
  createProject(options?: { activate?: boolean; prompt?: string; agentProviderId?: string }): Promise<string>;
  moveProject(projectId: string, nextProjectId: string): Promise<void>;
  renameProject(projectId: string, displayName: string): Promise<void>;
  setProjectGroup(projectId: string, groupName: string): Promise<void>;
  deleteProject(projectId: string): Promise<void>;
  deleteProjects(projectIds: readonly unknown[]): Promise<ProjectDeletions>;
  restoreDeletedProject(deletionId: string): Promise<void>;
  /** Moves a project that can't be read out of the list; its files stay. */
  quarantineProject(projectId: string): Promise<void>;
  archiveProject(projectId: string): Promise<ProjectArchiveAnswer>;
  /** An empty project makes room for it. Any other one keeps its id, so the archive needs a new one. */
  restoreProjectArchive(archivePath: string, nextProjectId?: string): Promise<void>;
}

const BUSY = 'window_project_busy';
/** The project is there: it is the other id that can't be had. */
const OF_A_NEW_ID = { project_not_found: 'project_id_was_deleted' };

export function createProjectCatalog(host: ProjectCatalogHost): ProjectCatalog {
  const { active } = host;
  const state = createStore<ReturnType<ProjectCatalog['state']['getState']>>(() => ({
    projects: [],
    projectCatalogState: 'loading',
    reloads: 0,
  }));
  let hasLoaded = false;
  let newestLoad = 0;
  let replacement: Promise<string> | undefined;

  const activeId = () => active.state.getState().activeProjectId;
  const projects = () => state.getState().projects;
  const listed = (projectId: string) => projects().find((project) => project.projectId === projectId);
  /** The list is as old as its last load; the canvas of the active project has seen every edit since. */
  const revisionOf = (projectId: string): number | undefined => {
    const revision = listed(projectId)?.revision;
    return Number.isInteger(revision) && projectId === activeId()
      ? Math.max(revision!, host.projectRevision())
      : revision;
  };
  const reloadProjectCatalog = () => state.setState(({ reloads }) => ({ reloads: reloads + 1 }));

  async function load(): Promise<void> {
    newestLoad += 1;
    const thisLoad = newestLoad;
    if (!hasLoaded) state.setState({ projects: [], projectCatalogState: 'loading' });
    const answer: unknown = await host
      .backend()
      .projectList()
      .catch(() => undefined);
    // Before the first list, an older one is better than none.
    if (thisLoad !== newestLoad && (hasLoaded || !Array.isArray(answer))) return;
    if (!Array.isArray(answer)) {
      if (!hasLoaded) state.setState({ projects: [], projectCatalogState: 'error' });
      return;
    }
    hasLoaded = true;
    const found: ProjectSummary[] = answer;
    state.setState({
      projects: found.filter(({ projectId }) => projectId !== UNGROUPED_PROJECT_ID),
      projectCatalogState: 'ready',
    });
    const isMissing = !found.some(({ projectId }) => projectId === activeId());
    // The list was answered: a project that neither opens nor stands in it is gone.
    if (isMissing && thisLoad === newestLoad && ['error', 'unavailable'].includes(host.authorityStatus())) {
      await leaveFor(projects()).catch(() => {});
    }
  }

  /** Makes another project the active one: the first that can be read, or a fresh one. */
  async function leaveFor(remaining: readonly ProjectSummary[]): Promise<void> {
    const left = activeId();
    const next = remaining.find(({ unavailable }) => !unavailable);
    const projectId = next?.projectId ?? (await createReplacement(remaining));
    if (activeId() === left) active.setActiveProjectId(projectId);
  }

  /** The list may be read again while it is being created: one is enough. */
  function createReplacement(beside: readonly ProjectSummary[]): Promise<string> {
    replacement ??= createFresh(beside).finally(() => {
      replacement = undefined;
    });
    return replacement;
  }

  async function createFresh(
    beside: readonly ProjectSummary[],
    options: { prompt?: string; agentProviderId?: string } = {},
  ): Promise<string> {
    const title =
      titleFromPrompt(options.prompt ?? '') ||
      nextFreeName(
        UNTITLED_PROJECT,
        beside.map((project) => project.title),
      );
    const projectId = newProjectId(title);
    const { agentProviderId } = options;
    const initialDocument = createDefaultCanvasDocument(title, agentProviderId ? { agentProviderId } : {});
    const created = await host.backend().projectCreate({ projectId, initialDocument });
    if (created?.projectId !== projectId || !(created.revision >= 1)) {
      throw new Error('PROJECT_CREATE_RESULT_INVALID');
    }
    // Its name is taken at once, also before the list is read again.
    const { revision } = created;
    state.setState((now) => ({ projects: [{ projectId, title, revision }, ...now.projects] }));
    return projectId;
  }

  async function confirmProjectTransition(): Promise<boolean> {
    return !active.state.getState().activePluginDirty || host.confirmLeavingEditor();
  }

  async function deleteOnBackend(projectId: string): Promise<void> {
    const send = (revision?: number) =>
      host
        .backend()
        .projectDelete({ projectId, ...(Number.isInteger(revision) && { expectedRevision: revision }) });
    let answer = await send(revisionOf(projectId));
    const newer = answer?.ok === false ? answer.current?.revision : undefined;
    if (newer !== undefined) answer = await send(newer);
    // Another one of the same id, which may come from somebody, would go on with them.
    if (answer?.ok) return host.forgetConversations(projectId);
    throw new Error(
      answer?.error === 'revision_conflict' ? 'PROJECT_DELETE_CONFLICT' : 'PROJECT_DELETE_FAILED',
    );
  }

  /** Takes deleted projects off the list, and leaves the active one when it is among them. */
  async function forget(deleted: ReadonlySet<string>): Promise<void> {
    const remaining = projects().filter(({ projectId }) => !deleted.has(projectId));
    state.setState({ projects: remaining });
    // When no other can be opened now, the next load of the list tries again.
    if (deleted.has(activeId())) await leaveFor(remaining).catch(() => {});
    reloadProjectCatalog();
  }

  async function writeMetadata(
    code: string,
    expectedRevision: number | undefined,
    write: (expectedRevision: number) => Promise<{ ok: boolean }>,
  ): Promise<void> {
    if (expectedRevision === undefined) throw new Error(`${code}_UNAVAILABLE`);
    const answer = await write(expectedRevision);
    // After a conflict too: the next try needs the revision of now.
    reloadProjectCatalog();
    if (!answer?.ok) throw new Error(`${code}_CONFLICT`);
  }

  async function moveProject(projectId: string, nextProjectId: string): Promise<void> {
    const isActive = projectId === activeId();
    if (isActive && !(await confirmProjectTransition())) throw new Error('PROJECT_MOVE_CANCELLED');
    // What is written while the id changes would be stored under the former one, which is gone.
    const release = isActive ? host.holdInput() : () => {};
    try {
      if (isActive) await host.flushPendingChanges();
      const answer = await host
        .backend()
        .projectMove({ projectId, nextProjectId })
        .catch((error) => {
          throw listed(projectId) ? thrown(renamed(error, OF_A_NEW_ID)) : error;
        });
      if (!answer?.ok || answer.projectId !== nextProjectId) throw new Error('PROJECT_MOVE_RESULT_INVALID');
      // It keeps its name also before the list is read again.
      state.setState((now) => ({
        projects: now.projects.map((each) =>
          each.projectId === projectId ? { ...each, projectId: nextProjectId } : each,
        ),
      }));
      if (projectId === activeId()) active.setActiveProjectId(nextProjectId);
    } finally {
      release();
    }
    reloadProjectCatalog();
  }

  const restore = (archivePath: string, nextProjectId?: string) =>
    host
      .backend()
      .projectRestoreArchive({ archivePath, ...(nextProjectId && { nextProjectId }) })
      .catch((error) => {
        throw thrown(renamed(error, { ENOENT: 'project_archive_gone' }));
      });

  /** Steps aside first, and goes only once the archive is there. */
  async function restoreInPlaceOf(projectId: string, archivePath: string) {
    const aside = newProjectId('');
    await moveProject(projectId, aside);
    let answer: Awaited<ReturnType<typeof restore>>;
    try {
      answer = await restore(archivePath).catch(async (error) => {
        const isTaken = failureOf(error).code === 'project_target_exists';
        if (!isTaken || !(await isEmptyProject(host.backend(), projectId))) throw error;
        // The first project comes into being by being used, also in that moment; the id of a deleted one doesn't.
        await deleteOnBackend(projectId);
        return restore(archivePath);
      });
    } catch (error) {
      await moveProject(aside, projectId);
      throw error;
    }
    if (activeId() === aside) active.setActiveProjectId(projectId);
    await deleteOnBackend(aside);
    await forget(new Set([aside]));
    return answer;
  }

  async function tellApart(projectId: string): Promise<void> {
    try {
      const all = (await host.backend().projectList()) ?? [];
      const own = all.find((project) => project.projectId === projectId);
      const others = all.filter((project) => project !== own).map(({ title }) => title);
      const displayName = nextFreeName(own?.title ?? '', others);
      if (!own?.revision || displayName === own.title) return;
      await host.backend().projectRename({ projectId, displayName, expectedRevision: own.revision });
    } catch (error) {
      // The project is there all the same.
      console.warn('[projects] it keeps a name that another one has, too', error);
    }
  }

  const guarded = <Args extends unknown[], Result>(work: (...args: Args) => Promise<Result>) =>
    withExitGuard(work, BUSY);

  return Object.freeze<ProjectCatalog>({
    state,
    load,
    reloadProjectCatalog,
    confirmProjectTransition,
    tellApart,
    createProject: guarded(async ({ activate = true, prompt, agentProviderId } = {}) => {
      if (!(await confirmProjectTransition())) return activeId();
      const left = activeId();
      if (activate) await host.saveBeforeLeaving();
      const projectId = await createFresh(projects(), { prompt, agentProviderId });
      // Who went elsewhere meanwhile stays there.
      if (activate && activeId() === left) active.setActiveProjectId(projectId);
      reloadProjectCatalog();
      return projectId;
    }),
    moveProject: guarded(moveProject),
    renameProject: guarded(async (projectId, displayName) => {
      let expectedRevision = revisionOf(projectId);
      if (!Number.isInteger(expectedRevision)) {
        const fresh = (await host.backend().projectList()) ?? [];
        expectedRevision = fresh.find((project) => project.projectId === projectId)?.revision;
      }
      await writeMetadata('PROJECT_RENAME', expectedRevision, (revision) =>
        host.backend().projectRename({ projectId, displayName, expectedRevision: revision }),
      );
    }),
    setProjectGroup: guarded(async (projectId, groupName) => {
      await writeMetadata('PROJECT_GROUP', revisionOf(projectId), (revision) =>
        host.backend().projectSetGroup({ projectId, groupName, expectedRevision: revision }),
      );
    }),
    deleteProject: guarded(async (projectId) => {
      if (projectId === activeId() && !(await confirmProjectTransition())) {
        throw new Error('PROJECT_DELETE_CANCELLED');
      }
      await deleteOnBackend(projectId);
      await forget(new Set([projectId]));
    }),
    deleteProjects: guarded(async (projectIds) => {
      const wanted = new Set(projectIds.map((id) => String(id ?? '')).filter(Boolean));
      const answer: ProjectDeletions = { deleted: [], failed: [] };
      if (wanted.size === 0) return answer;
      if (wanted.has(activeId()) && !(await confirmProjectTransition())) {
        throw new Error('PROJECT_DELETE_CANCELLED');
      }
      for (const projectId of wanted) {
        try {
          await deleteOnBackend(projectId);
          answer.deleted.push(projectId);
        } catch (error) {
          answer.failed.push({ projectId, reason: failureOf(error) });
        }
      }
      await forget(new Set(answer.deleted));
      return answer;
    }),
    restoreDeletedProject: guarded(async (deletionId) => {
      await host.backend().projectRestoreDeleted({ deletionId });
      reloadProjectCatalog();
    }),
    quarantineProject: guarded(async (projectId) => {
      try {
        const backend = host.backend();
        if (!backend.offers('projectQuarantine')) throw new Error('project_quarantine_unavailable');
        await backend.projectQuarantine({ projectId });
      } catch (error) {
        // It may be readable again.
        reloadProjectCatalog();
        throw error;
      }
      await forget(new Set([projectId]));
    }),
    archiveProject: guarded(async (projectId) => {
      if (projectId === activeId()) await host.flushPendingChanges();
      const name = shownProjectTitle(listed(projectId)?.title ?? '', translateHere);
      const answer = await host.backend().projectArchive({ projectId, name });
      if (!answer?.ok || answer.projectId !== projectId || !answer.archivePath) {
        throw new Error('PROJECT_ARCHIVE_RESULT_INVALID');
      }
      return answer;
    }),
    restoreProjectArchive: guarded(async (archivePath, nextProjectId) => {
      const answer = await restore(archivePath, nextProjectId).catch(async (error) => {
        const { code, values } = failureOf(error);
        const taken = textOf(values?.projectId);
        const isInTheWay = code === 'project_target_exists' && taken && !nextProjectId;
        if (!isInTheWay || !(await isEmptyProject(host.backend(), taken))) throw error;
        return restoreInPlaceOf(taken, archivePath);
      });
      if (!answer?.ok || !answer.projectId) throw new Error('PROJECT_RESTORE_RESULT_INVALID');
      if (nextProjectId) await tellApart(answer.projectId);
      reloadProjectCatalog();
    }),
  });
}
