/*
 * Turns a key press into the name of a shell command, and runs nothing itself. The press is
 * spelled as a text such as 'shift+n' and looked up in the table, and undefined tells the caller
 * that the key isn't the shell's.
 */
import { isComposing } from '../../ui/surfaces/surface-stack.ts';

export type ShellCommand =
  'start-creation' | 'new-window' | 'save-project' | 'close-window' | 'open-settings' | 'reload-window';

/** With Ctrl, or Cmd on a Mac keyboard. */
export const SHELL_SHORTCUT_COMMANDS: Readonly<Record<string, ShellCommand>> = {
  n: 'start-creation',
  'shift+n': 'new-window',
  s: 'save-project',
  w: 'close-window',
  ',': 'open-settings',
  r: 'reload-window',
};

type KeyPress = Pick<
  KeyboardEvent,
  | 'key'
  | 'ctrlKey'
  | 'metaKey'
  | 'altKey'
  | 'shiftKey'
  | 'repeat'
  | 'defaultPrevented'
  | 'isComposing'
  | 'keyCode'
>;

export function shellShortcutCommand(event: KeyPress): ShellCommand | undefined {
  const withCommandKey = (event.ctrlKey || event.metaKey) && !event.altKey;
  if (event.defaultPrevented || isComposing(event) || !withCommandKey) return undefined;
  // With Shift held, key is 'N', so it is lowered to find 'shift+n'.
  const keys = `${event.shiftKey ? 'shift+' : ''}${event.key.toLowerCase()}`;
  const command = Object.hasOwn(SHELL_SHORTCUT_COMMANDS, keys) ? SHELL_SHORTCUT_COMMANDS[keys] : undefined;
  // Holding Ctrl+S asks for one save; the other commands are returned for repeats as well.
  return command === 'save-project' && event.repeat ? undefined : command;
}
