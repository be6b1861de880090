// The key of a service that agents call. It goes into the system's keyring, and is never shown again.
import { useState } from 'react';
import type { JsonObject } from '../../../../../config/contracts/json-values.ts';
import { getLocalBackend } from '../../../../backend/local-backend.ts';
import { useTranslate } from '../../../../i18n/language.tsx';
import { Button } from '../../../../ui/controls/button.tsx';
import { TextField } from '../../../../ui/controls/field.tsx';
import { headersWithKey } from './connector-draft.ts';

/** Only the desktop has a keyring. */
export const keepsKeys = (): boolean => getLocalBackend().offers('connectorSaveKey');

/** The service is asked for its tools right away, so its key comes first. It goes again with a connector that can't be added. */
export async function createWithKey(connector: JsonObject & { id: string }, key: string): Promise<void> {
  const backend = getLocalBackend();
  const { id } = connector;
  if (!key.trim()) return void (await backend.connectorCreate(connector));
  try {
    await backend.connectorSaveKey({ id, key });
    await backend.connectorCreate({ ...connector, headers: headersWithKey(id, connector.headers) });
  } catch (error) {
    await backend.connectorSaveKey({ id, key: '' }).catch(() => {});
    throw error;
  }
}

export function ReplacedKey({
  disabled,
  onSave,
}: {
  disabled: boolean;
  /** Answers whether it is saved. */
  onSave(key: string): Promise<boolean>;
}) {
  const t = useTranslate();
  const [key, setKey] = useState('');
  return (
    <div className="catalog-tools">
      <TextField
        label="密钥"
        hideLabel
        type="password"
        value={key}
        placeholder="已保存，可粘贴新密钥替换"
        actionId="catalog.connector.new-key"
        onValueChange={setKey}
      />
      <Button
        disabled={disabled || key.trim() === ''}
        actionId="catalog.connector.save-key"
        onClick={() => void onSave(key).then((isSaved) => isSaved && setKey(''))}
      >
        {t('保存凭据')}
      </Button>
    </div>
  );
}
