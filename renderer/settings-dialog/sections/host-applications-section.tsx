/*
 * Lists the host applications that the backend knows, with a head and a path control for each. One
 * loader fills the list on opening without force, and again with force when the user asks for a
 * new discovery. Each path control can replace the whole list with the one from its own answer, so
 * the heads stay in step with a saved path.
 */
import { useCallback, useEffect, useState } from 'react';
import { failureOf } from '../../../config/contracts/failure.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { feedbackRole } from '../feedback-role.ts';
import { useSettings } from '../settings-context.tsx';
import type { Feedback } from '../settings-controller.ts';
import { SettingsGroup } from '../widgets.tsx';
import { HostApplicationPathControl, type HostApplicationRecord } from './host-application-path-control.tsx';

interface Discovery {
  /**
   * 'cache' here picks the message that nothing changed; any other value is told as an update.
   */
  source: string;
  applications: HostApplicationRecord[];
}

/** The other creative programs of this machine. */
export function HostApplicationSettings() {
  const t = useTranslate();
  const { offers, hostApplications } = useSettings().backend();
  const [applications, setApplications] = useState<HostApplicationRecord[]>([]);
  // An empty text stands for no message, and the paragraph is then not drawn.
  const [feedback, setFeedback] = useState<Feedback>({ text: '' });
  // The callback stays the same function while offers and hostApplications do. The effect below
  // depends on it, so a new function on each render would load again and again.
  const load = useCallback(
    async (force: boolean) => {
      setFeedback({ text: force ? '正在重新发现宿主软件…' : '正在读取宿主软件清单…' });
      try {
        if (!offers('hostApplications')) return setFeedback({ text: '发现失败：当前运行时不支持宿主发现' });
        const found = (await hostApplications({ force })) as Discovery;
        // Reached only after a successful answer: a failed discovery leaves the earlier list on
        // screen beside the error.
        setApplications(found.applications);
        const isCached = found.source === 'cache';
        setFeedback({
          text: isCached ? '注册表未变化，已使用缓存清单。' : '已根据注册表变化更新清单。',
        });
      } catch (error) {
        setFeedback({ text: '发现失败：{reason}', values: { reason: failureOf(error) } });
      }
    },
    [offers, hostApplications],
  );
  // The void matters: React takes what an effect returns for its cleanup, and load returns a
  // promise.
  useEffect(() => void load(false), [load]);
  // The id as key keeps each control, with its typed text, on its program when the list is
  // replaced.
  return (
    <div className="settings-groups" data-action-ui-id="settings.host-application-settings.root">
      <SettingsGroup title="宿主软件">
        <div className="settings-block">
          <p className="settings-hint">
            {t('平时直接读取缓存；“重新发现”才会读取 Windows 注册信息。手动选择的应用目录优先。')}{' '}
            {t(
              '自动检测只读取 Windows 注册信息；手动目录保存后直接读取缓存，不会在打开页面时反复检测或扫盘。',
            )}
          </p>
          <Button size="s" actionId="settings.host-applications.refresh" onClick={() => void load(true)}>
            {t('重新发现')}
          </Button>
        </div>
        {applications.map((application) => (
          <div key={application.id} className="settings-block">
            <ApplicationHead application={application} />
            <HostApplicationPathControl application={application} onSaved={setApplications} />
          </div>
        ))}
      </SettingsGroup>
      {feedback.text && (
        <p className="settings-feedback" role={feedbackRole(feedback.text)}>
          {t(feedback.text, feedback.values)}
        </p>
      )}
    </div>
  );
}

/**
 * Shows the icon, name and state of one program.
 */
function ApplicationHead({ application }: { application: HostApplicationRecord }) {
  const t = useTranslate();
  const { label, available, source, version, iconStatus, iconDataUrl } = application;
  // Empty facts are filtered out before joining, so no separator is left over: source 'registry',
  // version '' and icon 'bundled' give '自动发现 · 内置图标' in Chinese. A program that is not available
  // shows one fact only.
  const facts = available
    ? [
        t(source === 'registry' ? '自动发现' : '手动目录'),
        version,
        t(iconStatus === 'bundled' ? '内置图标' : '默认图标'),
      ]
    : [t('未发现')];
  // Without an icon image the first character of the label stands in. The data-fallback attribute
  // is present only when the icon status is not 'bundled'.
  return (
    <div className="settings-application">
      {iconDataUrl ? (
        <img src={iconDataUrl} alt="" />
      ) : (
        <span data-fallback={iconStatus !== 'bundled' || undefined}>{label.slice(0, 1)}</span>
      )}
      <div className="settings-row-text">
        <strong>{label}</strong>
        <p>{facts.filter(Boolean).join(' · ')}</p>
      </div>
    </div>
  );
}
