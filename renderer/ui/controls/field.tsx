/*
 * Gives single-line and multi-line inputs a label, a note and the attributes that tie them
 * together. `TextField` and `TextArea` only set defaults and pass on to `TypedText`, which draws
 * the element inside `Labelled`. `Labelled` makes the id and hands it to its child function, so
 * that label, input and note refer to each other. The text itself stays with the caller.
 */
import {
  type InputHTMLAttributes,
  type ReactNode,
  type Ref,
  type TextareaHTMLAttributes,
  useId,
} from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { entersText } from '../surfaces/surface-stack.ts';
import './field.css';

export type FieldProps = {
  label: string;
  /** Shown below; an error takes its place. */
  hint?: string;
  error?: string;
};

type Typed<Element> = FieldProps & {
  value: string;
  onValueChange: (value: string) => void;
  /** The label is spoken but not shown. */
  hideLabel?: boolean;
  actionId?: string;
  ref?: Ref<Element>;
};
export type TextFieldProps = Typed<HTMLInputElement> &
  Omit<InputHTMLAttributes<HTMLInputElement>, 'onChange' | 'value' | 'onKeyDown'> & {
    /** Not for the Enter that takes a word out of the input method. */
    onEnter?: () => void;
  };
/**
 * Has no `onEnter`, so Enter keeps making a new line.
 */
export type TextAreaProps = Typed<HTMLTextAreaElement> &
  Omit<TextareaHTMLAttributes<HTMLTextAreaElement>, 'onChange' | 'value' | 'onKeyDown'>;

/**
 * The caller's props come last and replace these defaults: a `className` given here takes the
 * place of `ui-input` and is not added to it.
 */
export const TextField = (props: TextFieldProps) => (
  <TypedText tag="input" className="ui-input" autoComplete="off" spellCheck={false} {...props} />
);

export const TextArea = (props: TextAreaProps) => (
  <TypedText
    tag="textarea"
    className="ui-input ui-textarea"
    rows={4}
    {...(props as object as TextFieldProps)}
  />
);

/**
 * What is not named here, such as `value`, `ref` and `disabled`, travels in `own` to the element
 * unchanged.
 */
function TypedText({
  tag,
  label,
  hint,
  error,
  hideLabel,
  onValueChange,
  onEnter,
  actionId,
  placeholder,
  ...own
}: TextFieldProps & { tag: 'input' | 'textarea'; rows?: number }) {
  const t = useTranslate();
  // Both take the same.
  const Element = tag as 'input';
  // `wiring` is spread after `own`, so the generated id wins over one from the caller; otherwise
  // the label would point at nothing. A key handler is attached only when there is an `onEnter`.
  return (
    <Labelled label={label} hint={hint} error={error} hideLabel={hideLabel}>
      {(wiring) => (
        <Element
          {...own}
          {...wiring}
          placeholder={placeholder && t(placeholder)}
          data-action-ui-id={actionId}
          onChange={(event) => onValueChange(event.target.value)}
          onKeyDown={onEnter && ((event) => entersText(event) && onEnter())}
        />
      )}
    </Labelled>
  );
}

type Wiring = { id: string; 'aria-describedby'?: string; 'aria-invalid'?: true };

function Labelled({
  label,
  hint,
  error,
  hideLabel,
  children,
}: FieldProps & { hideLabel?: boolean; children: (wiring: Wiring) => ReactNode }) {
  const t = useTranslate();
  const id = useId();
  // An empty error counts as none, so the hint shows and neither the invalid mark nor the alert
  // role is set.
  const note = error || hint;
  return (
    <div className="ui-field">
      <label htmlFor={id} className={hideLabel ? 'ui-unseen' : 'ui-field-label'}>
        {t(label)}
      </label>
      {children({
        id,
        'aria-describedby': note ? `${id}-note` : undefined,
        'aria-invalid': error ? true : undefined,
      })}
      {note && (
        <p id={`${id}-note`} className="ui-field-note" role={error ? 'alert' : undefined}>
          {t(note)}
        </p>
      )}
    </div>
  );
}
