import {
  type InputHTMLAttributes,
  type ReactNode,
  type Ref,
  type TextareaHTMLAttributes,
  useId,
} from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import './field.css';

export type FieldProps = {
  label: string;
  /** Shown below; an error takes its place. */
  hint?: string;
  error?: string;
};

type InputProps = Omit<InputHTMLAttributes<HTMLInputElement>, 'onChange' | 'value'>;
export type TextFieldProps = FieldProps &
  InputProps & {
    value: string;
    onValueChange: (value: string) => void;
    /** The label is spoken but not shown. */
    hideLabel?: boolean;
    actionId?: string;
    ref?: Ref<HTMLInputElement>;
  };

export function TextField({
  label,
  hint,
  error,
  hideLabel,
  onValueChange,
  actionId,
  placeholder,
  ...input
}: TextFieldProps) {
  const t = useTranslate();
  return (
    <Labelled label={label} hint={hint} error={error} hideLabel={hideLabel}>
      {(wiring) => (
        <input
          autoComplete="off"
          spellCheck={false}
          {...input}
          {...wiring}
          className="ui-input"
          placeholder={placeholder && t(placeholder)}
          data-action-ui-id={actionId}
          onChange={(event) => onValueChange(event.target.value)}
        />
      )}
    </Labelled>
  );
}

type AreaProps = Omit<TextareaHTMLAttributes<HTMLTextAreaElement>, 'onChange' | 'value'>;
export type TextAreaProps = FieldProps &
  AreaProps & {
    value: string;
    onValueChange: (value: string) => void;
    hideLabel?: boolean;
    actionId?: string;
    ref?: Ref<HTMLTextAreaElement>;
  };

export function TextArea({
  label,
  hint,
  error,
  hideLabel,
  onValueChange,
  actionId,
  placeholder,
  ...area
}: TextAreaProps) {
  const t = useTranslate();
  return (
    <Labelled label={label} hint={hint} error={error} hideLabel={hideLabel}>
      {(wiring) => (
        <textarea
          rows={4}
          {...area}
          {...wiring}
          className="ui-input ui-textarea"
          placeholder={placeholder && t(placeholder)}
          data-action-ui-id={actionId}
          onChange={(event) => onValueChange(event.target.value)}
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
