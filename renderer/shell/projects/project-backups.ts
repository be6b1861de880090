// Writes the open project into its backup file: whenever the user saves, and every few minutes while there is something new.
import { failureOf, finding } from '../../../config/contracts/failure.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { ProjectBackup } from '../../../config/contracts/project-answers.ts';
import { retryableSaveError } from '../../model/canvas-state.ts';
import type { CanvasStore } from '../../model/canvas-store.ts';
import { announceSaveFailure, SAVE_RECEIPT_EVENT } from '../../model/saving/save-notices.ts';
import { shownViewport } from '../../model/viewport/canvas-camera.ts';
import { WORKSPACE_SAVE_REQUEST_EVENT } from '../../persistence/backup-request.ts';
import { betweenGestures } from '../../persistence/between-gestures.ts';
import { type LoadConversations, withoutConversations } from '../../persistence/conversation-port.ts';
import { flushPersistenceScope, isPersistencePreparing } from '../../persistence/persistence-registry.ts';
import type { SavingSettingsStore } from '../../settings/saving-settings.ts';
import { HELD_SAVE_RECEIPT_EVENT } from '../stage/save-toast.ts';
import { projectFileNotice } from './project-file-notice.ts';

export interface ProjectBackupHost {
  backend(): LocalBackend;
  /** That of the open project: another one for each time that a project is opened. */
  canvas(): CanvasStore;
  /** Called back whenever the open project, or its state, changes. */
  onChange(listener: () => void): () => void;
  settings: SavingSettingsStore;
  loadConversations?: LoadConversations;
}

export interface ProjectBackups {
  /** Answers whether the backup is up to date. Never fails: the user is told. */
  save(kind?: 'manual' | 'auto'): Promise<boolean>;
  /** Answers the user's requests and keeps the time, until the answer is called. */
  start(): () => void;
}

interface RunningBackup {
  canvas: CanvasStore;
  directory: string;
  /** Also when the user asked while a timed one was under way. */
  isManual: boolean;
  promise: Promise<boolean>;
}

const MINUTE_MS = 60_000;

/**
 * Stores all that the window shows of a project, so that a file made of it holds the same. With `checkpointDrafts`, also
 * what is being typed.
 */
export async function flushWorkspaceForBackup(
  projectId: string,
  flushCanvas: () => Promise<void> = () =>
    flushPersistenceScope({ projectId, resource: 'canvas' }).then(() => {}),
  checkpointDrafts = false,
  loadConversations: LoadConversations = withoutConversations,
): Promise<void> {
  if (checkpointDrafts) await flushPersistenceScope({ projectId }, { checkpointDrafts });
  await flushCanvas();
  try {
    await (await loadConversations()).flushAllAgentConversationPersistence();
  } catch (cause) {
    throw new Error('project_chats_unsaved', { cause });
  }
}

export function createProjectBackups(host: ProjectBackupHost): ProjectBackups {
  const { settings } = host;
  let running: RunningBackup | null = null;
  /** What the last backup was made of. */
  let last: { canvas: CanvasStore; signature: string; revision: number } | null = null;
  /** The projects whose user has read what a backup leaves out. */
  const told = new Set<string>();

  const store = (canvas: CanvasStore, isRequested: boolean) =>
    flushWorkspaceForBackup(
      canvas.projectId,
      () => canvas.flushPendingChanges(isRequested),
      // A text that is being typed belongs to what the user wants to keep; the clock must not end his typing.
      isRequested,
      host.loadConversations,
    );

  /** Whether the window holds anything that the last backup doesn't. What can't be stored, the next one tells. */
  const hasNews = (canvas: CanvasStore): Promise<boolean> =>
    store(canvas, true).then(
      () => last?.canvas !== canvas || canvas.getState().projectRevision > last.revision,
      () => true,
    );

  async function save(kind: 'manual' | 'auto' = 'manual'): Promise<boolean> {
    if (isPersistencePreparing()) return false;
    const canvas = host.canvas();
    const isManual = kind === 'manual';
    const { autoSaveDirectory: directory } = settings.current();
    const isCurrent = () => host.canvas() === canvas;
    if (running?.canvas === canvas) {
      if (running.directory === directory) {
        running.isManual ||= isManual;
        const isDone = await running.promise;
        // It may have begun before the last words were written that the user wants to keep.
        return isManual && isDone && isCurrent() && (await hasNews(canvas)) ? save(kind) : isDone;
      }
      await running.promise;
      return isCurrent() && settings.current().autoSaveDirectory === directory ? save(kind) : false;
    }
    const own: RunningBackup = { canvas, directory, isManual, promise: Promise.resolve(false) };
    own.promise = write(own, isCurrent).finally(() => {
      if (running === own) running = null;
    });
    running = own;
    return own.promise;
  }

  async function write(own: RunningBackup, isCurrent: () => boolean): Promise<boolean> {
    const { canvas, directory, isManual: isRequested } = own;
    const { projectId } = canvas;
    try {
      const state = canvas.getState();
      const isReady = state.status === 'ready' || (isRequested && retryableSaveError(state));
      if (!isReady) throw new Error('project_not_ready');
      if (!host.backend().offers('projectSaveBackup')) throw new Error('project_backup_unavailable');
      if (isRequested) await store(canvas, true);
      else await betweenGestures(() => store(canvas, false));
      const { autoSave, autoSaveDirectory } = settings.current();
      const isWanted = own.isManual || (autoSave && autoSaveDirectory === directory);
      if (isPersistencePreparing() || !isCurrent() || !isWanted) return false;
      const viewport = shownViewport(canvas);
      const { projectRevision: revision } = canvas.getState();
      const signature = JSON.stringify([revision, directory, viewport]);
      if (!own.isManual && last?.canvas === canvas && last.signature === signature) return true;
      const answer = await host.backend().projectSaveBackup({ projectId, directory, viewport });
      if (!isCurrent()) return false;
      if (!answer?.ok) throw new Error('project_backup_unwritten');
      // Who works on for hours need not read every few minutes what a backup holds.
      const isKnown = !own.isManual && told.has(projectId);
      told.add(projectId);
      last = { canvas, signature, revision };
      announceBackup(isKnown ? { ...answer, missingAssetCount: 0 } : answer, own.isManual);
      return true;
    } catch (error) {
      if (isCurrent()) {
        const message = finding('project_backup_not_saved', { reason: failureOf(error) });
        announceSaveFailure({ projectId, message });
      }
      return false;
    }
  }

  function start(): () => void {
    let timer: ReturnType<typeof setInterval> | undefined;
    let rhythm = '';
    const keepTime = () => {
      const { autoSave, autoSaveIntervalMinutes, autoSaveDirectory } = settings.current();
      const canvas = host.canvas();
      const isOn = autoSave && canvas.getState().status === 'ready';
      const next = JSON.stringify([canvas.projectId, isOn, autoSaveIntervalMinutes, autoSaveDirectory]);
      if (next === rhythm) return;
      rhythm = next;
      clearInterval(timer);
      if (isOn) timer = setInterval(() => void save('auto'), autoSaveIntervalMinutes * MINUTE_MS);
    };
    const onRequest = (event: Event) => {
      const canvas = host.canvas();
      // Without its service, a project has to be connected again first.
      const isOffline = canvas.getState().status === 'unavailable';
      if ((event as CustomEvent).detail?.projectId !== canvas.projectId || isOffline) return;
      event.preventDefault();
      void save();
    };
    const releases = [settings.subscribe(keepTime), host.onChange(keepTime)];
    window.addEventListener(WORKSPACE_SAVE_REQUEST_EVENT, onRequest);
    keepTime();
    return () => {
      clearInterval(timer);
      for (const release of releases) release();
      window.removeEventListener(WORKSPACE_SAVE_REQUEST_EVENT, onRequest);
    };
  }

  return Object.freeze<ProjectBackups>({ save, start });
}

function announceBackup(answer: ProjectBackup, isManual: boolean): void {
  const { projectId, revision } = answer;
  const done = finding(isManual ? 'project_backup_saved' : 'project_backup_saved_in_time');
  const detail = {
    projectId,
    revision,
    message: projectFileNotice(done, 'project_backup_without_media', answer),
  };
  // What the user asked for he wants to read to its end; what comes by the clock must not be in his way.
  window.dispatchEvent(new CustomEvent(isManual ? HELD_SAVE_RECEIPT_EVENT : SAVE_RECEIPT_EVENT, { detail }));
}
