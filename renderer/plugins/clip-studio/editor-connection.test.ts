/*
 * Checks that `clearEditorLeftovers` doesn't ask for service workers where the location has the
 * `file:` protocol.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { clearEditorLeftovers } from './editor-connection.ts';

test('the page of the desktop window, which comes from a file, has no leftovers of earlier editors and asks for none', async (context) => {
  let asked = 0;
  const getRegistrations = async () => {
    asked += 1;
    throw new DOMException('The protocol is not supported.', 'SecurityError');
  };
  const globals = { location: { protocol: 'file:' }, navigator: { serviceWorker: { getRegistrations } } };
  for (const [name, value] of Object.entries(globals)) {
    // What stood there before is put back after the test, and a global that didn't exist is
    // deleted again.
    const before = Object.getOwnPropertyDescriptor(globalThis, name);
    Object.defineProperty(globalThis, name, { value, configurable: true });
    context.after(() =>
      before ? Object.defineProperty(globalThis, name, before) : Reflect.deleteProperty(globalThis, name),
    );
  }
  await clearEditorLeftovers();
  assert.equal(asked, 0);
});
