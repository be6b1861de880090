// A page for tests, on which somebody types and pastes.
import { followUserWriting } from './user-writing.ts';

export interface TestTyping {
  /** What a field tells of it; `more` is what else the event holds. */
  send(name: string, more?: object): void;
  paste(text: string, more?: object): void;
}

export function openTypingPage(): TestTyping {
  const kept = new Map<string, string>();
  const localStorage = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => void kept.set(key, text),
  };
  Object.defineProperty(globalThis, 'localStorage', { value: localStorage, configurable: true });
  const listeners = new Map<string, (event: object) => void>();
  const page = { addEventListener: (name: string, listener: never) => listeners.set(name, listener) };
  followUserWriting(page as unknown as Window);
  const send = (name: string, more = {}) => listeners.get(name)!({ isTrusted: true, ...more });
  return {
    send,
    paste: (text, more) => send('paste', { clipboardData: { getData: () => text }, ...more }),
  };
}
