/*
 * Edits the launch arguments of ComfyUI as free text, with checkboxes for common flags. Text,
 * saved text and progress live in the launch text service; the checkboxes hold no state but are
 * worked out from the text and write back into it. Saving is a separate step, open only while the
 * text differs from what is saved.
 */
import { useEffect } from 'react';
import { useStore } from 'zustand';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextArea } from '../../ui/controls/field.tsx';
import { SettingsCheckbox } from '../../ui/controls/switch.tsx';
import { useSettingsService } from '../settings-context.tsx';
import { SettingsGroup } from '../widgets.tsx';
import { createComfyLaunchText } from './comfy-launch-text.ts';
import { COMFY_LAUNCH_FLAG_PRESETS, splitLaunchArgs, toggleLaunchFlag } from './launch-arguments.ts';

/**
 * The keys also appear in data-comfy-launch-state.
 */
const STATES = {
  loading: '正在读取启动参数…',
  saving: '保存中…',
  dirty: '有未保存的修改',
  saved: '已保存',
};

/** With what the ComfyUI that Fabrio starts is started, from its next start on. */
export function ComfyLaunchArgsEditor() {
  const t = useTranslate();
  const launch = useSettingsService(createComfyLaunchText);
  const { setText, save, load } = launch;
  // With unsaved text in the store, load returns at once, so mounting the editor does not
  // overwrite it.
  useEffect(() => void load(), [load]);
  const { text, saved, isRead, activity, message } = useStore(launch.store);
  // A running activity comes first; only when idle is the text compared. Changed text reads
  // 'saving' during the save, and 'dirty' again if it fails.
  const state = activity === 'idle' ? (text === saved ? 'saved' : 'dirty') : activity;
  // Closed while idle means that the last read failed, which is when the retry button takes the
  // place of saving. Saving does not close the field, since save keeps what is typed meanwhile.
  const isClosed = activity === 'loading' || !isRead;
  const lines = splitLaunchArgs(text);
  return (
    <SettingsGroup title="启动参数">
      <div className="settings-block" data-comfy-launch-state={state} aria-busy={activity !== 'idle'}>
        <TextArea
          label="ComfyUI 启动参数"
          hideLabel
          value={text}
          placeholder={'--lowvram\n--preview-method auto'}
          disabled={isClosed}
          actionId="settings.comfy-launch-args.text"
          onValueChange={setText}
        />
        <div className="settings-flags">
          {COMFY_LAUNCH_FLAG_PRESETS.map((flag) => (
            <SettingsCheckbox
              key={flag}
              label={flag}
              checked={lines.includes(flag)}
              disabled={isClosed}
              onChange={(on) => setText(toggleLaunchFlag(text, flag, on))}
            />
          ))}
        </div>
        <div className="settings-actions">
          {isClosed && activity === 'idle' ? (
            <Button size="s" onClick={() => void load()}>
              {t('重试')}
            </Button>
          ) : (
            <>
              <span role="status">{t(STATES[state])}</span>
              <Button
                size="s"
                disabled={state !== 'dirty'}
                actionId="settings.comfy-launch-args.save"
                onClick={() => void save()}
              >
                {t(activity === 'saving' ? '保存中…' : '保存')}
              </Button>
            </>
          )}
        </div>
        {message && (
          <p className="settings-feedback" role={message.role}>
            {t(message.text)}
          </p>
        )}
      </div>
    </SettingsGroup>
  );
}
