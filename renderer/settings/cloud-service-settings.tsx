/*
 * Lets the user pick a cloud service and store, replace or remove its key through the local
 * backend. The backend answers each save with the new public state, from which the component knows
 * whether a service has a key. A key is saved on Enter or when the field loses focus, and each
 * success is announced by an event on the window and a toast.
 */
import { useEffect, useState } from 'react';
import {
  mediaProviderName,
  OTHER_PROVIDER_MODELS,
} from '../../config/contracts/cloud-media/provider-names.ts';
import { mediaProviderProtocols } from '../../config/contracts/cloud-media/provider-protocol.ts';
import type { MediaProviderPublicState } from '../../config/contracts/cloud-media/provider-requests.ts';
import { type Failure, failureOf } from '../../config/contracts/failure.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { useTranslate } from '../i18n/language.tsx';
import { Button } from '../ui/controls/button.tsx';
import { TextField } from '../ui/controls/field.tsx';
import { SettingsSelect } from '../ui/controls/select.tsx';
import { showToast } from '../ui/notices/toasts.ts';
import { MODEL_CATALOG_CHANGED_EVENT } from './model-catalog-event.ts';
import { SettingsGroup, SettingsRow } from './widgets.tsx';

/**
 * Worked out once when the module loads. The first entry is the initial selection, so the list
 * must not be empty.
 */
const SERVICES = servicesByName();

/** Keys go into the system's keyring and are never shown again. Only a desktop has one. */
export function CloudServiceSettings() {
  const t = useTranslate();
  const { mediaProviderSettings, saveMediaProviderCredential } = getLocalBackend() ?? {};
  const [known, setKnown] = useState<MediaProviderPublicState | null>(null);
  const [providerId, setProviderId] = useState(SERVICES[0]!.value);
  const [apiKey, setApiKey] = useState('');
  const [failure, setFailure] = useState<Failure | null>(null);
  useEffect(() => {
    mediaProviderSettings?.().then(setKnown, (error) => setFailure(failureOf(error)));
  }, [mediaProviderSettings]);
  // Returns only after the hooks, which React needs called in the same order on every render.
  if (!mediaProviderSettings || !saveMediaProviderCredential) return null;

  // Until the state has arrived, or if loading failed, the service counts as having no key.
  const isConfigured = known?.configuredProviderIds.includes(providerId) ?? false;
  // `change` is either a new key or the request to clear the stored one; `told` is shown only on
  // success.
  const save = async (change: object, told: string) => {
    setFailure(null);
    try {
      setKnown(await saveMediaProviderCredential({ providerId, ...change }));
      // Cleared only after the backend has answered, so a key that couldn't be saved stays in the
      // field for another try.
      setApiKey('');
      window.dispatchEvent(new Event(MODEL_CATALOG_CHANGED_EVENT));
      showToast(told);
    } catch (error) {
      setFailure(failureOf(error));
    }
  };
  // A blank field saves nothing, so leaving it empty, as it is after a save, doesn't overwrite the
  // stored key.
  const keep = () => apiKey.trim() && save({ apiKey }, '密钥已保存。');
  return (
    <SettingsGroup title="云端生成服务">
      <SettingsRow label="服务">
        <SettingsSelect
          label="服务"
          value={providerId}
          options={SERVICES}
          onChange={(value) => {
            // The typed key and the error belong to the service just left and mustn't carry over
            // to the new one.
            setProviderId(value);
            setApiKey('');
            setFailure(null);
          }}
        />
      </SettingsRow>
      <SettingsRow label="密钥">
        <TextField
          label="密钥"
          hideLabel
          type="password"
          value={apiKey}
          placeholder={isConfigured ? '已保存，可粘贴新密钥替换' : '粘贴服务的密钥'}
          error={failure ? t(failure) : undefined}
          actionId="settings-cloud-key"
          onValueChange={setApiKey}
          onBlur={() => void keep()}
          onKeyDown={(event) => event.key === 'Enter' && void keep()}
        />
      </SettingsRow>
      {isConfigured && (
        <SettingsRow label="已保存的密钥">
          <Button
            size="s"
            actionId="settings-cloud-key-remove"
            onClick={() => void save({ clearCredential: true }, '密钥已移除。')}
          >
            {t('移除密钥')}
          </Button>
        </SettingsRow>
      )}
    </SettingsGroup>
  );
}

/**
 * The set drops an id that stands in both lists. Where two ids share a name, each label gets its
 * id: 'a' and 'b', both named 'X', become 'X (a)' and 'X (b)'. Sorting follows on the finished
 * labels.
 */
function servicesByName() {
  const ids = new Set([...mediaProviderProtocols, ...OTHER_PROVIDER_MODELS].map(({ id }) => id));
  const named = [...ids].map((value) => ({ value, label: mediaProviderName(value) }));
  const isShared = (label: string) => named.filter((each) => each.label === label).length > 1;
  return named
    .map(({ value, label }) => ({ value, label: isShared(label) ? `${label} (${value})` : label }))
    .sort((one, other) => one.label.localeCompare(other.label));
}
