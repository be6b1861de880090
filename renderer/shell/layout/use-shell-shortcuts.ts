import { useEffect, useRef } from 'react';
import { type ShellCommand, shellShortcutCommand } from './shortcuts.ts';

export type ShellCommands = Partial<Record<ShellCommand, (() => void) | undefined>>;

const KEEPS_KEYS = 'input, textarea, [contenteditable]:not([contenteditable="false"]), .assets-panel';

/** Ctrl+A beside the canvas and its fields would mark every word of the window. */
const keepWindowUnmarked = (event: Event) => {
  if (event.target === document.body) event.preventDefault();
};

/** Runs the shell's commands from the keyboard. A key without a command here stays the browser's. */
export function useShellShortcuts(commands: ShellCommands): void {
  const newest = useRef(commands);
  newest.current = commands;
  useEffect(() => {
    let held: string | undefined;
    const onKeyDown = (event: KeyboardEvent) => {
      // Held down, a key is meant once, and is still not the browser's: that would save the page.
      if (event.repeat && event.code === held && (event.ctrlKey || event.metaKey)) {
        event.preventDefault();
        return;
      }
      const command = shellShortcutCommand(event);
      const run = command && newest.current[command];
      if (!run) return;
      event.preventDefault();
      held = event.code;
      run();
    };
    // Text fields and the panels of the canvas keep their keys to themselves, and whoever is in there wants to save too.
    const onKeptKey = (event: KeyboardEvent) => {
      if (event.target instanceof Element && event.target.closest(KEEPS_KEYS)) onKeyDown(event);
    };
    window.addEventListener('keydown', onKeptKey, true);
    window.addEventListener('keydown', onKeyDown);
    document.addEventListener('selectstart', keepWindowUnmarked);
    return () => {
      window.removeEventListener('keydown', onKeptKey, true);
      window.removeEventListener('keydown', onKeyDown);
      document.removeEventListener('selectstart', keepWindowUnmarked);
    };
  }, []);
}
