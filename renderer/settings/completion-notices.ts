// Tells of long tasks that have ended, as this installation wants it.
import { getLocalBackend } from '../backend/local-backend.ts';
import { createCompletionChime } from '../ui/notices/completion-chime.ts';
import { createCompletionAnnouncer, readCompletionPreferences } from '../ui/notices/task-completion.ts';
import { readApplicationSettings } from './stored-settings.ts';

/**
 * Made once for the module and before the announcer, which is handed this same play function.
 */
export const { playCompletionChime, installCompletionAudioUnlock } = createCompletionChime();

export const { announceTaskCompletion, announceTogether, onCompletionNotice, previewCompletionNotice } =
  createCompletionAnnouncer({
    // Passed as a function, so the stored settings are read when the announcer asks, not once
    // while this module loads.
    preferences: () => readCompletionPreferences(readApplicationSettings({})),
    backend: getLocalBackend,
    chime: playCompletionChime,
  });
