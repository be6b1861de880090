// Starts the desktop application.
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { DIALOG_TEXTS } from './app/dialog-texts.ts';
import { createDesktopWorkspaceWindows } from './app/workspace-windows.ts';
import { createCrashRecoveryManager } from './release/crash-recovery.ts';
import { installMainProcessCrashHandlers, RECOVERED_SWITCH } from './release/main-process-crash-handlers.ts';
import { createDesktopRuntime } from './runtime/desktop-runtime.ts';

const folder = resolve(import.meta.dirname, '..');
const args = process.argv.slice(2);
const option = (name: string) => args.find((arg) => arg.startsWith(`--${name}=`))?.slice(name.length + 3);
const { version } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8')) as { version: string };

const runtime = createDesktopRuntime({
  name: 'Fabrio',
  version,
  packaged: true,
  folder,
  userData: resolve(option('user-data-dir') ?? usualUserData()),
  remoteDebuggingPort: option('remote-debugging-port'),
  dialogs: {
    tokens: readFileSync(join(folder, 'renderer/styles/tokens.css'), 'utf8'),
    icon: `data:image/png;base64,${readFileSync(join(folder, 'renderer/public/favicon.png'), 'base64')}`,
    texts: DIALOG_TEXTS,
  },
});
const { app } = runtime;

if (!(await app.claimSingleInstance())) app.exit(0);
else if (app.hasDisplay) await openWorkspace();
else {
  console.log('There is no display, so no window opens. Open the workspace in a browser:');
  console.log('http://127.0.0.1:17331/');
}

async function openWorkspace(): Promise<void> {
  const crashRecovery = createCrashRecoveryManager({
    directory: join(app.path('userData'), 'runtime-diagnostics', 'crashes'),
    appVersion: version,
  });
  const recoveredFromCrash = args.includes(RECOVERED_SWITCH);
  crashRecovery.startSession({ pid: process.pid, recoveredFromCrash });
  const ownArguments = process.argv.slice(1).filter((arg) => arg !== RECOVERED_SWITCH);
  installMainProcessCrashHandlers({
    manager: crashRecovery,
    relaunch: (extra) => app.relaunch([...ownArguments, ...extra]),
    exit: app.exit,
    recoveredFromCrash,
  });

  const workspace = createDesktopWorkspaceWindows({
    runtime,
    bridgeScript: '',
    getCrashRecovery: () => crashRecovery,
    requestRestart() {
      app.relaunch(ownArguments);
      app.quit();
    },
  });
  app.on('second-instance', () => workspace.getMainWindow()?.requestWorkspaceShow());
  app.on('all-windows-closed', app.quit);
  app.on('final-quit', () => crashRecovery.markClean());
  await workspace.createWindow();
}

function usualUserData(): string {
  const config =
    process.platform === 'win32'
      ? (process.env.APPDATA ?? join(homedir(), 'AppData', 'Roaming'))
      : process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
  return join(config, 'Fabrio');
}
