/*
 * Shows a button that fetches a pairing code from the local backend, copies it and tells the
 * outcome in a toast. Where the backend doesn't offer that call, nothing is rendered.
 */
import { Copy } from 'lucide-react';
import { failureOf } from '../../../config/contracts/failure.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { SettingsGroup, SettingsRow } from '../../settings-dialog/widgets.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { copyTextToClipboard } from '../../ui/notices/clipboard.ts';
import { showToast } from '../../ui/notices/toasts.ts';

/** A paired extension signs what it sends. Only a desktop can check that. */
export function BrowserExtensionSettings() {
  const t = useTranslate();
  if (!getLocalBackend().offers('browserImportPairingCode')) return null;
  const copy = async () => {
    try {
      // The code is asked for at each press and not kept in the component's state.
      const isCopied = await copyTextToClipboard(await getLocalBackend().browserImportPairingCode());
      showToast(isCopied ? '配对码已复制，请粘贴到浏览器扩展中。' : '无法复制配对码。');
    } catch (error) {
      // The click handler drops the promise, so a rejection from the backend or the clipboard has
      // to end here.
      showToast(failureOf(error), { tone: 'error' });
    }
  };
  return (
    <SettingsGroup title="浏览器扩展">
      <SettingsRow label="配对码" description="只粘贴到你自己的浏览器扩展中。">
        <Button size="s" icon={Copy} actionId="settings.browser-pairing.copy" onClick={() => void copy()}>
          {t('复制配对码')}
        </Button>
      </SettingsRow>
    </SettingsGroup>
  );
}
