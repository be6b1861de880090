// What a page may do with its own window and with the application.
import { PROJECT_ID } from '../identifiers.ts';
import { hasControlCharacter, isNonBlank } from '../json-values.ts';
import { coded, flag, type Of, oneOf, record, textLike, textUpTo, where } from '../schema.ts';
import { given, nothing } from './inputs.ts';
import { answers, operation } from './operation.ts';

/**
 * Gives a member's schema the one code that the members of a task notice share. `Said` is taken
 * from the second parameter of `coded`, so this accepts what `coded` accepts there.
 */
const notice = <const Said extends Parameters<typeof coded>[1]>(schema: Said) =>
  coded('task_completion_notification_invalid', schema);
/**
 * Wrapped member by member, so the code belongs to the members and not to the record around them.
 * A task id has to pass three tests: at most 240 long, not blank, and free of control characters.
 */
const TASK_COMPLETION = record({
  kind: notice(oneOf('agent', 'media', 'test')),
  projectId: notice(textLike(PROJECT_ID)),
  taskId: notice(where(textUpTo(240), (id) => isNonBlank(id) && !hasControlCharacter(id))),
  /** Whether the user wants the system to tell of it. */
  notification: notice(flag),
});
/**
 * Derived from the schema, so a member that is changed there changes here too.
 */
export type TaskCompletion = Of<typeof TASK_COMPLETION>;

/**
 * An operation binds a channel to its input and its answer. `answers` gets a type and no value,
 * and types are gone at run time, so nothing in this table describes an answer to a check. A
 * toggle answers with a boolean because either state may result. The answer to a task notice may
 * be undefined, and both its members may be absent.
 */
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
  /** What has become of a file that the page has handed out from this address: the browser numbers those of one name. */
  savedFile: operation({
    channel: 'window:saved-file',
    input: given(record({ address: textUpTo(1000) })),
    answer: answers<{ isSaved: boolean; name?: string }>(),
  }),
  notifyTaskCompletion: operation({
    channel: 'notification:task-completed',
    input: given(TASK_COMPLETION),
    answer: answers<{ accepted?: boolean; inApp?: boolean } | undefined>(),
  }),
};
