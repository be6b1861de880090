// What the application keeps of the system while it runs: an icon in the tray, and a machine that doesn't fall asleep.
import type { DesktopRuntime } from '../runtime/desktop-runtime.ts';
import { saidOver } from './dialog-texts.ts';
import type { UserLanguage } from './user-language.ts';
import type { WorkspaceWindow } from './workspace-windows.ts';

export interface DesktopShellOptions {
  app: Pick<DesktopRuntime['app'], 'path' | 'quit'>;
  tray: DesktopRuntime['tray'];
  power: DesktopRuntime['power'];
  /** Of the tray. */
  icon: string;
  userLanguage: UserLanguage;
  getMainWindow(): WorkspaceWindow | null | undefined;
  createWindow(): Promise<WorkspaceWindow>;
}

export interface DesktopShellLifecycle {
  /** Whether the system keeps awake from now on. */
  syncPreventSleep(enabled: boolean): Promise<boolean>;
  /** Whether there is an icon in the tray now. */
  syncApplicationTray(visible: boolean): Promise<boolean>;
  dispose(): void;
}

export function createDesktopShellLifecycle(options: DesktopShellOptions): DesktopShellLifecycle {
  const { app, userLanguage, getMainWindow, createWindow } = options;

  async function showWorkspace(): Promise<void> {
    const main = getMainWindow();
    const window = main && !main.destroyed ? main : await createWindow();
    window.requestWorkspaceShow({ focus: true });
  }
  const show = () => void showWorkspace().catch(console.error);

  const awake = createHolding(
    () => options.power.preventSuspend(),
    (held) => held.release(),
    (held) => held.isRunning(),
  );
  const tray = createHolding(
    () =>
      options.tray.show({
        icon: options.icon,
        tooltip: 'Fabrio',
        menu: [
          [{ label: saidOver(userLanguage, ['显示 Fabrio', 'Show Fabrio']), run: show }],
          [{ label: saidOver(userLanguage, ['退出', 'Quit']), run: () => app.quit() }],
        ],
        onClick: show,
      }),
    (shown) => shown.remove(),
  );
  userLanguage.onChange(() => void tray.renew().catch(console.error));
  return Object.freeze({
    syncPreventSleep: awake.sync,
    syncApplicationTray: tray.sync,
    dispose() {
      void awake.sync(false);
      void tray.sync(false);
    },
  });
}

/** At most one of a thing, whatever is asked while it is still being had or given up. */
function createHolding<Thing>(
  take: () => Promise<Thing | null>,
  giveUp: (thing: Thing) => void,
  isStillThere: (thing: Thing) => boolean = () => true,
) {
  let held: Thing | null = null;
  let last: Promise<unknown> = Promise.resolve();
  const change = async (wanted: boolean): Promise<boolean> => {
    if (held && !isStillThere(held)) held = null;
    if (wanted) held ??= await take();
    else if (held) {
      giveUp(held);
      held = null;
    }
    return held !== null;
  };
  const inTurn = (step: () => Promise<boolean>): Promise<boolean> => {
    const next = last.then(step);
    last = next.catch(() => {});
    return next;
  };
  return {
    sync: (wanted: boolean) => inTurn(() => change(wanted)),
    /** What is held makes room for one that is made now. */
    renew: () => inTurn(async () => held !== null && !(await change(false)) && change(true)),
  };
}
