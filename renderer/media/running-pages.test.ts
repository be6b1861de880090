/*
 * Checks how narrowly an agreement to run a page holds, with the agreements kept in a map behind a
 * fake `localStorage`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { letRun, mayRun } from './running-pages.ts';

test('a page that its user lets run is the one with that text, from that address', (context) => {
  const stored = new Map<string, string>();
  const localStorage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => void stored.set(key, text),
  };
  Object.defineProperty(globalThis, 'localStorage', { value: localStorage, configurable: true });
  context.after(() => Reflect.deleteProperty(globalThis, 'localStorage'));
  const page = '<script src="/main.js"></script>';
  letRun(page, 'https://good.example/');
  assert.ok(mayRun(page, 'https://good.example/'));
  // By itself it fetches nothing.
  assert.ok(mayRun(page));
  assert.ok(!mayRun(page, 'https://evil.example/'));
  // One more blank makes it another text, which needs its own agreement.
  assert.ok(!mayRun(`${page} `, 'https://good.example/'));
  // Agreed to without an address, the text may run by itself, but not from any address.
  letRun(`${page}2`);
  assert.ok(!mayRun(`${page}2`, 'https://evil.example/'));
});
