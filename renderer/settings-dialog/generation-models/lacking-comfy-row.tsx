import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { useSettings } from '../settings-context.tsx';
import { SettingsRow } from '../widgets.tsx';

/** Above models that nobody can use before there is a ComfyUI, however many files he fetches. */
export function LackingComfyRow({ label }: { label: string }) {
  const t = useTranslate();
  const { show } = useSettings();
  return (
    <SettingsRow label={label} description="此电脑上没有找到 ComfyUI。">
      <Button actionId="settings.generation-model.set-up-comfyui" onClick={() => show('comfyui')}>
        {t('设置 ComfyUI…')}
      </Button>
    </SettingsRow>
  );
}
