/*
 * Lets the user switch project backups on or off, set their folder and interval, and request one
 * by hand. Folder and interval are kept as typed text and reach the settings through save() when
 * the field is left or Enter is pressed; a picked folder is checked at once. A folder must first
 * pass the backend's check, which is asynchronous, so a shared counter tells a late answer that it
 * no longer applies. Outcomes share one feedback line, where a newer message replaces the older.
 */
import { useEffect, useRef, useState } from 'react';
import { failureOf, messageOf } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { MAX_AUTO_SAVE_INTERVAL_MINUTES } from '../../settings/application-settings.ts';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { SettingsSwitch } from '../../ui/controls/switch.tsx';
import { useSettings, useSettingsDraft, useUnsavedWork } from '../settings-context.tsx';
import type { Feedback, SettingsDraft } from '../settings-controller.ts';
import { SettingsGroup, SettingsRow } from '../widgets.tsx';

type SavingKey = 'autoSave' | 'autoSaveDirectory' | 'autoSaveIntervalMinutes';

export interface SaveSectionProps {
  /**
   * Without a project the manual button is disabled, no backup notice matches, and a folder is
   * validated without naming a project.
   */
  projectId: string | undefined;
  /** Asks whoever keeps the backups of the open project; false when nobody does. */
  requestBackup(projectId: string): boolean;
  /** Hears what became of it. */
  onBackupNotice(listener: (projectId: string, message: Said) => void): () => void;
}

/** Backups: whether, where and how often. The project itself is always stored at once. */
export function SaveSection({ projectId, requestBackup, onBackupNotice }: SaveSectionProps) {
  const t = useTranslate();
  const { store, backend } = useSettings();
  const draft = useSettingsDraft();
  const { autoSave = true, autoSaveDirectory = '', autoSaveIntervalMinutes = 1 } = draft;
  const [directoryInput, setInput] = useState(autoSaveDirectory);
  const [intervalInput, setIntervalInput] = useState(String(autoSaveIntervalMinutes));
  // Own messages are strings with optional values; notices from the backup keeper arrive as Said.
  // The `values?: undefined` lets both shapes be read through `feedback.values`.
  const [feedback, setFeedback] = useState<Feedback | { text: Said; values?: undefined } | null>(null);
  const [busy, setBusy] = useState(false);
  /** Whoever types meanwhile doesn't want the answer any more. */
  const generation = useRef(0);
  useEffect(
    () => () => {
      generation.current += 1;
    },
    [],
  );
  // The field follows the stored folder whenever that changes, which also replaces text still
  // being typed.
  useEffect(() => setInput(autoSaveDirectory), [autoSaveDirectory]);
  useEffect(
    () =>
      onBackupNotice((id, message) => {
        if (id === projectId) setFeedback({ text: message });
      }),
    [onBackupNotice, projectId],
  );
  const say = (text: string, values?: Feedback['values']) => setFeedback({ text, ...(values && { values }) });

  function save<Key extends SavingKey>(key: Key, value: SettingsDraft[Key]): boolean {
    // A throwing store becomes a message and false, so callers can tell that the old value still
    // counts and that the work is unsaved.
    try {
      store(key, value);
      say('保存设置已保存。');
      return true;
    } catch (error) {
      say('保存设置失败：{reason}', { reason: messageOf(error) });
      return false;
    }
  }

  function setDirectoryInput(text: string): void {
    // Outdates a check or folder picker still under way. The outdated check no longer clears
    // `busy` itself, so that has to happen here.
    generation.current += 1;
    setBusy(false);
    setInput(text);
    say('保存目录尚未验证，仍使用原保存目录；请按 Enter 或移出输入框进行验证。');
  }

  /** Answers whether it is the folder from now on. */
  async function validateDirectory(text = directoryInput): Promise<boolean> {
    const directory = text.trim();
    // An unchanged folder needs no check, so leaving the field untouched costs no backend call and
    // shows no message.
    if (directory === autoSaveDirectory) return true;
    const { offers, projectValidateBackupDirectory: validate } = backend();
    if (!offers('projectValidateBackupDirectory')) {
      say('当前后端无法验证保存目录，目录尚未更改。');
      return false;
    }
    generation.current += 1;
    // Each check takes its own number. If this one holds 3 and the user types, the counter becomes
    // 4 and the answer to 3 is neither stored nor reported.
    const own = generation.current;
    const isCurrent = () => own === generation.current;
    setBusy(true);
    say('正在验证保存目录…');
    try {
      const found = await validate({ directory, ...(projectId && { projectId }) });
      // Each project has a default folder of its own, so that of the open one is no choice for all.
      const chosen = found.isDefault ? '' : found.directory;
      // The order matters: an outdated answer must be turned away before save() can store it.
      if (!isCurrent() || !save('autoSaveDirectory', chosen)) return false;
      // The effect above only runs when the stored folder changes. With '' stored and the default
      // folder's path typed in, `chosen` is '' again, so only this line empties the field.
      setInput(chosen);
      return true;
    } catch (error) {
      if (isCurrent()) say('保存目录验证失败，目录尚未更改：{reason}', { reason: failureOf(error) });
      return false;
    } finally {
      // An outdated check must leave `busy` alone, since a newer one may still be running.
      if (isCurrent()) setBusy(false);
    }
  }
  const leaveDirectory = useUnsavedWork({
    isUnsaved: () => directoryInput.trim() !== autoSaveDirectory,
    save: () => validateDirectory(),
  });

  async function chooseDirectory(): Promise<void> {
    const authority = backend();
    if (!authority.offers('selectModelDirectory'))
      return say('当前运行环境不支持目录选择，请填写目录后按 Enter 验证。');
    // Only remembered, not raised: opening the picker outdates nothing, but typing or a new check
    // while it is open makes its result unwanted.
    const before = generation.current;
    try {
      const directory = await authority.selectModelDirectory();
      // Anything but a string means no folder was chosen, and the field stays as it was.
      if (typeof directory !== 'string' || before !== generation.current) return;
      setDirectoryInput(directory);
      // The folder is passed along because `directoryInput` in this closure still holds the text
      // from before the line above.
      await validateDirectory(directory);
    } catch (error) {
      if (before === generation.current) say('选择保存目录失败：{reason}', { reason: failureOf(error) });
    }
  }

  function changeInterval(text: string): void {
    setIntervalInput(text);
    if (minutesIn(text) === undefined) {
      say('自动保存间隔须为 1 到 1440 的整数，单位为分钟；原间隔仍生效。');
    } else setFeedback(null);
  }

  /** Half a number is none: it takes effect when it is whole. Answers whether it is. */
  function keepInterval(): boolean {
    const minutes = minutesIn(intervalInput);
    if (minutes === undefined) return false;
    // An equal number counts as kept without storing it: with 1 in force, '01' also reads as 1 and
    // nothing is written.
    return minutes === autoSaveIntervalMinutes || save('autoSaveIntervalMinutes', minutes);
  }
  const leaveInterval = useUnsavedWork({
    // Invalid text reads as undefined, which differs from any stored number, so it counts as
    // unsaved and its save answers false.
    isUnsaved: () => minutesIn(intervalInput) !== autoSaveIntervalMinutes,
    save: keepInterval,
  });

  function saveManually(): void {
    if (!projectId) return;
    // Said before the request, so that a notice arriving during the call replaces this text
    // instead of being overwritten by it.
    say('正在保存工程备份…');
    if (!requestBackup(projectId)) say('当前项目尚未打开，请进入项目后再保存工程备份。');
  }

  // Only string messages take values. Further down, the alert role is found by matching words in
  // the untranslated text, so rewording a message can change how it is announced.
  const told =
    feedback && (typeof feedback.text === 'string' ? t(feedback.text, feedback.values) : t(feedback.text));
  return (
    <div className="settings-groups" data-action-ui-id="settings.save.page">
      <SettingsGroup title="自动保存">
        <SettingsRow
          label="自动保存"
          description="按设定间隔保存工程备份；项目更改始终及时写入项目库"
          of="autoSave"
        >
          <SettingsSwitch
            label="自动保存"
            checked={autoSave}
            actionId="settings.save.auto-save"
            onChange={(value) => save('autoSave', value)}
          />
        </SettingsRow>
        <SettingsRow
          label="自动保存目录"
          description="自动与手动工程备份共用此目录；留空使用当前项目的默认备份目录"
          of="autoSaveDirectory"
        >
          <TextField
            label="自动保存目录"
            hideLabel
            value={directoryInput}
            placeholder="当前项目默认备份目录"
            actionId="settings.save.directory"
            onValueChange={setDirectoryInput}
            onBlur={leaveDirectory}
            onEnter={() => void validateDirectory()}
          />
          <Button
            disabled={busy}
            actionId="settings.save.choose-directory"
            onClick={() => void chooseDirectory()}
          >
            {t('选择文件夹')}
          </Button>
        </SettingsRow>
        <SettingsRow
          label="自动保存间隔"
          description="有改动时按此间隔备份，范围 1 到 1440 分钟"
          of="autoSaveIntervalMinutes"
        >
          <TextField
            label="自动保存间隔（分钟）"
            hideLabel
            type="number"
            min={1}
            max={MAX_AUTO_SAVE_INTERVAL_MINUTES}
            step={1}
            value={intervalInput}
            actionId="settings.save.interval-minutes"
            onValueChange={changeInterval}
            onBlur={leaveInterval}
            onEnter={keepInterval}
          />
        </SettingsRow>
        {!autoSave && (
          <p className="settings-hint" role="status">
            {t('自动工程备份已关闭；手动保存仍可用，项目更改仍会及时写入项目库。')}
          </p>
        )}
      </SettingsGroup>
      <SettingsGroup title="手动保存">
        <SettingsRow label="保存工程备份" description="立即保存当前项目的工程备份，使用上面的保存目录">
          <Button disabled={!projectId || busy} actionId="settings.save.manual" onClick={saveManually}>
            {t('立即保存工程备份')}
          </Button>
        </SettingsRow>
        <SettingsRow label="手动保存当前项目">
          <kbd>Ctrl / Cmd</kbd>
          <kbd>S</kbd>
        </SettingsRow>
        {!projectId && <p className="settings-hint">{t('打开项目后可手动保存工程备份。')}</p>}
      </SettingsGroup>
      {told && (
        <p
          className="settings-feedback"
          role={/失败|无法|不支持|须为|尚未打开/.test(String(feedback?.text)) ? 'alert' : 'status'}
        >
          {told}
        </p>
      )}
      <p className="settings-hint">
        {t(
          '工程备份保留素材引用；请保留原项目素材，迁移完整工程请使用项目归档。自动保存间隔不会延迟 Agent 已确认修改。',
        )}
      </p>
    </div>
  );
}

/**
 * Accepts whole minutes from 1 to the maximum and answers undefined for the rest: '', '0', '1.5'
 * and 'abc' all fail. Surrounding spaces do no harm, as Number ignores them.
 */
function minutesIn(text: string): number | undefined {
  const minutes = text.trim() === '' ? Number.NaN : Number(text);
  return Number.isInteger(minutes) && minutes >= 1 && minutes <= MAX_AUTO_SAVE_INTERVAL_MINUTES
    ? minutes
    : undefined;
}
