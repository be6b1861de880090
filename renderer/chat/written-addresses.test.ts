/*
 * Types and pastes into a made-up field and asks isWrittenByUser which addresses have become the
 * user's own. The page is only a map of listeners, filled by followWrittenAddresses, so that call
 * has to come before the first event. All steps share one field and one store, and later ones
 * build on the text that earlier ones left.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { followWrittenAddresses, isWrittenByUser } from './written-addresses.ts';

test('an address is the user’s own once he has typed or pasted it, whatever stands beside it', () => {
  const kept = new Map<string, string>();
  const localStorage = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => void kept.set(key, text),
  };
  Object.defineProperty(globalThis, 'localStorage', { value: localStorage, configurable: true });
  const listeners = new Map<string, (event: object) => void>();
  const page = { addEventListener: (name: string, listener: never) => listeners.set(name, listener) };
  followWrittenAddresses(page as unknown as Window);
  const field = { value: 'See https://its.example/secret and ' };
  // `more` is spread last, so a single event can be made untrusted.
  const send = (name: string, more = {}) => listeners.get(name)!({ isTrusted: true, target: field, ...more });
  const type = (letter: string, at = field.value.length) => {
    send('beforeinput');
    field.value = field.value.slice(0, at) + letter + field.value.slice(at);
    send('input');
  };
  // The full-width comma ends the address, so the last two signs change nothing in what was noted.
  for (const letter of 'https://his.example/page，好') type(letter);
  // The digest leaves out the scheme and the slash at the end, so both spellings are one address.
  assert.ok(isWrittenByUser('http://his.example/page/'));
  assert.ok(!isWrittenByUser('https://his.example/pag'));
  assert.ok(!isWrittenByUser('https://its.example/secret'));
  // "secret" becomes "secrets", but "secret" was never noted, so its successor isn't either.
  type('s', field.value.indexOf(' and'));
  assert.match(field.value, /secrets and/);
  assert.ok(!isWrittenByUser('https://its.example/secrets'));

  const clipboardData = { getData: () => 'https://his.example/pasted' };
  // The listener turns back before it reads the clipboard, so the same text counts only with the
  // trusted event below.
  send('paste', { isTrusted: false, clipboardData });
  assert.ok(!isWrittenByUser('https://his.example/pasted'));
  send('paste', { clipboardData });
  assert.ok(isWrittenByUser('https://his.example/pasted'));
});
