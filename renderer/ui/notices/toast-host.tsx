import { CircleAlert, CircleCheck, X } from 'lucide-react';
import { type MouseEvent, useSyncExternalStore } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../controls/button.tsx';
import { Icon } from '../controls/icon.tsx';
import { IconButton } from '../controls/icon-button.tsx';
import { useKeyedListTransition } from '../surfaces/presence.ts';
import { SaidText } from '../text/said-text.tsx';
import './toast.css';
import { pageToasts, type Toast } from './toasts.ts';

const LEAVE_MS = 140;

/** Draws the notices of `showToast`. Stands once, in the shell root. */
export function ToastHost() {
  const toasts = useSyncExternalStore(pageToasts.subscribe, pageToasts.list);
  const entries = useKeyedListTransition(toasts, LEAVE_MS);
  return (
    <div
      className="ui-toasts"
      role="status"
      onPointerEnter={() => pageToasts.hold(true)}
      onPointerLeave={() => pageToasts.hold(false)}
      onFocus={() => pageToasts.hold(true)}
      onBlur={() => pageToasts.hold(false)}
    >
      {entries.toReversed().map(({ value, open }) => (
        <ToastCard key={value.key} toast={value} open={open} />
      ))}
    </div>
  );
}

/** It may lie over what one wants to work on: a press anywhere on it sends it away, unless it marks its words. */
function ToastCard({ toast, open }: { toast: Toast; open: boolean }) {
  const t = useTranslate();
  const close = () => pageToasts.dismiss(toast.key);
  // What was marked before would outlast the press on it.
  const unmark = ({ button }: MouseEvent) => button === 0 && getSelection()?.removeAllRanges();
  const press = () => getSelection()?.isCollapsed !== false && close();
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a short cut of the pointer to its button
    // biome-ignore lint/a11y/useKeyWithClickEvents: as above
    <div
      className="ui-toast"
      data-tone={toast.tone}
      data-open={open}
      inert={!open}
      onMouseDown={unmark}
      onClick={press}
    >
      {toast.tone === 'error' && <Icon icon={CircleAlert} />}
      {toast.tone === 'success' && <Icon icon={CircleCheck} />}
      <span className="ui-toast-text">
        <SaidText said={toast.text} />
      </span>
      {toast.action && (
        <Button
          size="s"
          look="quiet"
          onClick={() => {
            close();
            toast.action?.run();
          }}
        >
          {t(toast.action.label)}
        </Button>
      )}
      <IconButton icon={X} label="关闭" onClick={close} />
    </div>
  );
}
