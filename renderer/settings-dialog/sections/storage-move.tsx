/*
 * Lets the user type or pick a new folder for one storage and schedule the move there. The given
 * plan supplies texts, field name and host action, so the same component serves different
 * storages. The target lives in the settings draft, where the plan reads it; the plan also reports
 * results on the feedback line.
 */
import { useEffect, useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { SettingsFeedback, useSettings, useSettingsDraft } from '../settings-context.tsx';
import { SettingsRow } from '../widgets.tsx';
import type { StoragePlan } from './storage-plan.ts';

/** The folder of a storage, and the way to another one. */
export function StorageMove({ plan }: { plan: StoragePlan }) {
  const t = useTranslate();
  const { patchDraft, sayFailure, backend } = useSettings();
  const { line, field, texts } = plan;
  const target = useSettingsDraft()[field] ?? '';
  const [isChecking, setChecking] = useState(false);
  // `void` keeps the promise from being returned to React as a clean-up function.
  useEffect(() => void plan.load(), [plan]);

  async function schedule(): Promise<void> {
    setChecking(true);
    // A refused move resolves to false instead of throwing, so the busy state is cleared
    // afterwards too.
    await plan.plan();
    setChecking(false);
  }

  async function pick(choose: () => Promise<unknown>): Promise<void> {
    try {
      const folder = await choose();
      // A picker closed without a choice gives no string, and the draft keeps its folder.
      if (typeof folder === 'string') patchDraft({ [field]: folder });
    } catch (error) {
      sayFailure(line, '选择目录失败：{reason}', error);
    }
  }

  const { offers, selectModelDirectory: choose } = backend();
  // Without host support only the explanation is shown. This return must stay below the hooks,
  // which have to run on every render.
  if (!offers(plan.schedule)) {
    return (
      <SettingsRow label={texts.label} description={texts.unsupported}>
        {null}
      </SettingsRow>
    );
  }
  return (
    <>
      <SettingsRow label={texts.label} description={texts.description}>
        <TextField
          label={texts.label}
          hideLabel
          value={target}
          actionId={`settings.${line}.target`}
          onValueChange={(value) => patchDraft({ [field]: value })}
        />
        {offers('selectModelDirectory') && (
          <Button actionId={`settings.${line}.choose`} onClick={() => void pick(choose)}>
            {t('选择文件夹')}
          </Button>
        )}
        <Button busy={isChecking} actionId={`settings.${line}.schedule`} onClick={() => void schedule()}>
          {t('安排迁移')}
        </Button>
      </SettingsRow>
      <SettingsFeedback line={line} />
    </>
  );
}
