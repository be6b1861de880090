/*
 * Draws the minimize, maximize and close buttons and passes their clicks to the local backend.
 * What the backend offers decides which buttons are enabled, and with none offered nothing is
 * drawn. The maximized state is asked of the host on mount and on each window focus, and taken
 * from its answer after a toggle.
 */
import { Copy, Minus, Square, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { getLocalBackend } from '../backend/local-backend.ts';
import { useTranslate } from '../i18n/language.tsx';
import { IconButton } from '../ui/controls/icon-button.tsx';

/** The buttons of a window without a frame of its own. Closing goes through the host, which saves first. */
export function WindowControls() {
  const t = useTranslate();
  const bridge = getLocalBackend();
  const [isMaximized, setMaximized] = useState(false);
  const canMinimize = bridge.offers('minimizeWorkspaceWindow');
  const canMaximize = bridge.offers('toggleWorkspaceMaximized');
  const canClose = bridge.offers('closeWorkspaceWindow');
  const isOffered = canMinimize || canMaximize || canClose;
  useEffect(() => {
    if (!isOffered) return undefined;
    // The answer may be a plain boolean or an object: true and { maximized: true } both give true,
    // while null or an empty answer gives false. A failed call leaves the last known state.
    const look = () =>
      void getLocalBackend()
        .isWorkspaceMaximized()
        .then((answer) => setMaximized((answer?.maximized ?? answer) === true))
        .catch(() => {});
    look();
    window.addEventListener('focus', look);
    return () => window.removeEventListener('focus', look);
  }, [isOffered]);
  // This return must stay below the hooks, which React needs in the same order on every render.
  if (!isOffered) return null;

  // The icon follows the host's answer instead of flipping by itself, so a failed toggle leaves it
  // as it was.
  const toggle = () =>
    void bridge
      .toggleWorkspaceMaximized()
      .then((answer) => setMaximized(answer?.maximized === true))
      .catch(() => {});
  return (
    // biome-ignore lint/a11y/useSemanticElements: a group of window buttons is no form
    <div className="window-controls" role="group" aria-label={t('窗口控制')}>
      <IconButton
        icon={Minus}
        label="最小化"
        data-window-control="minimize"
        disabled={!canMinimize}
        onClick={() => void bridge.minimizeWorkspaceWindow()}
      />
      <IconButton
        icon={isMaximized ? Copy : Square}
        label={isMaximized ? '还原' : '最大化'}
        data-window-control="maximize"
        pressed={isMaximized}
        disabled={!canMaximize}
        onClick={toggle}
      />
      <IconButton
        icon={X}
        label="关闭窗口"
        data-window-control="close"
        disabled={!canClose}
        onClick={() => void bridge.closeWorkspaceWindow()}
      />
    </div>
  );
}
