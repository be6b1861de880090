import { useEffect, useState } from 'react';
import { listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { TextField } from '../../ui/controls/field.tsx';
import { useSettings, useSettingsDraft } from '../dialog/settings-context.tsx';
import { SettingsGroup, SettingsRow } from '../widgets.tsx';
import { ComfyLaunchArgsEditor } from './comfy-launch-args-editor.tsx';
import { InferenceServiceSettings } from './inference-service-settings.tsx';

export function ComfyUiSection() {
  return (
    <>
      <InferenceServiceSettings readyModels={useReadyModels()} />
      <ManagedRootField />
      <ComfyLaunchArgsEditor />
    </>
  );
}

/** Takes effect when the field is left: half a path is none. */
function ManagedRootField() {
  const { set } = useSettings();
  const { comfyuiManagedRoot = '' } = useSettingsDraft();
  const [value, setValue] = useState(comfyuiManagedRoot);
  useEffect(() => setValue(comfyuiManagedRoot), [comfyuiManagedRoot]);
  const keep = () => value.trim() !== comfyuiManagedRoot && set('comfyuiManagedRoot', value.trim());
  return (
    <SettingsGroup title="运行目录">
      <SettingsRow label="ComfyUI 文件夹" description="由 Fabrio 启动的 ComfyUI">
        <TextField
          label="ComfyUI 文件夹"
          hideLabel
          value={value}
          actionId="settings-comfyui-root"
          onValueChange={setValue}
          onBlur={keep}
          onKeyDown={(event) => event.key === 'Enter' && keep()}
        />
      </SettingsRow>
    </SettingsGroup>
  );
}

function useReadyModels(): number {
  const { modelCatalog } = useSettings().backend() ?? {};
  const [count, setCount] = useState(0);
  useEffect(() => {
    Promise.resolve(modelCatalog?.())
      .then((catalog) => {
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
