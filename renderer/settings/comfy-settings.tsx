/*
 * Shows two text fields, one for a folder and one for an address, that load from the local backend
 * and save themselves. Both are a SavedText, which gets its own read and write functions. It reads
 * once on opening, writes on blur or Enter, and then shows what the write answered rather than
 * what was typed. A failure of either call appears as the field's error.
 */
import { useEffect, useState } from 'react';
import { type Failure, failureOf } from '../../config/contracts/failure.ts';
import { objectOf, textOf } from '../../config/contracts/json-values.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { useTranslate } from '../i18n/language.tsx';
import { TextField } from '../ui/controls/field.tsx';
import { SettingsGroup, SettingsRow } from './widgets.tsx';

/** Where ComfyUI is: its folder, for one that Fabrio starts, or the address of one that runs already. */
export function ComfySettings() {
  return (
    <SettingsGroup title="ComfyUI">
      <SavedText
        label="ComfyUI 文件夹"
        placeholder="由 Fabrio 启动的 ComfyUI"
        actionId="settings-comfyui-root"
        read={async () => textOf(objectOf(await getLocalBackend()?.comfyManagedRootRead?.()).root)}
        write={async (root) =>
          textOf(objectOf(await getLocalBackend()?.comfyManagedRootWrite?.({ root })).root)
        }
      />
      <SavedText
        label="ComfyUI 地址"
        placeholder="http://127.0.0.1:8188"
        actionId="settings-comfyui-address"
        read={async () => (await getLocalBackend()?.comfyConnectionRead?.())?.localComfyUrl ?? ''}
        write={async (localComfyUrl) => {
          // The mode goes along with the address, so saving an address also selects the local
          // ComfyUI.
          const change = { inferenceServiceMode: 'local-comfyui', localComfyUrl };
          // Without an address in the answer, the text just sent is taken as stored.
          return (await getLocalBackend()?.comfyConnectionWrite?.(change))?.localComfyUrl ?? localComfyUrl;
        }}
      />
    </SettingsGroup>
  );
}

interface SavedTextProps {
  label: string;
  placeholder: string;
  actionId: string;
  read: () => Promise<string>;
  /** Answers what is stored now. */
  write: (value: string) => Promise<string>;
}

/** Takes effect when the field is left. */
function SavedText({ label, placeholder, actionId, read, write }: SavedTextProps) {
  const t = useTranslate();
  const [stored, setStored] = useState('');
  const [value, setValue] = useState('');
  const [failure, setFailure] = useState<Failure | null>(null);
  const take = (text: string) => {
    setStored(text);
    setValue(text);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once for each opening of the settings
  useEffect(() => {
    read().then(take, (error) => setFailure(failureOf(error)));
  }, []);
  const keep = async () => {
    // Leaving an unchanged field sends nothing. This also covers Enter followed by blur: once the
    // first write is done, value and stored are equal. After a failed write they still differ, so
    // leaving the field again retries.
    if (value.trim() === stored) return;
    setFailure(null);
    try {
      take(await write(value.trim()));
      // Reached only after a successful write. The name is the same string as
      // INFERENCE_CONFIGURATION_CHANGED_EVENT in model-catalog-event.ts, so the two must change
      // together.
      window.dispatchEvent(new Event('quillion:inference-configuration-changed'));
    } catch (error) {
      setFailure(failureOf(error));
    }
  };
  return (
    <SettingsRow label={label}>
      <TextField
        label={label}
        hideLabel
        value={value}
        placeholder={placeholder}
        error={failure ? t(failure) : undefined}
        actionId={actionId}
        onValueChange={setValue}
        onBlur={() => void keep()}
        onKeyDown={(event) => event.key === 'Enter' && void keep()}
      />
    </SettingsRow>
  );
}
