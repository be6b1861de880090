import { useSyncExternalStore } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../controls/button.tsx';
import { Dialog } from '../surfaces/dialog.tsx';
import { useRetainedValue } from '../surfaces/presence.ts';
import { pageAlerts } from './alerts.ts';

/** Draws the messages of `showAlert` and `confirmAction`. Stands once, in the shell root. */
export function AlertHost() {
  const t = useTranslate();
  const current = useSyncExternalStore(pageAlerts.subscribe, pageAlerts.current);
  const request = useRetainedValue(current).current;
  if (!request) return null;
  const { title, text, confirmLabel, cancelLabel, danger, settle } = request;
  return (
    <Dialog
      key={request.id}
      open={current !== null}
      alert
      size="s"
      title={title}
      onClose={() => settle(false)}
      footer={
        <>
          {cancelLabel && (
            <Button onClick={() => settle(false)} data-initial-focus={danger ? '' : undefined}>
              {t(cancelLabel)}
            </Button>
          )}
          <Button
            look={danger ? 'danger' : 'primary'}
            onClick={() => settle(true)}
            data-initial-focus={danger ? undefined : ''}
          >
            {t(confirmLabel)}
          </Button>
        </>
      }
    >
      <p className="ui-message">{t(text)}</p>
    </Dialog>
  );
}
