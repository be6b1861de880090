/*
 * Covers which surface gets Escape, first on the bare stack and then through the keyboard listener
 * of a page. The last test covers Enter during text composition.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createPageSurfaces, createSurfaceStack, entersText } from './surface-stack.ts';

test('Escape goes to the surface opened last, and a busy one keeps it to itself', () => {
  const stack = createSurfaceStack();
  const closed: string[] = [];
  let busy = false;
  stack.open(() => ({ onEscape: () => closed.push('dialog') }));
  const closeMenu = stack.open(() => ({ onEscape: busy ? null : () => closed.push('menu') }));
  // A trap without an Escape rule leaves the key to the surface below it.
  stack.open(() => ({ onTab: () => undefined }));

  // Skips the trap on top, which has no `onEscape`, and closes the menu.
  stack.escape();
  busy = true;
  // A `null` rule still takes the key, so the dialog below must not close.
  assert.equal(stack.escape(), true);
  assert.deepEqual(closed, ['menu']);
  closeMenu();
  // Closing twice must remove nothing more: the surface is no longer found, and the others stay.
  closeMenu();
  stack.escape();
  assert.deepEqual(closed, ['menu', 'dialog']);
});

test('with nothing open, Escape is left to the page', () => {
  assert.equal(createSurfaceStack().escape(), false);
});

test('Escape in a field that takes back what was typed leaves the surface around it open', () => {
  let field: object | null = {};
  // The event is dispatched on the page itself, so its target is this object and `closest` answers
  // for the field.
  const page = Object.assign(new EventTarget(), { closest: () => field });
  const closed: string[] = [];
  createPageSurfaces(() => page as unknown as Window).open(() => ({ onEscape: () => closed.push('panel') }));
  const press = () => page.dispatchEvent(Object.assign(new Event('keydown'), { key: 'Escape' }));

  press();
  assert.deepEqual(closed, []);
  field = null;
  press();
  assert.deepEqual(closed, ['panel']);
});

test('the Enter that takes a word out of the input method leaves a field open', () => {
  const enters = (key: string, native: object) => entersText({ key, nativeEvent: native as KeyboardEvent });
  assert.equal(enters('Enter', {}), true);
  assert.equal(enters('Enter', { isComposing: true }), false);
  // Key code 229 alone also marks a key as part of composition.
  assert.equal(enters('Enter', { keyCode: 229 }), false);
  assert.equal(enters('a', {}), false);
});
