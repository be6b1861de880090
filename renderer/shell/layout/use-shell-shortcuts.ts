import { useEffect, useRef } from 'react';
import { type ShellCommand, shellShortcutCommand } from './shortcuts.ts';

export type ShellCommands = Partial<Record<ShellCommand, (() => void) | undefined>>;

const TEXT_ENTRY = 'input, textarea, [contenteditable]:not([contenteditable="false"])';

/** Runs the shell's commands from the keyboard. A key without a command here stays the browser's. */
export function useShellShortcuts(commands: ShellCommands): void {
  const newest = useRef(commands);
  newest.current = commands;
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const command = shellShortcutCommand(event);
      const run = command && newest.current[command];
      if (!run) return;
      event.preventDefault();
      run();
    };
    // Text fields keep their keys to themselves, and whoever writes wants to save as well.
    const onKeyInText = (event: KeyboardEvent) => {
      if (event.target instanceof Element && event.target.closest(TEXT_ENTRY)) onKeyDown(event);
    };
    window.addEventListener('keydown', onKeyInText, true);
    window.addEventListener('keydown', onKeyDown);
    return () => {
      window.removeEventListener('keydown', onKeyInText, true);
      window.removeEventListener('keydown', onKeyDown);
    };
  }, []);
}
