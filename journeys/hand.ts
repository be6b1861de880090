// A hand on the keyboard of a display, and an eye on the window that takes its keys.
import { execFile } from 'node:child_process';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import { until } from './until.ts';

export interface Hand {
  press(...keys: string[]): Promise<void>;
  /** Presses the key down; answers what lets it go. */
  hold(key: string): Promise<() => Promise<void>>;
  /** The title of the window that has the keyboard; empty without one. */
  activeTitle(): Promise<string>;
  /** Waits until the window of this title has the keyboard. */
  inFront(title: string): Promise<void>;
  /** Waits for the dialog of this title, reads it, presses the keys and sees it go. */
  answer(title: string, ...keys: string[]): Promise<void>;
}

/** A dialog takes no answer before one can have read it; on a busy machine it is drawn late. */
export const READING_MS = 1000;

const run = promisify(execFile);

/** On the display that the environment names. */
export function createHand(environment: Record<string, string> = {}): Hand {
  // Not waited for in the way of `execFileSync`: the windows may belong to this very process.
  const hand = (...args: string[]) => run('xdotool', args, { env: { ...process.env, ...environment } });
  const press = async (...keys: string[]) => void (await hand('key', ...keys));
  const activeTitle = () =>
    hand('getactivewindow', 'getwindowname').then(
      ({ stdout }) => stdout.trim(),
      () => '',
    );
  const inFront = (title: string) =>
    until(async () => (await activeTitle()) === title, `"${title}" in front`).then(() => {});
  return {
    press,
    async hold(key) {
      await hand('keydown', key);
      return async () => void (await hand('keyup', key));
    },
    activeTitle,
    inFront,
    async answer(title, ...keys) {
      await inFront(title);
      await sleep(READING_MS);
      await press(...keys);
      let pressedAt = performance.now();
      await until(async () => {
        if ((await activeTitle()) !== title) return true;
        if (performance.now() - pressedAt < READING_MS) return false;
        // It was drawn so late that it took no key yet; a person presses the last one again.
        await press(keys.at(-1)!);
        pressedAt = performance.now();
        return false;
      }, `the end of "${title}"`);
    },
  };
}
