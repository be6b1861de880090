import { X } from 'lucide-react';
import { Fragment, type ReactNode, useId, useRef } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { IconButton } from '../controls/icon-button.tsx';
import { useFocusTrap, useRestoreFocus, useSurface } from './focus.ts';
import { usePresence } from './presence.ts';
import { Scrim } from './scrim.tsx';

export type DialogProps = {
  open: boolean;
  title: string;
  /** Escape, the close button and a press beside the panel. */
  onClose: () => void;
  /** An operation of the dialog runs: nothing closes it meanwhile. */
  busy?: boolean;
  size?: 's' | 'm' | 'l';
  /** For questions that must be answered: no close button, and the text is read out at once. */
  alert?: boolean;
  /** Buttons, the main one last. Mark the one to focus first with `data-initial-focus`. */
  footer?: ReactNode;
  actionId?: string;
  /** What the close button is called where "close" doesn't say enough. */
  closeLabel?: string;
  children?: ReactNode;
};

/** A modal dialog above the whole page. Keeps showing its last content while it closes. */
export function Dialog({
  open,
  title,
  onClose,
  busy = false,
  size = 'm',
  alert = false,
  footer,
  actionId,
  closeLabel = '关闭',
  children,
}: DialogProps) {
  const t = useTranslate();
  const id = useId();
  const panel = useRef<HTMLDivElement>(null);
  const { present, phase } = usePresence(open);
  const shown = useRef({ title, footer, children, opening: 0 });
  const wasOpen = useRef(false);
  if (open) {
    const opening = shown.current.opening + (wasOpen.current ? 0 : 1);
    shown.current = { title, footer, children, opening };
  }
  wasOpen.current = open;
  useRestoreFocus(open);
  useFocusTrap(open, panel);
  useSurface(open, { onEscape: busy ? null : onClose });
  if (!present) return null;
  const content = shown.current;
  return (
    <Scrim open={open} phase={phase} onPressBeside={() => !busy && onClose()}>
      {/* biome-ignore lint/a11y/useAriaPropsSupportedByRole: both roles are dialogs */}
      <div
        ref={panel}
        className="ui-dialog"
        role={alert ? 'alertdialog' : 'dialog'}
        aria-modal="true"
        aria-labelledby={`${id}-title`}
        aria-describedby={alert ? `${id}-body` : undefined}
        aria-busy={busy || undefined}
        tabIndex={-1}
        data-size={size}
        data-action-ui-id={actionId}
      >
        <header className="ui-dialog-header">
          <h2 id={`${id}-title`}>{t(content.title)}</h2>
          {!alert && <IconButton icon={X} label={closeLabel} onClick={onClose} disabled={busy} />}
        </header>
        <div id={`${id}-body`} className="ui-dialog-body">
          {/* Opened again while it still leaves, it doesn't begin with what was typed before. */}
          <Fragment key={content.opening}>{content.children}</Fragment>
        </div>
        {content.footer && <footer className="ui-dialog-footer">{content.footer}</footer>}
      </div>
    </Scrim>
  );
}
