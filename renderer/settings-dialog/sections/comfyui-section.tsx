/*
 * Draws the ComfyUI page of the settings around the shared inference service rows. The draft's
 * service mode decides which parts show, and edits go back through the settings context's set. A
 * count of ready models is read from the backend on the side and handed down as a number, so a
 * slow or failed catalogue read does not hold up the rest of the page.
 */
import { useEffect, useState } from 'react';
import { failureOf } from '../../../config/contracts/failure.ts';
import { listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { useSettings, useSettingsDraft } from '../settings-context.tsx';
import { SettingsRow } from '../widgets.tsx';
import { ComfyLaunchArgsEditor } from './comfy-launch-args-editor.tsx';
import { ComfyStateRow } from './comfy-state-row.tsx';
import { InferenceServiceSettings } from './inference-service-settings.tsx';
import { SettledTextField } from './settled-text-field.tsx';

/**
 * The hook in the readyModels prop runs on every render, so it must stay outside any condition.
 */
export function ComfyUiSection() {
  // Nobody starts the one of another computer from here.
  const isStartedHere = useSettingsDraft().inferenceServiceMode !== 'remote-comfyui';
  // The folder row is passed as a child, so the service settings drop it in the 'local-adapter'
  // mode. The launch arguments stand outside and hide only for 'remote-comfyui'.
  return (
    <>
      <InferenceServiceSettings readyModels={useReadyModels()}>
        <ComfyStateRow />
        {isStartedHere && <ManagedRootField />}
      </InferenceServiceSettings>
      {isStartedHere && <ComfyLaunchArgsEditor />}
    </>
  );
}

function ManagedRootField() {
  const t = useTranslate();
  const { set, backend, sayFailure } = useSettings();
  const { comfyuiManagedRoot = '' } = useSettingsDraft();
  const { offers, selectModelDirectory } = backend();
  // Stores a picked folder at once. A result that is no string, or an empty one, leaves the
  // setting as it was; a rejected call is reported on the connection line.
  async function choose(): Promise<void> {
    try {
      const folder = await selectModelDirectory();
      if (typeof folder === 'string' && folder !== '') set('comfyuiManagedRoot', folder);
    } catch (error) {
      sayFailure('connection', '选择文件夹失败：{reason}', failureOf(error));
    }
  }
  return (
    <SettingsRow label="ComfyUI 文件夹" description="由 Fabrio 启动的 ComfyUI" of="comfyuiManagedRoot">
      <SettledTextField
        label="ComfyUI 文件夹"
        hideLabel
        value={comfyuiManagedRoot}
        actionId="settings-comfyui-root"
        onSettle={(value) => set('comfyuiManagedRoot', value)}
      />
      {offers('selectModelDirectory') && (
        <Button actionId="settings-comfyui-choose" onClick={() => void choose()}>
          {t('选择文件夹')}
        </Button>
      )}
    </SettingsRow>
  );
}

/**
 * Counts models for the hint of the adapter mode. It starts at 0, reads again when modelCatalog
 * becomes another function, and keeps its last count if the read fails.
 */
function useReadyModels(): number {
  const { modelCatalog } = useSettings().backend();
  const [count, setCount] = useState(0);
  useEffect(() => {
    modelCatalog()
      .then((catalog) => {
        // Both tests must hold: of two 'runtime-configured' models, one with kind 'llm', the count
        // is 1.
        const ready = listOf(objectOf(catalog).models).filter((model) => {
          const { status, kind } = objectOf(objectOf(model).compatibility);
          return status === 'runtime-configured' && kind !== 'llm';
        });
        setCount(ready.length);
      })
      .catch(() => {});
  }, [modelCatalog]);
  return count;
}
