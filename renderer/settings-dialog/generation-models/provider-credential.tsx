/*
 * Draws the credential block of one media service: a password row for each secret name, a row for
 * the address, and below them a link to get a key or a button to remove the saved one. Nothing
 * typed is held here: each change goes to `typeCredential` and comes back through
 * `typedCredential` of the shared store.
 */
import { useStore } from 'zustand';
import {
  accountPlaceOf,
  type MediaProvider,
} from '../../../config/contracts/cloud-media/provider-catalog.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { SettingsGroup, SettingsRow } from '../widgets.tsx';
import { type GenerationModels, secretNames } from './generation-models.ts';

/**
 * A secret name that is not in this map is labelled with the generic '密钥'.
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
  const { configuredProviderIds, providerBaseUrls, typedCredential } = useStore(models.store);
  const { id } = provider;
  const account = accountPlaceOf(id);
  // The store holds one typed credential, tagged with its service. One that was typed for another
  // service is ignored, so a half-typed key does not turn up under the provider chosen next.
  const typed = typedCredential?.providerId === id ? typedCredential : undefined;
  // Each row spreads this into its update, so with `accessKey` 'a' already typed, typing 'b' as
  // `secretKey` sends both.
  const secrets = typed?.secrets ?? {};
  // An empty secret field does not mean that no key is stored; this flag tells, and switches the
  // placeholder accordingly.
  const isConfigured = configuredProviderIds.includes(id);
  const names = secretNames(provider);
  return (
    <SettingsGroup title="服务凭据">
      {names.map((name) => (
        <SettingsRow
          key={name}
          label={FIELD_LABELS[name] ?? '密钥'}
          description={isConfigured ? undefined : '在服务商网站的账户页面创建'}
        >
          <TextField
            label={FIELD_LABELS[name] ?? '密钥'}
            hideLabel
            type="password"
            value={secrets[name] ?? ''}
            placeholder={isConfigured ? '已保存，可粘贴新密钥替换' : '粘贴服务的密钥'}
            actionId={`settings.media-provider.${name}`}
            onValueChange={(value) => models.typeCredential(id, { secrets: { ...secrets, [name]: value } })}
          />
        </SettingsRow>
      ))}
      <SettingsRow label="接口地址">
        <TextField
          label="接口地址"
          hideLabel
          value={typed?.baseUrl ?? providerBaseUrls[id] ?? provider.defaultBaseUrl}
          placeholder="https://"
          actionId="settings.media-provider.baseUrl"
          onValueChange={(baseUrl) => models.typeCredential(id, { baseUrl })}
        />
      </SettingsRow>
      {(isConfigured || account) && (
        <div className="settings-block settings-actions">
          {!isConfigured && account && (
            <a className="ui-text-link" href={`https://${account}`} target="_blank" rel="noreferrer">
              {t('获取密钥')}
            </a>
          )}
          {isConfigured && (
            <Button
              look="quiet"
              actionId="settings.media-provider.clear"
              onClick={() => void models.clearCredential(provider)}
            >
              {t('移除密钥')}
            </Button>
          )}
        </div>
      )}
    </SettingsGroup>
  );
}
