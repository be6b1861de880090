/*
 * Frames the content of a toolbar dialog with a scrim, focus handling and a closing phase. The
 * focus and Escape handling follow open, whereas rendering follows present, so the panel can
 * remain on screen for a while after open turns false. Once it is gone, the owner hears of it
 * through onExited.
 */
import { type ReactNode, useEffect, useRef } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { useFocusTrap, useInitialFocus, useRestoreFocus, useSurface } from '../../ui/surfaces/focus.ts';
import { usePresence } from '../../ui/surfaces/presence.ts';
import { Scrim } from '../../ui/surfaces/scrim.tsx';

export interface NodeToolbarDialogProps {
  actionUiId: string;
  label?: string;
  compact?: boolean;
  /** The page behind it stays in use. */
  workspace?: boolean;
  portalRoot?: Element | null;
  children: ReactNode;
  onClose: () => void;
  onEscape?: () => void;
  open?: boolean;
  onExited?: () => void;
}

/** The frame of a dialog that a node's toolbar opens. */
export function NodeToolbarDialog({
  actionUiId,
  label = '自定义工具栏',
  compact = false,
  workspace = false,
  portalRoot,
  children,
  onClose,
  onEscape = onClose,
  open = true,
  onExited,
}: NodeToolbarDialogProps) {
  const t = useTranslate();
  const panel = useRef<HTMLDivElement>(null);
  const { present, phase } = usePresence(open);
  // Holds the newest callback, so the effect below can depend on present alone and doesn't run
  // again when the parent passes a new function.
  const exited = useRef(onExited);
  exited.current = onExited;
  useRestoreFocus(open);
  useInitialFocus(open, panel);
  // A workspace dialog lets the focus move out to the page, in line with its missing aria-modal.
  useFocusTrap(open && !workspace, panel);
  useSurface(open, { onEscape });
  useEffect(() => {
    if (!present) exited.current?.();
  }, [present]);
  if (!present) return null;
  return (
    <Scrim open={open} phase={phase} onPressBeside={onClose} root={portalRoot}>
      <div
        ref={panel}
        className="ui-dialog node-toolbar-dialog"
        role="dialog"
        aria-label={t(label)}
        aria-modal={workspace ? undefined : true}
        tabIndex={workspace ? -1 : undefined}
        data-compact={compact || undefined}
        data-action-ui-id={actionUiId}
        onContextMenu={(event) => event.preventDefault()}
      >
        {children}
      </div>
    </Scrim>
  );
}
