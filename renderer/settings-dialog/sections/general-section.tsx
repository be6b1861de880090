/*
 * Draws the general settings as groups of rows, where each control shows a value of the shared
 * draft and writes a change back through settings.set under the same key. On/off settings go
 * through one local helper that fixes their look, their action id and the value shown while
 * nothing is stored. Two buttons act on the system instead of the draft: one plays a trial
 * completion notice, the other asks the backend to open the notification settings and reports the
 * outcome on the general line.
 */
import type { ReactNode } from 'react';
import { failureOf } from '../../../config/contracts/failure.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { ACCENT_THEMES, THEME_OPTIONS } from '../../settings/choices.ts';
import { previewCompletionNotice } from '../../settings/completion-notices.ts';
import { Button } from '../../ui/controls/button.tsx';
import { SegmentedChoice } from '../../ui/controls/segmented-choice.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { SettingsSwitch } from '../../ui/controls/switch.tsx';
import { useSettings, useSettingsDraft } from '../settings-context.tsx';
import type { SettingsDraft, SettingsKey } from '../settings-controller.ts';
import { SettingsGroup, SettingsRow } from '../widgets.tsx';

/**
 * The select's value reaches the draft through a cast, so the compiler does not notice a value
 * here that the draft's type lacks. The same holds for the accents and motions below.
 */
const LANGUAGES = [
  { value: 'zh', label: '简体中文' },
  { value: 'en', label: 'English' },
];
/**
 * The select wants value and label, so the id of a theme becomes its value. That id is what the
 * draft stores.
 */
const ACCENTS = ACCENT_THEMES.map(({ id, label }) => ({ value: id, label }));
const MOTIONS = [
  { value: 'full', label: '完整' },
  { value: 'reduced', label: '减弱' },
];

/**
 * The keys of the draft that hold a boolean, so that the flag helper cannot be given a key such as
 * 'language'.
 */
type FlagKey = {
  /**
   * Each key maps to itself or to never, and the index at the end joins the results into a union,
   * from which never vanishes. Exclude takes undefined off first; without it an optional boolean
   * would fail the test and be lost.
   */
  [Key in SettingsKey]: Exclude<SettingsDraft[Key], undefined> extends boolean ? Key : never;
}[SettingsKey];

/** How the application looks, and how it behaves on this desktop. */
export function GeneralSection({ children }: { children?: ReactNode }) {
  const t = useTranslate();
  const settings = useSettings();
  const draft = useSettingsDraft();
  // Builds a row with a switch for one boolean key. The usual value only fills in for an absent
  // one: with usual = true an unset key shows as on, while a stored false stays off because ??
  // passes it through. Showing it writes nothing to the draft; only a change of the switch does.
  const flag = (key: FlagKey, label: string, description?: string, usual = false) => (
    <SettingsRow label={label} description={description} of={key}>
      <SettingsSwitch
        label={label}
        checked={draft[key] ?? usual}
        actionId={`settings-general-${key}`}
        onChange={(value) => settings.set(key, value)}
      />
    </SettingsRow>
  );
  // The children of the caller stand between the look and the behaviour groups. The trial button
  // is disabled only when notice and sound are both exactly false: an unset value counts as on, in
  // step with the usual = true of their two switches. A change of that default has to be made in
  // both places.
  return (
    <>
      <SettingsGroup title="界面">
        <SettingsRow label="语言 / Language" of="language">
          <SettingsSelect
            label="语言 / Language"
            value={draft.language}
            options={LANGUAGES}
            actionUiId="settings-general-language"
            onChange={(value) => settings.set('language', value as SettingsDraft['language'])}
          />
        </SettingsRow>
        <SettingsRow label="主题" of="theme">
          <SegmentedChoice
            label="主题"
            value={draft.theme}
            items={THEME_OPTIONS}
            actionId="settings-general-theme"
            onChange={(value) => settings.set('theme', value)}
          />
        </SettingsRow>
        <SettingsRow label="主题色" of="accentTheme">
          <SettingsSelect
            label="主题色"
            value={draft.accentTheme}
            options={ACCENTS}
            actionUiId="settings-general-accentTheme"
            onChange={(value) => settings.set('accentTheme', value as SettingsDraft['accentTheme'])}
          />
        </SettingsRow>
        <SettingsRow label="动态效果" of="motionPreference">
          <SettingsSelect
            label="动态效果"
            value={draft.motionPreference ?? 'full'}
            options={MOTIONS}
            actionUiId="settings-general-motionPreference"
            onChange={(value) => settings.set('motionPreference', value as SettingsDraft['motionPreference'])}
          />
        </SettingsRow>
      </SettingsGroup>
      {children}
      <SettingsGroup title="对话">{flag('expandReasoningByDefault', '展开 Agent 的思考过程')}</SettingsGroup>
      <SettingsGroup title="任务完成">
        {flag('completionNotifications', '完成通知', '窗口不在前台时由系统通知。', true)}
        {flag('completionSoundEnabled', '完成提示音', undefined, true)}
        <SettingsRow label="完成通知测试">
          <Button
            size="s"
            actionId="settings-general-try-notice"
            disabled={draft.completionNotifications === false && draft.completionSoundEnabled === false}
            onClick={() => void previewCompletionNotice()}
          >
            {t('试听')}
          </Button>
        </SettingsRow>
        <SettingsRow label="系统通知设置">
          <NotificationSettingsButton />
        </SettingsRow>
      </SettingsGroup>
      <SettingsGroup title="桌面">
        {flag('runOnStartup', '开机自启动')}
        {flag('trayVisible', '显示托盘图标')}
        {flag('preventSleep', '任务运行时防止休眠')}
        {flag('disableGpu', '关闭 GPU 加速', '重启后生效。')}
      </SettingsGroup>
    </>
  );
}

function NotificationSettingsButton() {
  const t = useTranslate();
  const { backend, say } = useSettings();
  // Ends with one message on the general line in each case: not offered, opened, not supported by
  // the system, or failed.
  const openNotificationSettings = async () => {
    // The backend is asked for at the click, not while rendering.
    const authority = backend();
    // The check comes before the call, so a runtime without this ability gets its own advice
    // instead of a failure text.
    if (!authority.offers('openSystemNotificationSettings'))
      return say('general', '当前 Web 运行环境不能打开系统通知设置，请在操作系统设置中手动打开。');
    try {
      const { opened } = objectOf(await authority.openSystemNotificationSettings());
      // A call that succeeds may still report that nothing was opened, so the answer's opened
      // decides the text.
      say('general', opened ? '已打开系统通知设置。' : '当前操作系统不支持从应用打开通知设置。');
    } catch (error) {
      say('general', '打开系统通知设置失败：{reason}', { reason: failureOf(error) });
    }
  };
  return (
    <Button
      size="s"
      actionId="settings-general-notifications"
      onClick={() => void openNotificationSettings()}
    >
      {t('打开')}
    </Button>
  );
}
