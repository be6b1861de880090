/*
 * Shows the state of application updates with the actions that fit it, and below that the log of
 * past releases. The controller holds the state and talks to the desktop host; the section
 * subscribes to its store and turns status and error codes into sentences. A click calls the
 * controller, which changes the store, and the new status decides which buttons appear next. The
 * controller lives as long as the settings are open, so its state survives a switch to another
 * page.
 */
import { useEffect } from 'react';
import { useStore } from 'zustand';
import { failureOf, finding } from '../../../config/contracts/failure.ts';
import { hasMessage } from '../../../config/contracts/messages/message-for.ts';
import type { UpdateState, UpdateStatus } from '../../../config/contracts/release/update-status.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { Translate } from '../../i18n/translate.ts';
import { Button } from '../../ui/controls/button.tsx';
import { useSettingsService } from '../settings-context.tsx';
import { SettingsGroup } from '../widgets.tsx';
import { createSoftwareUpdateController } from './software-update.ts';
import './software-update-section.css';

/**
 * The first entry of the list supplies the version shown before the host has named one. `version`
 * and each `commit` serve as React keys, so versions must be unique in the list and commits within
 * a release.
 */
export interface ReleaseNote {
  version: string;
  date: string;
  title: string;
  summary: string;
  changes: readonly { commit: string; text: string }[];
}

/**
 * Being a Record over UpdateState, this fails to type-check when a state is added without a
 * sentence.
 */
const STATES: Readonly<Record<UpdateState, string>> = {
  unconfigured: '未提供更新服务',
  idle: '尚未检查更新',
  checking: '正在检查更新…',
  current: '已是最新版本',
  available: '有新版本可用',
  downloading: '正在下载并验证安装包…',
  downloaded: '安装包已下载并通过验证',
  installing: '正在准备安装…',
  'install-scheduled': '退出应用后将安装更新',
  error: '无法检查更新',
};

/** Newer releases of the application, and what each release has brought. */
export function SoftwareUpdateSection({ releases }: { releases: readonly ReleaseNote[] }) {
  const t = useTranslate();
  // The service is kept under the identity of the create function, so a function declared at
  // module level has to be passed; an inline one would make a new controller on every render.
  const controller = useSettingsService(createSoftwareUpdateController);
  const state = useStore(controller.updateState);
  const { follow, checkForUpdates, downloadUpdate, applyUpdate, revealUpdate } = controller;
  // `follow` reads the status at once, on window focus, and again each second while work is under
  // way. It returns its own clean-up, which the effect hands to React to stop the timer and the
  // listener.
  useEffect(() => follow(window), [follow]);
  // Only the check button needs this: the download button exists just in 'available' and the
  // install button just in 'downloaded', so both disappear once their work starts.
  const isBusy = ['checking', 'downloading', 'installing'].includes(state.status);
  // Showing the file needs nothing more than this, while installing also needs `installSupported`.
  const isDownloaded = state.status === 'downloaded';
  return (
    <>
      <SettingsGroup title="更新详情">
        <div className="software-update">
          <UpdateCard state={state} ownVersion={releases[0]?.version ?? ''} />
          <div className="software-update-actions">
            <Button
              disabled={isBusy}
              actionId="settings.softwareUpdate.check"
              onClick={() => void checkForUpdates()}
            >
              {t('检查更新')}
            </Button>
            {state.status === 'available' && state.downloadSupported && (
              <Button
                look="primary"
                actionId="settings.softwareUpdate.download"
                onClick={() => void downloadUpdate()}
              >
                {t('下载并验证安装包')}
              </Button>
            )}
            {isDownloaded && state.installSupported && (
              <Button
                look="primary"
                actionId="settings.softwareUpdate.apply"
                onClick={() => void applyUpdate()}
              >
                {t('安装更新并重启应用')}
              </Button>
            )}
            {isDownloaded && (
              <Button actionId="settings.softwareUpdate.reveal" onClick={() => void revealUpdate()}>
                {t('显示已验证的文件')}
              </Button>
            )}
          </div>
        </div>
      </SettingsGroup>
      <SettingsGroup title="查看更新日志">
        {releases.map(({ version, title, date, summary, changes }) => (
          <article key={version} className="software-update">
            <strong>
              {version} · {t(title)}
            </strong>
            <p>
              {date} · {t(summary)}
            </p>
            <ul>
              {changes.map(({ commit, text }) => (
                <li key={commit}>{t(text)}</li>
              ))}
            </ul>
          </article>
        ))}
      </SettingsGroup>
    </>
  );
}

function UpdateCard({ state, ownVersion }: { state: UpdateStatus; ownVersion: string }) {
  const t = useTranslate();
  // `currentVersion` is empty until the host has answered, and then `ownVersion` stands in for it.
  const { status, currentVersion, latestVersion, error, lastInstall, installSupported } = state;
  return (
    <div role="status">
      <strong>{t(STATES[status])}</strong>
      <p>
        {t('当前版本')} {currentVersion || ownVersion}
        {latestVersion && ` · ${t('发布版本')} ${latestVersion}`}
      </p>
      {error && <p role="alert">{saidError(t, error)}</p>}
      {/* Who stayed instead of quitting knows that. */}
      {lastInstall?.status === 'failed' && lastInstall.error !== 'UPDATE_INSTALL_CANCELLED' && (
        <p>
          {t('上次安装失败')} · {lastInstall.version}
          {lastInstall.error && ` · ${saidError(t, lastInstall.error)}`}
        </p>
      )}
      {lastInstall?.status === 'unconfirmed' && (
        <p>
          {t('上次安装后未确认应用启动')} · {lastInstall.version}
        </p>
      )}
      {status === 'downloaded' && !installSupported && <p>{t('升级现有安装需要完整运行时更新包。')}</p>}
    </div>
  );
}

/** Whoever asks for help can name a code that no sentence is known for. */
function saidError(t: Translate, error: string): string {
  // 'UPDATE_FEED_HTTP_404' yields '404', which goes as a value into the one message shared by all
  // HTTP failures. Without a match exec gives null, the empty array leaves `status` undefined, and
  // the code is looked up as it is.
  const [, status] = /^UPDATE_(?:FEED|ARTIFACT)_HTTP_(\d+)$/.exec(error) ?? [];
  const failed = status ? finding('UPDATE_HTTP', { status }) : failureOf(error);
  return hasMessage(failed) ? t(failed) : t(error);
}
