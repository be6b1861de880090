import { useState, useSyncExternalStore } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../controls/button.tsx';
import { TextField } from '../controls/field.tsx';
import { Dialog } from '../surfaces/dialog.tsx';
import { useRetainedValue } from '../surfaces/presence.ts';
import { type AlertRequest, pageAlerts } from './alerts.ts';

/** Draws the messages of `showAlert` and `confirmAction`. Stands once, in the shell root. */
export function AlertHost() {
  const current = useSyncExternalStore(pageAlerts.subscribe, pageAlerts.current);
  const request = useRetainedValue(current).current;
  return request && <AlertDialog key={request.id} open={current !== null} request={request} />;
}

function AlertDialog({ open, request }: { open: boolean; request: AlertRequest }) {
  const t = useTranslate();
  const { title, text, confirmLabel, cancelLabel, danger, field, settle } = request;
  const [written, setWritten] = useState(field?.value ?? '');
  const confirm = () => settle(true, written.trim());
  const isAnswered = !field || written.trim() !== '';
  return (
    <Dialog
      open={open}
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
            disabled={!isAnswered}
            onClick={confirm}
            data-initial-focus={danger || field ? undefined : ''}
          >
            {t(confirmLabel)}
          </Button>
        </>
      }
    >
      <p className="ui-message">{t(text)}</p>
      {field && (
        <form
          onSubmit={(event) => {
            event.preventDefault();
            if (isAnswered) confirm();
          }}
        >
          <TextField
            label={field.label}
            value={written}
            onValueChange={setWritten}
            data-initial-focus=""
            onFocus={({ target }) => target.setSelectionRange(target.value.length, target.value.length)}
          />
        </form>
      )}
    </Dialog>
  );
}
