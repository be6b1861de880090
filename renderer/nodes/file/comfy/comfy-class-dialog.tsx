/*
 * Loads the catalog of ComfyUI nodes for a dialog and hands it to the picker, whose choice goes
 * straight to the caller's onChoose.
 */
import { useTranslate } from '../../../i18n/language.tsx';
import { Button } from '../../../ui/controls/button.tsx';
import { Dialog } from '../../../ui/surfaces/dialog.tsx';
import { ComfyNativeClassPicker, type ComfyNativeClassPickerProps } from './comfy-class-picker.tsx';
import { useComfyNodeCatalog } from './use-comfy-node-catalog.ts';

export interface ComfyClassDialogProps
  extends Pick<ComfyNativeClassPickerProps, 'currentClass' | 'onChoose'> {
  open: boolean;
  /**
   * Passed to the dialog alone: a choice in the picker calls onChoose and not this.
   */
  onClose: () => void;
}

/** Asks which node of ComfyUI is meant. */
export function ComfyClassDialog({ open, onClose, ...picker }: ComfyClassDialogProps) {
  const t = useTranslate();
  // The hook runs while the dialog is closed too, so it is told through open whether the catalog
  // is wanted. An error can stand above a catalog; the loading text shows only while there is
  // neither.
  const { catalog, error, reload } = useComfyNodeCatalog({ isWanted: open, mayStart: true });
  return (
    <Dialog open={open} title="选择 ComfyUI 节点" onClose={onClose} actionId="canvas.comfy-node.picker">
      {error && (
        <p role="alert">
          {t('暂时读不到 ComfyUI 的节点。请先启动 ComfyUI。')} <Button onClick={reload}>{t('重试')}</Button>
        </p>
      )}
      {catalog ? (
        <ComfyNativeClassPicker catalog={catalog} {...picker} />
      ) : (
        !error && <p role="status">{t('正在读取 ComfyUI 的节点…')}</p>
      )}
    </Dialog>
  );
}
