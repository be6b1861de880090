/*
 * Edits the launch arguments of ComfyUI as free text, with checkboxes for the preset flags. The
 * text area and the checkboxes change the same text, and nothing reaches the backend until the
 * save button is pressed. A second copy holds what was last read or saved; comparing the two
 * decides which state is shown and whether saving is possible.
 */
import { useEffect, useState } from 'react';
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextArea } from '../../ui/controls/field.tsx';
import { SettingsCheckbox } from '../../ui/controls/switch.tsx';
import { useSettings } from '../dialog/settings-context.tsx';
import { COMFY_LAUNCH_FLAG_PRESETS, splitLaunchArgs, toggleLaunchFlag } from '../launch-arguments.ts';
import { SettingsGroup } from '../widgets.tsx';

/**
 * The keys are the values of state below, which also go into the data attribute of the block.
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
  const { comfyLaunchArgsRead, comfyLaunchArgsWrite } = useSettings().backend() ?? {};
  const [text, setText] = useState('');
  const [saved, setSaved] = useState('');
  const [isLoading, setLoading] = useState(true);
  const [isSaving, setSaving] = useState(false);
  const [message, setMessage] = useState<{ text: string; role: 'status' | 'alert' } | null>(null);
  useEffect(() => {
    // Promise.resolve lets a missing reader pass through the same chain, so loading ends in that
    // case too.
    Promise.resolve(comfyLaunchArgsRead?.())
      .then((answer) => {
        const stored = textOf(objectOf(answer).text);
        setText(stored);
        setSaved(stored);
      })
      .catch(() => setMessage({ text: '读取 ComfyUI 启动参数失败。', role: 'alert' }))
      .finally(() => setLoading(false));
  }, [comfyLaunchArgsRead]);
  // The order matters: loading and saving come before the comparison. With '--cpu' typed over a
  // saved '--lowvram' the state is dirty, and typing '--lowvram' again makes it saved without a
  // write.
  const state = isLoading ? 'loading' : isSaving ? 'saving' : text === saved ? 'saved' : 'dirty';

  async function save(): Promise<void> {
    setMessage(null);
    setSaving(true);
    try {
      // Thrown inside the try, so a missing writer is told to the user like a failed write.
      if (!comfyLaunchArgsWrite) throw new Error('COMFY_LAUNCH_ARGS_UNAVAILABLE');
      const answer = objectOf(await comfyLaunchArgsWrite({ text }));
      // An answer without a text counts as having stored what was sent.
      const stored = typeof answer.text === 'string' ? answer.text : text;
      setText(stored);
      setSaved(stored);
      setMessage({ text: '已保存 ComfyUI 启动参数。', role: 'status' });
    } catch {
      // A failed write leaves the saved copy alone, so the changed text is dirty again and the
      // button can be pressed once more.
      setMessage({ text: '保存 ComfyUI 启动参数失败，请重试。', role: 'alert' });
    } finally {
      setSaving(false);
    }
  }

  // Split anew at each render, so a flag typed by hand ticks its checkbox. It must equal a whole
  // entry to count.
  const lines = splitLaunchArgs(text);
  return (
    <SettingsGroup title="启动参数">
      <div className="settings-block" data-comfy-launch-state={state} aria-busy={isLoading || isSaving}>
        <TextArea
          label="ComfyUI 启动参数"
          hideLabel
          value={text}
          placeholder={'--lowvram\n--preview-method auto'}
          disabled={isLoading}
          actionId="settings.comfy-launch-args.text"
          onValueChange={setText}
        />
        <div className="settings-flags">
          {COMFY_LAUNCH_FLAG_PRESETS.map((flag) => (
            <SettingsCheckbox
              key={flag}
              label={flag}
              checked={lines.includes(flag)}
              disabled={isLoading}
              onChange={(on) => setText(toggleLaunchFlag(text, flag, on))}
            />
          ))}
        </div>
        <div className="settings-actions">
          <span role="status">{t(STATES[state])}</span>
          <Button
            size="s"
            disabled={state !== 'dirty'}
            actionId="settings.comfy-launch-args.save"
            onClick={() => void save()}
          >
            {t(isSaving ? '保存中…' : '保存')}
          </Button>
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
