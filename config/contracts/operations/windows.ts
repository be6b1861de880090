// What a page may do with its own window and with the application.
import { nothing } from './inputs.ts';
import { answers, operation } from './operation.ts';

export const WINDOWS = {
  newWorkspaceWindow: operation({
    channel: 'window:new-workspace',
    input: nothing,
    answer: answers<{ windowCount: number }>(),
  }),
  minimizeWorkspaceWindow: operation({
    channel: 'window:minimize',
    input: nothing,
    answer: answers<{ minimized: true }>(),
  }),
  toggleWorkspaceMaximized: operation({
    channel: 'window:toggle-maximized',
    input: nothing,
    answer: answers<{ maximized: boolean }>(),
  }),
  toggleWorkspaceFullscreen: operation({
    channel: 'window:toggle-fullscreen',
    input: nothing,
    answer: answers<{ fullscreen: boolean }>(),
  }),
  isWorkspaceMaximized: operation({
    channel: 'window:is-maximized',
    input: nothing,
    answer: answers<{ maximized: boolean }>(),
  }),
  reloadWorkspaceWindow: operation({
    channel: 'window:reload',
    input: nothing,
    answer: answers<{ reloading: boolean }>(),
  }),
  closeWorkspaceWindow: operation({
    channel: 'window:close',
    input: nothing,
    answer: answers<{ closing: true }>(),
  }),
  quitApplication: operation({
    channel: 'app:quit',
    input: nothing,
    answer: answers<{ quitting: true }>(),
  }),
  notifyTaskCompletion: operation({
    channel: 'notification:task-completed',
    answer: answers<{ accepted?: boolean; inApp?: boolean } | undefined>(),
  }),
};
