/*
 * Builds the stores for the phone's page once and then keeps trying to reach the computer until it
 * answers or says that the phone isn't paired. One state, standing, decides both what is shown and
 * whether the effect goes on connecting. The workspace appears when the connection stands and the
 * projects have arrived, and it can send the page back to the unpaired screen.
 */
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { getLocalBackend } from '../backend/local-backend.ts';
import { loadConversations } from '../chat/open-conversations.ts';
import { useTranslate } from '../i18n/language.tsx';
import { AppearanceRoot } from '../settings/appearance-root.tsx';
import { type AppearanceStore, createAppearanceStore } from '../settings/appearance-store.ts';
import { createOpenSettings } from '../settings/open-settings.ts';
import { registerSettingsAuthority } from '../settings/settings-authority.ts';
import { createSettingsStore } from '../settings/settings-store.ts';
import { migrateStoredMediaRoutes } from '../settings/stored-settings.ts';
import { BrandMark } from '../shell/brand-mark.tsx';
import { Spinner } from '../ui/controls/spinner.tsx';
import { isUnpaired } from './is-unpaired.ts';
import './mobile.css';
import { createMobileWorkspace } from './mobile-workspace.ts';
import { MobileWorkspaceView } from './mobile-workspace-view.tsx';

const TRY_AGAIN_MS = 3000;

/**
 * The effect works only in the first two. The other two are at rest, and nothing in this component
 * leads from unpaired back to connecting.
 */
type Standing = 'connecting' | 'unreachable' | 'unpaired' | 'paired';

/** The root of the page on a paired phone. */
export function MobileRemoteApp() {
  // Passed as a function and not called here, so later renders don't build a second set of stores.
  const [{ appearance, workspace }] = useState(startApplication);
  // A backend that doesn't offer the project list has nothing to connect to, so the page begins as
  // unpaired without a request.
  const [standing, setStanding] = useState<Standing>(
    getLocalBackend().offers('projectList') ? 'connecting' : 'unpaired',
  );
  const projects = useStore(workspace.state, (state) => state.projects);
  useEffect(() => {
    if (standing !== 'connecting' && standing !== 'unreachable') return undefined;
    let timer: ReturnType<typeof setTimeout> | undefined;
    // A started request can't be called back. This flag makes its late answer harmless after the
    // effect has been cleaned up.
    let isOver = false;
    const connect = () =>
      workspace.start().then(
        () => !isOver && setStanding('paired'),
        (error) => {
          if (isOver) return;
          setStanding(isUnpaired(error) ? 'unpaired' : 'unreachable');
          // Keeps the loop going while standing is already unreachable, since setting the same
          // value doesn't run the effect again. After the very first failure standing does change,
          // so the cleanup clears this timer and the next run of the effect sets its own.
          if (!isUnpaired(error)) timer = setTimeout(connect, TRY_AGAIN_MS);
        },
      );
    if (standing === 'connecting') void connect();
    else timer = setTimeout(connect, TRY_AGAIN_MS);
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [workspace, standing]);
  return (
    <AppearanceRoot store={appearance}>
      <div className="mobile-remote-shell">
        {standing === 'paired' && projects ? (
          <MobileWorkspaceView
            workspace={workspace}
            appearance={appearance}
            onUnpaired={() => setStanding('unpaired')}
          />
        ) : (
          <Waiting standing={standing} />
        )}
      </div>
    </AppearanceRoot>
  );
}

function Waiting({ standing }: { standing: Standing }) {
  const t = useTranslate();
  return (
    <main className="mobile-waiting">
      <BrandMark />
      {standing === 'unpaired' ? (
        <>
          <h1>{t('这台手机还没有配对')}</h1>
          <p>{t('在电脑上打开 Fabrio，点击“连接手机”，然后用相机扫描二维码。')}</p>
        </>
      ) : (
        <>
          <Spinner />
          <p role="status">
            {t(
              standing === 'unreachable'
                ? '找不到电脑。请确认 Fabrio 正在运行，手机与它在同一网络。'
                : '正在连接电脑…',
            )}
          </p>
        </>
      )}
    </main>
  );
}

function startApplication() {
  // Not waited for, so the page starts without regard to when the migration ends.
  void migrateStoredMediaRoutes();
  const appearance: AppearanceStore = createAppearanceStore(window);
  registerSettingsAuthority(
    createOpenSettings(
      appearance,
      createSettingsStore(window, (settings) => settings),
    ),
  );
  const workspace = createMobileWorkspace({
    backend: getLocalBackend,
    // The conversations are loaded only when a refresh is asked for.
    refreshConversations: async (projectId) =>
      (await loadConversations()).refreshRemoteConversations(projectId),
  });
  return { appearance, workspace };
}
