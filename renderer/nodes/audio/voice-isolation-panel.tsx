/*
 * Offers the models that can split a sound into stems and confirms one of them. The list is
 * undefined until the tools are read, which shows a waiting text, while an empty list shows a
 * problem; in both cases the start button is disabled.
 */
import { useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { useAudioTools } from '../media/use-audio-tools.ts';
import { ToolProblem } from '../toolbar/tool-readiness.tsx';

/** Chooses the model that takes voice and music apart. */
export function VoiceIsolationPanel({ onConfirm }: { onConfirm: (modelId: string) => void }) {
  const t = useTranslate();
  const { tools, failure } = useAudioTools();
  const [chosen, setChosen] = useState('');
  const models = tools?.stemModels;
  // Worked out on each render instead of stored, so a choice that has left the list falls back to
  // the first model. What is shown in the select is therefore also what gets confirmed.
  const current = models?.some(({ value }) => value === chosen) ? chosen : (models?.[0]?.value ?? '');
  return (
    <>
      {models && models.length > 0 && (
        <div className="composer-field">
          <span className="composer-field-label">{t('分轨模型')}</span>
          <SettingsSelect
            label="分轨模型"
            value={current}
            options={models}
            actionUiId="canvas.audio-node.stem-model"
            onChange={setChosen}
          />
        </div>
      )}
      {failure && <p role="alert">{t(failure)}</p>}
      {!failure && !models && <p role="status">{t('正在读取模型目录…')}</p>}
      {models?.length === 0 && <ToolProblem problem="没有可用的分轨模型" />}
      <Button
        look="primary"
        disabled={!models?.length}
        actionId="canvas.audio-node.isolate"
        onClick={() => onConfirm(current)}
      >
        {t('开始分轨')}
      </Button>
    </>
  );
}
