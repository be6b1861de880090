/*
 * Runs the tray and the kept language together, with a fake window, a fake tray and a real file in
 * a temporary folder. The fake window changes its language and reports it, the shell is asked to
 * sync its tray, and the labels of the trays present are compared. At the end a second language
 * object reads the same file without following a window, which stands for the next start.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { DesktopRuntime } from '../runtime/desktop-runtime.ts';
import { createDesktopShellLifecycle } from './desktop-shell.ts';
import { saidOver } from './dialog-texts.ts';
import { createUserLanguage } from './user-language.ts';

const folder = mkdtempSync(join(tmpdir(), 'fabrio-language-'));
after(() => rmSync(folder, { recursive: true }));

/** A window whose page speaks what it is told to. */
function speakingWindow() {
  let language = '';
  let tell = () => {};
  const window = {
    get language() {
      return language;
    },
    // Keeps one listener whatever the event is called, so a second registration would replace the
    // first.
    on: (_name: string, listener: () => void) => {
      tell = listener;
      return () => {};
    },
  };
  const speak = (tag: string) => {
    // Set before the listener is told, because the listener reads the language from the window.
    language = tag;
    tell();
  };
  return { window: window as never, speak };
}

test('the tray follows the language of the windows, and the next start speaks it before there is one', async () => {
  const file = join(folder, 'user-language');
  const userLanguage = createUserLanguage(file);
  const shown: string[][] = [];
  const tray = {
    async show({ menu }: Parameters<DesktopRuntime['tray']['show']>[0]) {
      const labels = menu.flat().map(({ label }) => label);
      shown.push(labels);
      // Finds its own entry by the identity of the array, so `shown` lists the trays that are
      // present and not all that were ever shown.
      return { remove: () => void shown.splice(shown.indexOf(labels), 1) };
    },
  };
  const unused = {} as never;
  const shell = createDesktopShellLifecycle({
    app: unused,
    power: unused,
    getMainWindow: unused,
    createWindow: unused,
    tray,
    userLanguage,
    icon: '',
  });
  const { window, speak } = speakingWindow();
  userLanguage.follow(window);
  speak('en');
  assert.equal(await shell.syncApplicationTray(true), true);
  assert.deepEqual(shown, [['Show Fabrio', 'Quit']]);
  speak('zh-CN');
  // A page being loaded speaks no language; this empty tag must not undo the Chinese one.
  speak('');
  await shell.syncApplicationTray(true);
  // One entry and not two: the English tray has to be removed when the Chinese one comes.
  assert.deepEqual(shown, [['显示 Fabrio', '退出']]);
  speak('en');
  await shell.syncApplicationTray(false);
  assert.deepEqual(shown, []);
  // The change from Chinese back to English was written to the file, and that is what the new
  // object starts with.
  assert.equal(saidOver(createUserLanguage(file), ['退出', 'Quit']), 'Quit');
});
