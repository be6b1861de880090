import { useState } from 'react';
import { withVisibleOrder } from '../../../config/contracts/values/visible-order.ts';
import type { QuestionSetting, SettingEdits } from '../../agent/controller/question-settings.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { ParamChip } from '../parts/param-field.tsx';
import { EditablePromptBlock } from '../parts/prompt-block.tsx';

export interface QuestionSettingsProps {
  settings: readonly QuestionSetting[];
  edits: SettingEdits;
  onChange(edits: SettingEdits): void;
}

/** What runs when one says yes, with what one may still change of it. */
export function QuestionSettings({ settings, edits, onChange }: QuestionSettingsProps) {
  const t = useTranslate();
  const [open, setOpen] = useState('');
  const own = ({ key, value }: QuestionSetting) => ({
    paramKey: key,
    // Whoever changes a part of it has agreed to what he has read.
    value: edits[key] ?? withVisibleOrder(value),
    onChange: (next: string) => onChange({ ...edits, [key]: next }),
  });
  const [texts, chips] = [true, false].map((isText) =>
    settings.filter(({ hint }) => (hint?.multiline === true) === isText),
  ) as [QuestionSetting[], QuestionSetting[]];
  return (
    // biome-ignore lint/a11y/useSemanticElements: the question itself is the fieldset
    <div role="group" aria-label={t('本次运行参数')} className="question-settings">
      {texts.map((setting) => (
        <EditablePromptBlock key={setting.key} {...own(setting)} rows={3} />
      ))}
      <div className="param-options">
        {chips.map((setting) => (
          <ParamChip
            key={setting.key}
            {...own(setting)}
            label={setting.label}
            hint={setting.hint}
            editing={open === setting.key}
            onToggleEdit={() => setOpen(open === setting.key ? '' : setting.key)}
          />
        ))}
      </div>
    </div>
  );
}
