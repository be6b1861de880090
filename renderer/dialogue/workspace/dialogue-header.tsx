/*
 * Draws the bar above the dialogue: a notice, undo and redo, import, the model choice, and one
 * place that holds either the stop button or the button that speaks lines. Everything is read from
 * the workspace object, and import, model and close are handed to the caller. A run decides most
 * of it: while it is busy, stop takes the place of speaking, and neither the model can be changed
 * nor the dialogue closed.
 */
import { AudioLines, CircleStop, FileInput, Redo2, Undo2 } from 'lucide-react';
import type { Ref } from 'react';
import { useStore } from 'zustand';
import { useTranslate } from '../../i18n/language.tsx';
import { openGenerationModels } from '../../settings/open-model-settings.ts';
import { Button } from '../../ui/controls/button.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import type { DialogueWorkspace } from './use-dialogue-workspace.ts';

export interface DialogueHeaderProps {
  work: DialogueWorkspace;
  /**
   * Turns off what edits or speaks. Stopping a run and closing stay possible, as they depend on
   * the run and the takes alone.
   */
  disabled: boolean;
  /** There is a script already. */
  hasScript: boolean;
  /**
   * Filled only while hasScript is true, since the import button isn't drawn otherwise.
   */
  importButton: Ref<HTMLButtonElement>;
  onImport: () => void;
  onModel: (modelId: string) => void;
  onClose: () => void;
}

/** What is under way, and what is done with the dialogue as a whole. */
export function DialogueHeader(props: DialogueHeaderProps) {
  const { work, disabled, hasScript, importButton, onImport, onModel, onClose } = props;
  const { editing, run, takes, models, modelId, leave, keeper } = work;
  // Only the first of the offers is shown.
  const [offer] = useStore(keeper.offers);
  const t = useTranslate();
  // An error hides the status, and either of them hides the other two notices.
  const told = run.error ?? run.status;
  // At most one notice appears: first what the run tells, then an offer to restore, then the hint
  // that there is no model. An offer on a disabled header isn't shown, and it still holds back the
  // model hint. The button to leave without saving is part of the run's notice, so it needs an
  // error or status beside it.
  return (
    <header className="dialogue-header">
      <h2>{t('多人配音')}</h2>
      {disabled && <span className="dialogue-locked">{t('画布已锁定')}</span>}
      {told && (
        <p className="dialogue-notice" role={run.error ? 'alert' : 'status'}>
          <span>{t(told)}</span>
          {leave && (
            <Button size="s" actionId="dialogue.leave" onClick={leave}>
              {t('不保存，直接关闭')}
            </Button>
          )}
        </p>
      )}
      {!told && offer && !disabled && (
        <p className="dialogue-notice" role="status">
          <span>{t('这里有上次没来得及保存的文字')}</span>
          <Button size="s" actionId="dialogue.restore-script" onClick={() => void keeper.restoreOffer()}>
            {t('恢复')}
          </Button>
          <Button size="s" look="quiet" onClick={keeper.discardOffer}>
            {t('舍弃')}
          </Button>
        </p>
      )}
      {!told && !offer && models.length === 0 && (
        <p className="dialogue-notice" data-late="" role="status">
          <span>{t('这台电脑还没有可用的语音模型')}</span>
          <Button size="s" actionId="dialogue.add-model" onClick={openAudioModels}>
            {t('添加模型')}
          </Button>
        </p>
      )}
      <div>
        <IconButton icon={Undo2} label="撤销" disabled={disabled || !editing.undo} onClick={editing.undo} />
        <IconButton icon={Redo2} label="重做" disabled={disabled || !editing.redo} onClick={editing.redo} />
        {hasScript && (
          <Button
            ref={importButton}
            size="s"
            icon={FileInput}
            disabled={disabled}
            aria-haspopup="dialog"
            actionId="dialogue.import"
            onClick={onImport}
          >
            {t('导入剧本')}
          </Button>
        )}
        {models.length > 0 && (
          <SettingsSelect
            label="语音模型"
            value={modelId}
            options={models.map(({ id, label }) => ({ value: id, label }))}
            disabled={disabled || run.isBusy}
            actionUiId="dialogue.model"
            onChange={onModel}
          />
        )}
        {run.isBusy ? (
          <Button
            size="s"
            icon={CircleStop}
            disabled={run.isStopping}
            actionId="dialogue.stop-run"
            onClick={run.stop}
          >
            {t(run.isStopping ? '说完这一句就停' : '停止')}
          </Button>
        ) : (
          hasScript && <SpeakButton work={work} disabled={disabled} />
        )}
        <Button
          look="primary"
          size="s"
          disabled={run.isBusy || takes.isRestoring}
          actionId="dialogue.close"
          onClick={onClose}
        >
          {t('完成')}
        </Button>
      </div>
    </header>
  );
}

/**
 * Wrapped, so that the click event isn't passed on as an argument.
 */
const openAudioModels = () => openGenerationModels('audio');

/** Speaks what is missing. Lines whose recording can't be read are only spoken anew when there is nothing else to do. */
function SpeakButton({ work, disabled }: Pick<DialogueHeaderProps, 'work' | 'disabled'>) {
  const { missing, unavailable, isRestoring } = work.takes;
  const t = useTranslate();
  // A line with an audioAssetId has its sound from the project and can't be generated anew, so it
  // doesn't count here.
  const isSpoken = (id: string) =>
    work.draft.lines.find((line) => line.id === id)?.audioAssetId === undefined;
  // With 3 missing and 2 unavailable, 3 lines are spoken. With none missing and 2 unavailable, one
  // of them with an audioAssetId, it is 1.
  const lines = missing.length > 0 ? missing : unavailable.filter(isSpoken);
  const count = lines.length;
  // Restoring comes first: until the recordings are read back, no count is shown.
  const label = () => {
    if (isRestoring) return t('正在读回录音…');
    if (missing.length > 0) return t('生成缺少的 {count} 句', { count });
    return count > 0 ? t('{count} 句的录音读不到，重新生成', { count }) : t('全部已生成');
  };
  // The same list gives the count on the label and the lines that are spoken, so the two can't
  // differ. A count of 0 leaves the button visible but off.
  return (
    <Button
      size="s"
      icon={AudioLines}
      disabled={disabled || count === 0 || isRestoring || work.models.length === 0}
      actionId="dialogue.speak-all"
      onClick={() => work.speak(lines)}
    >
      {label()}
    </Button>
  );
}
