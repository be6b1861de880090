/*
 * Renders the dialog about model files, but nothing at all until it has first been opened. From
 * then on the modal stays rendered and is only told whether it is open. While its module loads, a
 * plain dialog with the same close handler stands in, so it can be closed early.
 */
import { Suspense } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { OPEN_MODEL_FILES_EVENT } from '../../settings/model-catalog-event.ts';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import { lazyPart } from '../../ui/surfaces/lazy-part.ts';
import { useCalledDialog } from '../use-called-dialog.ts';

/**
 * The module exports the component by name, so it is handed on as default.
 */
const ModelSettingsModal = lazyPart(async () => ({
  default: (await import('./model-settings-modal.tsx')).ModelSettingsModal,
}));

export function ModelFilesDoor() {
  const t = useTranslate();
  const { isOpen, wasOpened, close } = useCalledDialog(OPEN_MODEL_FILES_EVENT);
  if (!wasOpened) return null;
  return (
    <Suspense
      fallback={
        <Dialog open={isOpen} title="模型文件" size="l" onClose={close}>
          <p role="status">{t('正在加载模型设置…')}</p>
        </Dialog>
      }
    >
      <ModelSettingsModal isOpen={isOpen} onClose={close} />
    </Suspense>
  );
}
