// What comes first at every start. The browser needs longer than the rest of the application takes to load, so it begins
// before that.
import { join } from 'node:path';
import { DESKTOP_CONFIGURATION_FILE } from '../../local-backend/files/desktop-configuration.ts';
import type { DesktopRuntime } from '../runtime/desktop-runtime.ts';
import { createDesktopPreferences } from '../shared/desktop-preferences.ts';
import { releaseCheckFolder } from './application-folders.ts';
import { createFabrioRuntime } from './fabrio-runtime.ts';
import { sayMissingBrowser } from './missing-browser.ts';
import { createUserLanguage } from './user-language.ts';

export interface Opening {
  runtime: DesktopRuntime;
  /** To be called by who listens to later starts from then on. Until that they wait. */
  hearLaterStarts(): void;
}

/** Answers nothing when the application runs already: it has this start's arguments. */
export async function openRuntime(args: readonly string[]): Promise<Opening | undefined> {
  const runtime = createFabrioRuntime(args);
  const { app } = runtime;
  const { isFirst, answer } = await app.claimSingleInstance();
  if (!isFirst) {
    if (answer && process.stdout.isTTY) console.log(answer);
    const isChecking = releaseCheckFolder(args) !== undefined;
    if (isChecking) console.error('Fabrio is open on these user data. Close it, and check the build again.');
    app.exit(isChecking ? 2 : 0);
    return undefined;
  }
  const reader = () => createUserLanguage(join(app.path('userData'), 'user-language'));
  if (app.hasDisplay && sayMissingBrowser(reader)) {
    app.exit(1);
    return undefined;
  }
  const hearLaterStarts = app.on('second-instance', ({ prevent }) => prevent());
  const filePath = join(app.path('userData'), DESKTOP_CONFIGURATION_FILE);
  createDesktopPreferences({ filePath, app }).applyPreReady();
  if (app.hasDisplay) {
    // Whoever opens the first window hears of a failure.
    const ready = app.ready().catch(() => {});
    // What is loaded next keeps this thread busy, and with it the question whether the desktop has a keyring.
    await Promise.race([runtime.browserBegun, ready]);
  }
  return { runtime, hearLaterStarts };
}
