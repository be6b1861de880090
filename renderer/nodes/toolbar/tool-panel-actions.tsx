/*
 * Renders cancel and apply side by side without a wrapper, so the caller's own container lays them
 * out; disabled holds back apply alone, and cancel stays usable.
 */
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';

export interface ToolPanelActionsProps {
  label: string;
  actionId: string;
  disabled: boolean;
  onCancel: () => void;
  onApply: () => void;
}

/** The two buttons that end the panel of a tool. */
export function ToolPanelActions({ label, actionId, disabled, onCancel, onApply }: ToolPanelActionsProps) {
  const t = useTranslate();
  return (
    <>
      <Button onClick={onCancel}>{t('取消')}</Button>
      <Button look="primary" disabled={disabled} actionId={actionId} onClick={onApply}>
        {t(label)}
      </Button>
    </>
  );
}
