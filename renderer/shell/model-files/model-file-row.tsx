/*
 * Draws one model file as a list item, with its precision marks, size, path, purpose and the
 * latest message about its adaptation. adaptationChoice decides from the model and that status
 * which button stands at the end, if any. Beginning and retrying send the same request with a
 * different flag, while cancelling hands the status itself back. The row keeps no state of the
 * adaptation, so progress shows when a new status comes in as a prop.
 */
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import type { ListedModel } from '../../../config/contracts/models/catalog-view.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { modelFileCompatibilityLabel } from '../../model-routes/capabilities/model-file-compatibility.ts';
import {
  cancelModelAdaptation,
  type ModelAutoAdaptationStatus,
  requestModelAdaptation,
} from '../../model-routes/model-adaptation.ts';
import { Button } from '../../ui/controls/button.tsx';
import { adaptationChoice } from './model-files.ts';

/**
 * A category that isn't listed here gets the tone 'part'.
 */
const TONES: Readonly<Record<string, string>> = { checkpoint: 'main', lora: 'lora' };

export function ModelFileRow({
  model,
  adaptation,
}: {
  model: ListedModel;
  adaptation: ModelAutoAdaptationStatus | undefined;
}) {
  const t = useTranslate();
  const { id, name, category, precisionHints, format, fileSizeMb, filePath, compatibility } = model;
  const precision =
    precisionHints.length > 0
      ? `${t('文件名精度标记：')}${precisionHints.join(' / ')} · ${t('尚未验证权重实际精度')}`
      : t('文件名未标注精度');
  const purpose = modelFileCompatibilityLabel(model);
  // A value can be several words joined by '、'. Each is translated by itself and the list is
  // joined again, so the dictionary needs the single words and not each combination.
  const inWords = (list: string) =>
    list
      .split('、')
      .map((word) => t(word))
      .join('、');
  const values = Object.fromEntries(
    Object.entries(purpose.values ?? {}).map(([name, list]) => [name, inWords(list)]),
  );
  // 'cancel' and 'cancelling' come only from a status with a taskId, which is what the assertion
  // in the cancel button rests on. Undefined leaves the row without a button.
  const choice = adaptationChoice(model, adaptation);
  // The kind is left out of the request when the model's compatibility names none.
  const begin = (retry: boolean) =>
    requestModelAdaptation({
      modelId: id,
      providerId: 'local-adapter',
      ...(compatibility?.kind && { kind: compatibility.kind as CloudMediaKind }),
      reason: 'metadata-missing',
      userInitiated: true,
      retry,
    });
  return (
    <li className="model-file">
      <span className="model-file-badge" data-tone={TONES[category] ?? 'part'}>
        {category.toUpperCase()}
      </span>
      <div>
        <strong>{name}</strong>
        <small>
          {precision} · {format.toUpperCase()} · {fileSizeMb} MB
        </small>
        <small className="model-file-path" title={filePath}>
          {filePath}
        </small>
        <small title={t(purpose.detail, values)}>{t(purpose.label, values)}</small>
        {adaptation?.message && <small role="status">{t(adaptation.message)}</small>}
      </div>
      {(choice === 'cancel' || choice === 'cancelling') && (
        <Button
          size="s"
          disabled={choice === 'cancelling'}
          onClick={() => cancelModelAdaptation(adaptation!)}
        >
          {t(choice === 'cancelling' ? '正在取消…' : '取消自动适配')}
        </Button>
      )}
      {(choice === 'retry' || choice === 'begin') && (
        <Button size="s" actionId="model-files.adapt" onClick={() => begin(choice === 'retry')}>
          {t(choice === 'retry' ? '重试自动适配' : '自动适配')}
        </Button>
      )}
    </li>
  );
}
