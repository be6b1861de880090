import { useEffect, useRef } from 'react';
import { type ShellCommand, shellShortcutCommand } from './shortcuts.ts';

export type ShellCommands = Partial<Record<ShellCommand, (() => void) | undefined>>;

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
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, []);
}
