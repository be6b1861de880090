/*
 * Shows the first request waiting in `pageAlerts` as a dialog and hands the answer back through
 * its `settle`. Settling takes the request out of the store, which notifies the host and brings up
 * the next one. When none is left, the retained request is still drawn, with `open` false. The
 * written text and the ticked choices live in the dialog until it is confirmed.
 */
import { useState, useSyncExternalStore } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../controls/button.tsx';
import { TextField } from '../controls/field.tsx';
import { Dialog } from '../surfaces/dialog.tsx';
import { useRetainedValue } from '../surfaces/presence.ts';
import { type AlertRequest, type Choice, pageAlerts } from './alerts.ts';
import { useSeen } from './use-seen.ts';
import './alert-host.css';

/** Draws the messages of `showAlert` and `confirmAction`. Stands once, in the shell root. */
export function AlertHost() {
  const current = useSyncExternalStore(pageAlerts.subscribe, pageAlerts.current);
  const request = useRetainedValue(current).current;
  // The id as key mounts a new dialog for each request; otherwise the text and ticks of one
  // question would carry over to the next.
  return request && <AlertDialog key={request.id} open={current !== null} request={request} />;
}

/**
 * The confirm button takes the initial focus only when there is no danger, field, quoted text or
 * list of choices, so that a stray Enter doesn't agree to more than a simple message or question.
 */
function AlertDialog({ open, request }: { open: boolean; request: AlertRequest }) {
  const t = useTranslate();
  const { title, text, quoted, comesLate, confirmLabel, cancelLabel, danger, field, choices, settle } =
    request;
  const [written, setWritten] = useState(field?.value ?? '');
  const [chosen, setChosen] = useState(() =>
    (choices ?? []).filter(({ isChosen }) => isChosen).map(({ id }) => id),
  );
  // Text and ids are passed for every kind of request; `askText` and `chooseFrom` each read only
  // their own part.
  const confirm = () => settle(true, written.trim(), chosen);
  // A field needs more than blanks and a list at least one tick. A request with neither counts as
  // answered from the start.
  const isAnswered = (!field || written.trim() !== '') && (!choices || chosen.length > 0);
  // Counts only for requests with `comesLate`, whose confirm button stays disabled until this is
  // true.
  const isSeen = useSeen(request.id);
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
            disabled={!isAnswered || (comesLate === true && !isSeen)}
            // The second half of a double click was meant for what has opened it.
            onClick={({ detail }) => detail < 2 && confirm()}
            data-initial-focus={danger || field || quoted || choices ? undefined : ''}
          >
            {t(confirmLabel, { count: chosen.length })}
          </Button>
        </>
      }
    >
      <p className="ui-message">{t(text)}</p>
      {quoted && (
        // It has the keyboard first: the question may come while somebody writes, whose next blank would agree to it.
        // biome-ignore lint/a11y/noNoninteractiveTabindex: a long text is scrolled by keys, too
        <p className="alert-quoted" tabIndex={0} dir="auto" data-initial-focus="">
          {quoted}
        </p>
      )}
      {choices && <Choices choices={choices} chosen={chosen} onChange={setChosen} />}
      {field && (
        <form
          onSubmit={(event) => {
            event.preventDefault();
            // Enter submits the form without going through the confirm button's handler, so the
            // answer is checked here as well.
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

function Choices(props: {
  choices: readonly Choice[];
  chosen: readonly string[];
  onChange: (chosen: string[]) => void;
}) {
  const t = useTranslate();
  const { choices, chosen, onChange } = props;
  return (
    <ul className="alert-choices">
      {choices.map(({ id, label, note }) => {
        const isChosen = chosen.includes(id);
        // A new tick goes to the end, so the ids stand in the order of ticking: with `b` chosen,
        // ticking `a` gives `b`, `a`.
        const toggled = isChosen ? chosen.filter((each) => each !== id) : [...chosen, id];
        return (
          <li key={id}>
            <label>
              <input type="checkbox" checked={isChosen} onChange={() => onChange(toggled)} />
              <span>{t(label)}</span>
              <small>{t(note)}</small>
            </label>
          </li>
        );
      })}
    </ul>
  );
}
