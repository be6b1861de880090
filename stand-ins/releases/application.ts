// Plays the application of a release: it tells that it runs, and looks for updates as the real one does.
import { appendFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { explicitUserDataDirectory } from '../../desktop/app/application-folders.ts';
import { createDesktopUpdates } from '../../desktop/app/desktop-updates.ts';
import { readOwnership } from '../../desktop/release/updates/update-plan.ts';
import { observeUpdatedDesktopStartup } from '../../desktop/release/windowsRuntimeStartup.ts';
import type { AppEvents } from '../../desktop/runtime/app.ts';
import { createEvents } from '../../desktop/runtime/events.ts';
import { readScenario, trustOf } from './system.ts';

/**
 * Plays one run of an installed version: it takes the scenario from the user data folder and its
 * own version from the folder of the executable, then drives the real updates code with them.
 * Version 1.0.0 without a last install goes through check, download and apply; other runs only
 * report their status. What happens is appended as JSON lines to `log`, and a committed update
 * ends the run through `quit`, not through the last line.
 */
const executable = process.argv[1]!;
const userData = explicitUserDataDirectory(process.argv.slice(2))!;
const scenario = readScenario(userData);
const { version } = readOwnership(dirname(executable));
/**
 * Written synchronously, so a line is in the log even when `process.exit` follows at once.
 */
const say = (event: string, said: object = {}) =>
  appendFileSync(join(userData, 'log'), `${JSON.stringify({ version, event, ...said })}\n`);
const events = createEvents<AppEvents>();
const app = {
  version,
  arch: process.arch,
  isPackaged: true,
  path: (folder: string) => (folder === 'executable' ? executable : userData),
  on: events.on,
  exit: (code: number) => process.exit(code),
};
let isCommitted = false;

function quit(): void {
  events.emit('final-quit', undefined);
  say('quit');
  process.exit(0);
}

say('started');
const isNew = version !== '1.0.0';
// Ends after `started` is logged and before the startup is observed.
if (isNew && scenario.newVersionFails) process.exit(9);
observeUpdatedDesktopStartup({
  app,
  window: {
    destroyed: false,
    rendererStartup: Promise.resolve({ applicationReady: true, frameReady: true }),
  },
  executable,
});
const updates = createDesktopUpdates({
  app,
  network: { fetch },
  resources: join(dirname(executable), 'resources'),
  explicitProfile: userData,
  getPersistence: () => ({
    async requestUpdate() {
      if (!scenario.quits) return { closed: false };
      isCommitted = true;
      // The delay lets `apply` get its answer and its line into the log before the process ends.
      setTimeout(quit, 50);
      return { closed: true };
    },
    isUpdateCommitted: () => isCommitted,
  }),
  env: { FABRIO_UPDATE_FEED_URL: scenario.feedUrl },
  platform: 'win32',
  trust: trustOf(scenario, executable),
  extractorSha256: scenario.extractorSha256,
});
say('status', updates.status());
// Its window comes up, and what earlier updates left is cleared away.
await sleep(300);
if (!isNew && updates.status().lastInstall === undefined) {
  for (const step of ['check', 'download', 'apply'] as const) say(step, await updates[step]());
  if (!isCommitted) await sleep(300);
  say('status', updates.status());
}
// A committed run must stay alive here, or the timer of `quit` would never fire.
if (!isCommitted) process.exit(0);
