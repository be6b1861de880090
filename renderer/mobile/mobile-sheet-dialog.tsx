/*
 * Renders a modal panel through a portal and gives one `onClose` callback to Escape, a press on
 * the backdrop, a swipe and the header button. It holds no open state of its own: the parent opens
 * it by rendering it and closes it by dropping it when `onClose` is called.
 */
import { X } from 'lucide-react';
import { type ReactNode, useId, useRef } from 'react';
import { createPortal } from 'react-dom';
import { useTranslate } from '../i18n/language.tsx';
import { IconButton } from '../ui/controls/icon-button.tsx';
import { useFocusTrap, useRestoreFocus, useSurface } from '../ui/surfaces/focus.ts';
import { useMobileSwipeBack } from './use-mobile-swipe-back.ts';

export interface MobileSheetDialogProps {
  title: string;
  /** As high as its content. */
  compact?: boolean;
  /** In place of the one that is made of the title. */
  closeLabel?: string;
  className?: string;
  onClose: () => void;
  children: ReactNode;
}

/** Rises from the bottom, within reach of the thumb. */
export function MobileSheetDialog(props: MobileSheetDialogProps) {
  const { title, compact = false, className = '', onClose, children } = props;
  const t = useTranslate();
  const id = useId();
  const panel = useRef<HTMLElement>(null);
  // These hooks get a constant true, so focus and Escape are taken for as long as the sheet is
  // mounted, even if it were merely hidden.
  useRestoreFocus(true);
  useFocusTrap(true, panel);
  useSurface(true, { onEscape: onClose });
  const swipe = useMobileSwipeBack(onClose);
  // Only a missing label falls back to the made one. The title is translated here and in the
  // heading, so callers pass it untranslated.
  const closeLabel = props.closeLabel ?? `${t('关闭')}${t(title)}`;
  // A press inside the panel bubbles to the backdrop too; comparing `target` with `currentTarget`
  // keeps it from closing the sheet.
  return createPortal(
    <div
      className="mobile-sheet-backdrop"
      onPointerDown={(event) => event.target === event.currentTarget && onClose()}
    >
      <section
        ref={panel}
        className={`mobile-sheet ${className}`}
        role="dialog"
        aria-modal="true"
        aria-labelledby={id}
        tabIndex={-1}
        data-compact={compact || undefined}
        {...swipe}
      >
        <header className="mobile-sheet-header">
          <h2 id={id}>{t(title)}</h2>
          <IconButton icon={X} label={closeLabel} size="m" onClick={onClose} />
        </header>
        <div className="mobile-sheet-body">{children}</div>
      </section>
    </div>,
    document.querySelector('.mobile-remote-shell') ?? document.body,
  );
}
