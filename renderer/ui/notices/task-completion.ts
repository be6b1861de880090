import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';

export type TaskCompletionNotice = {
  kind: 'agent' | 'media' | 'test';
  projectId: string;
  taskId: string;
  /** What came of it, for this page alone. */
  result?: { canvasId: string; nodeId: string };
};
export type CompletionPreferences = { notification: boolean; sound: boolean };

export type CompletionAnnouncer = {
  /** Settles when the announcement is done; never fails. */
  announceTaskCompletion: (notice: TaskCompletionNotice) => Promise<void>;
  /** Of all media that come of the work, one notice at its end. */
  announceTogether: <Result>(projectId: string, work: () => Promise<Result>) => Promise<Result>;
  onCompletionNotice: (listener: (notice: TaskCompletionNotice) => void) => () => void;
  previewCompletionNotice: () => Promise<void>;
};

const MOST_REMEMBERED = 512;

/**
 * Tells the user once that a long task ended: the host shows a system notice when the window is not in
 * front, the page one of its own when it is, and a chime sounds.
 */
export function createCompletionAnnouncer(collaborators: {
  preferences: () => CompletionPreferences;
  backend: () => LocalBackend;
  chime: () => Promise<void>;
}): CompletionAnnouncer {
  const announced = new Set<string>();
  /** By project, the last of those that are told at the end. */
  const together = new Map<string, TaskCompletionNotice | undefined>();
  const listeners = new Set<(notice: TaskCompletionNotice) => void>();

  const isNew = ({ kind, projectId, taskId }: TaskCompletionNotice): boolean => {
    const key = JSON.stringify([kind, projectId, taskId]);
    if (announced.has(key)) return false;
    announced.add(key);
    if (announced.size > MOST_REMEMBERED) announced.delete(announced.values().next().value!);
    return true;
  };
  const askHost = async ({ result: _, ...notice }: TaskCompletionNotice, notification: boolean) => {
    try {
      const answer = await collaborators.backend().notifyTaskCompletion({ ...notice, notification });
      return { accepted: answer?.accepted ?? true, inApp: answer?.inApp ?? true };
    } catch {
      return { accepted: true, inApp: true };
    }
  };
  const tell = (notice: TaskCompletionNotice) => {
    for (const listener of [...listeners]) {
      try {
        listener(notice);
      } catch {
        // One notice that can't be drawn must not silence the others.
      }
    }
  };
  const announceTaskCompletion = async (notice: TaskCompletionNotice) => {
    if (notice.kind === 'media' && together.has(notice.projectId)) {
      together.set(notice.projectId, notice);
      return;
    }
    if (!isNew(notice)) return;
    const { notification, sound } = collaborators.preferences();
    if (!notification && !sound) return;
    const { accepted, inApp } = await askHost(notice, notification);
    if (!accepted) return;
    if (notification && inApp) tell(notice);
    if (sound) await collaborators.chime().catch(() => undefined);
  };

  return Object.freeze({
    announceTaskCompletion,
    async announceTogether(projectId, work) {
      if (together.has(projectId)) return work();
      together.set(projectId, undefined);
      try {
        return await work();
      } finally {
        const last = together.get(projectId);
        together.delete(projectId);
        if (last) void announceTaskCompletion(last);
      }
    },
    onCompletionNotice(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    previewCompletionNotice: () =>
      announceTaskCompletion({ kind: 'test', projectId: 'default', taskId: `preview-${Date.now()}` }),
  });
}

/** Both are on unless the user turned them off. */
export function readCompletionPreferences(settings: {
  completionNotifications?: boolean;
  completionSoundEnabled?: boolean;
}): CompletionPreferences {
  return {
    notification: settings.completionNotifications !== false,
    sound: settings.completionSoundEnabled !== false,
  };
}
