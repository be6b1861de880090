/*
 * Draws a large panel over a scrim, as a modal dialog only when it has a label. The label switches
 * on the dialog role, the focus trap and the return of focus; without it the focus stays where it
 * is. Escape and a press beside the panel both lead to `onOutside`, label or not.
 */
import { type PointerEvent, type ReactNode, type Ref, useImperativeHandle, useRef } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import './media-editor-dialog.css';
import { useFocusTrap, useInitialFocus, useRestoreFocus, useSurface } from './focus.ts';
import { usePresence } from './presence.ts';
import { Scrim } from './scrim.tsx';

export interface MediaEditorDialogProps {
  className?: string;
  /** The kind of node whose tool it is. */
  owner?: string;
  actionUiId: string;
  /** With one it is a dialog of its own, and keeps the keyboard. */
  label?: string;
  dialogRef?: Ref<HTMLDivElement>;
  onOutside: () => void;
  children: ReactNode;
}

/** A large surface for work on a picture or film. */
export function MediaEditorDialog({
  className = '',
  owner = 'video',
  actionUiId,
  label,
  dialogRef,
  onOutside,
  children,
}: MediaEditorDialogProps) {
  const t = useTranslate();
  const panel = useRef<HTMLDivElement>(null);
  const { phase } = usePresence(true);
  // Only a missing label counts, so an empty one still makes it modal.
  const isModal = label !== undefined;
  useImperativeHandle(dialogRef, () => panel.current!);
  // No container is given, so closing returns the focus even if it has moved elsewhere.
  useRestoreFocus(isModal);
  useInitialFocus(isModal, panel);
  useFocusTrap(isModal, panel);
  // Kept apart from the focus trap, which is inactive without a label.
  useSurface(true, { onEscape: onOutside });
  return (
    <Scrim open phase={phase} onPressBeside={onOutside}>
      <div
        ref={panel}
        className={`ui-dialog media-editor-dialog ${className}`.trimEnd()}
        {...(isModal && { role: 'dialog', 'aria-modal': true, 'aria-label': t(label), tabIndex: -1 })}
        data-motion-state={phase}
        data-node-tool-panel-owner={owner}
        data-action-ui-id={actionUiId}
        data-canvas-control=""
        onPointerDown={(event: PointerEvent) => event.stopPropagation()}
      >
        {children}
      </div>
    </Scrim>
  );
}
