// Tells of long tasks that have ended, as this installation wants it.
import { getLocalBackend } from '../backend/local-backend.ts';
import { createCompletionChime } from '../ui/notices/completion-chime.ts';
import { createCompletionAnnouncer, readCompletionPreferences } from '../ui/notices/task-completion.ts';
import { createApplicationSettings } from './application-settings.ts';

const stored = createApplicationSettings({ selection: () => undefined, migrate: async () => false });

export const { playCompletionChime, installCompletionAudioUnlock } = createCompletionChime();

export const { announceTaskCompletion, onCompletionNotice, previewCompletionNotice } =
  createCompletionAnnouncer({
    preferences: () => readCompletionPreferences(stored.readApplicationSettings({})),
    backend: getLocalBackend,
    chime: playCompletionChime,
  });
