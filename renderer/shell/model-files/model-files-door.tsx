import { lazy, Suspense, useEffect, useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { OPEN_MODEL_FILES_EVENT } from '../../settings/model-catalog-event.ts';
import { Dialog } from '../../ui/surfaces/dialog.tsx';

const ModelSettingsModal = lazy(async () => ({
  default: (await import('./model-settings-modal.tsx')).ModelSettingsModal,
}));

/** Any part of the page can ask for the dialog about model files; it is loaded then. */
export function ModelFilesDoor() {
  const t = useTranslate();
  const [isOpen, setOpen] = useState(false);
  const [wasOpened, setWasOpened] = useState(false);
  useEffect(() => {
    const open = () => {
      setWasOpened(true);
      setOpen(true);
    };
    window.addEventListener(OPEN_MODEL_FILES_EVENT, open);
    return () => window.removeEventListener(OPEN_MODEL_FILES_EVENT, open);
  }, []);
  if (!wasOpened) return null;
  const close = () => setOpen(false);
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
