/*
 * Lets the user enter, replace or remove the credential of one provider and edit its address.
 * Typed secrets live only in this component's state until save hands them to
 * models.saveCredential; the store supplies just the ids of configured providers and the
 * addresses. Whether the provider is configured decides the placeholder, the save button and
 * whether removal is offered.
 */
import { useState } from 'react';
import { useStore } from 'zustand';
import type { MediaProvider } from '../../../config/contracts/cloud-media/provider-catalog.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { SettingsGroup, SettingsRow } from '../widgets.tsx';
import type { GenerationModels } from './generation-models.ts';

/**
 * Field names not listed here, such as apiKey, get the general label '密钥'.
 */
const FIELD_LABELS: Readonly<Record<string, string>> = { accessKey: 'Access Key', secretKey: 'Secret Key' };

/** The key of a service goes into the system's keyring and is never shown again; its address may be another one's. */
export function ProviderCredential({
  models,
  provider,
}: {
  models: GenerationModels;
  provider: MediaProvider;
}) {
  const t = useTranslate();
  const { configuredProviderIds, providerBaseUrls } = useStore(models.store);
  const isConfigured = configuredProviderIds.includes(provider.id);
  // The initial value is taken once, on mounting: the address held in the store, or else the
  // provider's default.
  const [baseUrl, setBaseUrl] = useState(providerBaseUrls[provider.id] ?? provider.defaultBaseUrl);
  const [secrets, setSecrets] = useState<Record<string, string>>({});
  // A provider that names no fields of its own gets a single apiKey field.
  const names = provider.credentialFields.length > 0 ? provider.credentialFields : ['apiKey'];
  const save = async () => {
    // The key travels apart from the named fields: with accessKey and secretKey typed, apiKey is
    // '' and both others land in credentialFields.
    const { apiKey = '', ...credentialFields } = secrets;
    // The fields are emptied only after a successful save, so that a refused one does not cost the
    // user what was typed.
    if (await models.saveCredential({ providerId: provider.id, apiKey, credentialFields, baseUrl }))
      setSecrets({});
  };
  // A first save needs every field filled with more than blanks. With a credential already stored,
  // the button also works with empty fields, for instance after editing the address alone.
  const isTyped = names.every((name) => secrets[name]?.trim());
  return (
    <SettingsGroup title="服务凭据">
      {names.map((name) => (
        <SettingsRow key={name} label={FIELD_LABELS[name] ?? '密钥'}>
          <TextField
            label={FIELD_LABELS[name] ?? '密钥'}
            hideLabel
            type="password"
            value={secrets[name] ?? ''}
            placeholder={isConfigured ? '已保存，可粘贴新密钥替换' : '粘贴服务的密钥'}
            actionId={`settings.media-provider.${name}`}
            onValueChange={(value) => setSecrets({ ...secrets, [name]: value })}
          />
        </SettingsRow>
      ))}
      <SettingsRow label="接口地址">
        <TextField
          label="接口地址"
          hideLabel
          value={baseUrl}
          placeholder="https://"
          actionId="settings.media-provider.baseUrl"
          onValueChange={setBaseUrl}
        />
      </SettingsRow>
      <div className="settings-block settings-actions">
        <Button
          disabled={!isTyped && !isConfigured}
          actionId="settings.media-provider.save"
          onClick={() => void save()}
        >
          {t('保存凭据')}
        </Button>
        {isConfigured && (
          <Button
            look="quiet"
            actionId="settings.media-provider.clear"
            onClick={() => void models.saveCredential({ providerId: provider.id, clearCredential: true })}
          >
            {t('移除密钥')}
          </Button>
        )}
      </div>
    </SettingsGroup>
  );
}
