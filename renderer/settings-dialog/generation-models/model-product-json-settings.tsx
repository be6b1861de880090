/*
 * Shows the advanced settings group: a button that opens the folder of the model override file,
 * and a choice of product whose runtime check and JSON editor then appear below. Opening the
 * folder ends in a text, empty on success, which is shown as an alert. The chosen product lives
 * only in this component's state and isn't part of the settings draft.
 */
import { useState } from 'react';
import { messageOf } from '../../../config/contracts/failure.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { useGenerationModelCatalog } from '../../model-routes/catalog/use-model-catalog.ts';
import { Button } from '../../ui/controls/button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { useSettings } from '../settings-context.tsx';
import { SettingsGroup, SettingsRow } from '../widgets.tsx';
import { ModelProductJsonEditor } from './model-product-json-editor.tsx';
import { ModelProductRuntimeCheck } from './model-product-runtime-check.tsx';

/**
 * Serves where a failure brings no text of its own. It is translated on display, like the other
 * problems.
 */
const NOT_OPENED = '打开文件夹失败';

/** For who knows what he does: where the settings of models lie, and the JSON of each. */
export function ModelProductJsonSettings({
  products = [],
}: {
  products?: readonly { readonly id: string; readonly label: string }[];
}) {
  const t = useTranslate();
  const { backend } = useSettings();
  const { modelConfiguration } = useGenerationModelCatalog(false);
  // The empty string stands for no choice; it is the value of the first option and hides the check
  // and the editor.
  const [productId, setProductId] = useState('');
  const [isOpening, setOpening] = useState(false);
  const [problem, setProblem] = useState('');

  // Resolves to the problem to show, or to '' if the folder was opened. Failing calls reject, and
  // onOpen turns them into text.
  async function openFolder(): Promise<string> {
    const { offers, revealPath, modelProductConfiguration } = backend();
    if (!offers('revealPath', 'modelProductConfiguration')) return '当前环境不支持打开模型配置文件夹';
    // The configuration already at hand is preferred; the backend is asked only when none has been
    // loaded.
    const { overrideFile } = modelConfiguration ?? (await modelProductConfiguration());
    // Takes everything up to the last slash or backslash, so both styles of path work:
    // '/conf/models.json' gives '/conf/'. A missing path or a bare file name gives undefined and
    // the message below.
    const folder = /^.*[\\/]/.exec(overrideFile ?? '')?.[0];
    if (!folder) return '未取得模型配置文件位置';
    const { ok, error } = await revealPath(folder);
    return ok ? '' : error || NOT_OPENED;
  }
  async function onOpen(): Promise<void> {
    setOpening(true);
    // The rejection is caught within this line, so the button is enabled again after a failure,
    // too.
    setProblem(await openFolder().catch((error) => messageOf(error) || NOT_OPENED));
    setOpening(false);
  }

  // The keys carry the product's id, so another choice mounts both parts anew. Without them the
  // draft and the assessment of one product would stay on display under the next.
  return (
    <SettingsGroup title="高级">
      <SettingsRow label="模型 JSON 配置">
        <Button disabled={isOpening} actionId="settings.model.open-json-folder" onClick={() => void onOpen()}>
          {t('打开 JSON 所在文件夹')}
        </Button>
      </SettingsRow>
      {problem && (
        <p className="settings-hint" role="alert">
          {t(problem)}
        </p>
      )}
      {products.length > 0 && (
        <SettingsRow label="编辑模型配置">
          <SettingsSelect
            label="选择要编辑的模型配置"
            value={productId}
            options={[
              { value: '', label: '选择模型配置' },
              ...products.map(({ id, label }) => ({ value: id, label })),
            ]}
            actionUiId="settings.model.product"
            onChange={setProductId}
          />
        </SettingsRow>
      )}
      {productId && (
        <div className="settings-block">
          <ModelProductRuntimeCheck key={`check-${productId}`} productId={productId} />
          <ModelProductJsonEditor key={productId} productId={productId} disabled={false} />
        </div>
      )}
    </SettingsGroup>
  );
}
