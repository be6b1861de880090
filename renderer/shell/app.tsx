import { useEffect, useState } from 'react';
import { getLocalBackend } from '../backend/local-backend.ts';
import { type Translate, translateText } from '../i18n/translate.ts';
import { useWorkspacePersistenceHandshake } from '../persistence/use-workspace-persistence-handshake.ts';
import { AppearanceRoot } from '../settings/appearance-root.tsx';
import { type AppearanceStore, createAppearanceStore } from '../settings/appearance-store.ts';
import { confirmAction } from '../ui/notices/alerts.ts';
import { showToast } from '../ui/notices/toasts.ts';
import { createActionRunner } from './action-runner.ts';
import { AppShell } from './app-shell.tsx';
import { watchApplicationStartup } from './application-readiness.ts';
import { isCancelled, projectFailure } from './projects/project-failure.ts';
import { createSidebarOperations } from './sidebar/sidebar-operations.ts';
import { guardUnsavedWork } from './unsaved-work.ts';
import { createWorkspace } from './workspace.ts';

/** The root of a window's page. */
export function App() {
  const [{ appearance, workspace, operations, stop }] = useState(startApplication);
  useWorkspacePersistenceHandshake();
  useEffect(() => stop, [stop]);
  useEffect(watchApplicationStartup, []);
  useEffect(() => (isHosted() ? undefined : guardUnsavedWork(window)), []);
  return (
    <AppearanceRoot store={appearance}>
      <AppShell workspace={workspace} operations={operations} appearance={appearance} />
    </AppearanceRoot>
  );
}

const isHosted = (): boolean => getLocalBackend()?.authorityDescriptor?.desktopAuthority === true;

/** The project is on its way while the page is drawn for the first time. */
function startApplication() {
  const appearance: AppearanceStore = createAppearanceStore(window);
  const text: Translate = (...said) => translateText(appearance.current().language, ...said);
  const workspace = createWorkspace({
    page: window,
    backend: getLocalBackend,
    text,
    timeText: (time) =>
      new Date(time).toLocaleString(appearance.current().language === 'en' ? 'en' : 'zh-CN'),
    notifyError(error) {
      if (!isCancelled(error)) showToast(projectFailure(error), { tone: 'error' });
    },
    confirmLeavingEditor: () =>
      confirmAction({ title: '切换项目', text: '当前插件编辑器有未保存更改，仍要切换项目吗？' }),
    confirmLeavingUnsaved: (error) =>
      confirmAction({
        title: '更改尚未保存',
        text: `${text(projectFailure(error))}\n\n${text('仍要离开吗？离开后会在后台继续尝试保存；若不成功，这些更改会丢失。')}`,
        confirmLabel: '仍然离开',
        cancelLabel: '留下',
        danger: true,
      }),
  });
  const operations = createSidebarOperations(workspace, createActionRunner(text));
  return { appearance, workspace, operations, stop: workspace.start() };
}
