/*
 * Builds the services behind a window's page once, hands them to the shell as props and ends them
 * when the page is unmounted. startApplication creates the appearance store first, because texts
 * and times take their language from it, then the workspace, and then the sidebar operations,
 * backups, project files and previews that lean on that workspace. Those parts look up the open
 * canvas in the workspace's store at the moment they need it. The effects in App cover what
 * belongs to the page itself: startup marks, the remembered frame and the guard for unsaved work.
 */
import { useEffect, useState } from 'react';
import { isPairedPage } from '../backend/bridge-session.ts';
import { getLocalBackend, type LocalBackend } from '../backend/local-backend.ts';
import { loadConversations } from '../chat/open-conversations.ts';
import { minuteText } from '../i18n/times.ts';
import { type Translate, translateText } from '../i18n/translate.ts';
import { saveFile } from '../media/save-file.ts';
import { createPreviewPublisher } from '../model/preview/preview-publisher.ts';
import { ToolbarPreferences } from '../nodes/toolbar/toolbar-preferences.tsx';
import { blockInput } from '../persistence/input-block.ts';
import { AppearanceRoot } from '../settings/appearance-root.tsx';
import { type AppearanceStore, createAppearanceStore } from '../settings/appearance-store.ts';
import { createOpenSettings } from '../settings/open-settings.ts';
import { createSavingSettings } from '../settings/saving-settings.ts';
import { registerSettingsAuthority } from '../settings/settings-authority.ts';
import { createSettingsStore } from '../settings/settings-store.ts';
import { migrateStoredMediaRoutes } from '../settings/stored-settings.ts';
import { confirmAction, showAlert } from '../ui/notices/alerts.ts';
import { showToast } from '../ui/notices/toasts.ts';
import { createActionRunner } from './action-runner.ts';
import { AppShell } from './app-shell.tsx';
import { watchApplicationStartup, watchFrame } from './application-readiness.ts';
import { followOpenCanvas } from './follow-open-canvas.ts';
import { keepFrame } from './layout/remembered-frame.ts';
import { PhoneLayoutLink } from './phone/phone-layout-link.tsx';
import { createProjectBackups } from './projects/project-backups.ts';
import { isCancelled, projectFailure } from './projects/project-failure.ts';
import { createProjectFiles } from './projects/project-files.ts';
import { createSidebarOperations } from './sidebar/sidebar-operations.ts';
import { guardUnsavedWork } from './unsaved-work.ts';
import { useWorkspacePersistenceHandshake } from './use-workspace-persistence-handshake.ts';
import { createWorkspace } from './workspace.ts';

/** The root of a window's page. */
export function App({ backend }: { backend: LocalBackend }) {
  // The initializer form makes startApplication run for the first render and not for later ones.
  // stop is split off so that the spread into AppShell doesn't carry it.
  const [{ stop, ...application }] = useState(() => startApplication(backend));
  useWorkspacePersistenceHandshake(loadConversations);
  // stop is returned as the effect's cleanup, not called here, so the services end on unmount.
  useEffect(() => stop, [stop]);
  useEffect(watchApplicationStartup, []);
  useEffect(keepFrame, []);
  useEffect(() => watchFrame(application.workspace), [application.workspace]);
  // Under a host with desktop authority no guard is set on the page.
  useEffect(() => (isHosted() ? undefined : guardUnsavedWork(window)), []);
  return (
    <AppearanceRoot store={application.appearance}>
      <ToolbarPreferences>
        <AppShell {...application} />
        {isPairedPage() && <PhoneLayoutLink />}
      </ToolbarPreferences>
    </AppearanceRoot>
  );
}

const isHosted = (): boolean => getLocalBackend().authorityDescriptor?.desktopAuthority === true;

function startApplication(backend: LocalBackend) {
  // Not awaited: the rest of the start goes on while the stored routes are still being migrated.
  void migrateStoredMediaRoutes();
  const appearance: AppearanceStore = createAppearanceStore(window);
  const application = createSettingsStore(window, (settings) => settings);
  registerSettingsAuthority(createOpenSettings(appearance, application));
  // The language is read at each call, so a text made after a language change comes out in the new
  // one.
  const text: Translate = (...said) => translateText(appearance.current().language, ...said);
  const workspace = createWorkspace({
    page: window,
    backend: () => backend,
    timeText: (time) => minuteText(time, appearance.current().language),
    // A cancelled action stays silent; other failures become an error toast.
    notifyError(error) {
      if (!isCancelled(error)) showToast(projectFailure(error), { tone: 'error' });
    },
    holdInput: () => blockInput(window),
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
  const saving = createSavingSettings(window);
  const backups = createProjectBackups({
    backend: getLocalBackend,
    // A function rather than a value, since the open canvas changes while this object lives on.
    canvas: () => workspace.open.getState().canvas,
    onChange: (listener) => followOpenCanvas(workspace, listener),
    settings: saving,
  });
  const files = createProjectFiles({
    backend: getLocalBackend,
    canvas: () => workspace.open.getState().canvas,
    confirmProjectTransition: workspace.catalog.confirmProjectTransition,
    // The order matters: the catalog is loaded again and awaited before the imported canvas is
    // opened.
    async openImported(projectId, canvasId) {
      await workspace.catalog.tellApart(projectId);
      await workspace.catalog.load();
      await workspace.openCanvas(projectId, canvasId);
    },
    alert: showAlert,
    say: text,
    download: (fileName, content, tell) =>
      void saveFile(new Blob([content], { type: 'application/json;charset=utf-8' }), fileName, tell),
  });
  const previews = createPreviewPublisher(getLocalBackend);
  const drawPreview = () => previews.follow(workspace.open.getState().canvas);
  // visibilitychange fires both on hiding and on showing; only hiding finishes the preview.
  const leave = () => document.hidden && previews.finish();
  document.addEventListener('visibilitychange', leave);
  // Building this list is what starts the services, in this order. Each entry is a function that
  // ends one thing, so whatever is started here later must leave its own.
  const stops = [
    workspace.start(),
    backups.start(),
    followOpenCanvas(workspace, drawPreview),
    previews.stop,
    () => document.removeEventListener('visibilitychange', leave),
  ];
  const stop = () => {
    for (const end of stops) end();
  };
  return { appearance, workspace, operations, saving, files, onCanvasLeft: previews.finish, stop };
}
