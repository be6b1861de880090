/*
 * Runs shellShortcutCommand over a table of key presses and the command each should give,
 * undefined meaning that the press is left alone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { shellShortcutCommand } from './shortcuts.ts';

test('shortcuts keep out of the way of typing and of other keys', () => {
  // Starts from a plain Ctrl+S, so each case names only what differs from it.
  const press = (keys: object) =>
    shellShortcutCommand({
      key: 's',
      ctrlKey: true,
      metaKey: false,
      altKey: false,
      shiftKey: false,
      repeat: false,
      defaultPrevented: false,
      isComposing: false,
      keyCode: 0,
      ...keys,
    });
  // Shift is refused with 's' but turns 'n' into a new window. Input through an IME is caught in
  // two ways, by isComposing and by key code 229.
  const cases: [keys: object, command: string | undefined][] = [
    [{}, 'save-project'],
    [{ key: 'S', ctrlKey: false, metaKey: true }, 'save-project'],
    [{ repeat: true }, undefined],
    [{ altKey: true }, undefined],
    [{ shiftKey: true }, undefined],
    [{ ctrlKey: false }, undefined],
    [{ key: 'n' }, 'start-creation'],
    [{ key: 'N', shiftKey: true }, 'new-window'],
    [{ key: 'n', isComposing: true }, undefined],
    [{ key: 'n', keyCode: 229 }, undefined],
    [{ key: 'n', defaultPrevented: true }, undefined],
    [{ key: ',' }, 'open-settings'],
    [{ key: 'x' }, undefined],
  ];
  // The keys serve as the message, so a failure shows which case broke.
  for (const [keys, command] of cases) assert.equal(press(keys), command, JSON.stringify(keys));
});
