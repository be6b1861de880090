/*
 * Puts together the ComfyUI page: the inference service with its number of ready models, the
 * folder of the managed ComfyUI, and the launch arguments. The count is read from the model
 * catalogue, while the folder comes from the settings draft.
 */
import { useEffect, useState } from 'react';
import { listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { useSettings, useSettingsDraft } from '../dialog/settings-context.tsx';
import { SettingsGroup, SettingsRow } from '../widgets.tsx';
import { ComfyLaunchArgsEditor } from './comfy-launch-args-editor.tsx';
import { InferenceServiceSettings } from './inference-service-settings.tsx';
import { SettledTextField } from './settled-text-field.tsx';

export function ComfyUiSection() {
  return (
    <>
      <InferenceServiceSettings readyModels={useReadyModels()} />
      <ManagedRootField />
      <ComfyLaunchArgsEditor />
    </>
  );
}

function ManagedRootField() {
  const { set } = useSettings();
  // No copy is kept here: the value comes from the draft and goes back through set once the field
  // settles.
  const { comfyuiManagedRoot = '' } = useSettingsDraft();
  return (
    <SettingsGroup title="运行目录">
      <SettingsRow label="ComfyUI 文件夹" description="由 Fabrio 启动的 ComfyUI">
        <SettledTextField
          label="ComfyUI 文件夹"
          hideLabel
          value={comfyuiManagedRoot}
          actionId="settings-comfyui-root"
          onSettle={(value) => set('comfyuiManagedRoot', value)}
        />
      </SettingsRow>
    </SettingsGroup>
  );
}

function useReadyModels(): number {
  const { modelCatalog } = useSettings().backend() ?? {};
  // Stays 0 until the catalogue answers, and also when reading it fails.
  const [count, setCount] = useState(0);
  useEffect(() => {
    Promise.resolve(modelCatalog?.())
      .then((catalog) => {
        // Both conditions must hold. Of a configured image model, a configured llm and an
        // unconfigured model, one counts.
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
