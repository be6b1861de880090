/*
 * Draws the input for one parameter according to its kind: a checkbox, a select, or a text or
 * number field for the rest. The first two report a choice at once, while the typed field keeps a
 * draft until its form is submitted.
 */
import { useState } from 'react';
import type {
  ProControlField as ControlField,
  ProScalar,
} from '../../../config/contracts/motion/pro-controls.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { SettingsCheckbox } from '../../ui/controls/switch.tsx';

interface ProControlFieldProps {
  field: ControlField;
  busy: boolean;
  onChange: (value: ProScalar) => void;
}

const MAX_LENGTH = 16_000;

/** One parameter of a composition. */
export function ProControlField(props: ProControlFieldProps) {
  const { instance, parameter } = props.field;
  // ProControlPanel finds the field by these data attributes, and the negative `tabIndex` lets it
  // focus the wrapper when no input inside is enabled.
  return (
    <div className="pro-control-field" data-instance={instance} data-parameter={parameter} tabIndex={-1}>
      <FieldControl {...props} />
    </div>
  );
}

function FieldControl({ field, busy, onChange }: ProControlFieldProps) {
  const t = useTranslate();
  const { label, kind, value, readOnly, options = [] } = field;
  const disabled = busy || readOnly;
  if (kind === 'boolean') {
    return (
      <SettingsCheckbox label={label} checked={value === true} disabled={disabled} onChange={onChange} />
    );
  }
  if (kind !== 'select') return <TypedField field={field} disabled={disabled} onChange={onChange} />;
  return (
    <>
      <span className="ui-field-label">{t(label)}</span>
      <SettingsSelect
        compact
        label={label}
        value={String(value)}
        options={options}
        disabled={disabled}
        onChange={onChange}
      />
    </>
  );
}

function TypedField({
  field,
  disabled,
  onChange,
}: Omit<ProControlFieldProps, 'busy'> & { disabled: boolean }) {
  const t = useTranslate();
  const { label, kind, value, min, max, step = 'any' } = field;
  // Read only on mounting. ProControlPanel puts the value into the key, so a new value mounts a
  // new field with a new draft.
  const [draft, setDraft] = useState(String(value));
  const isNumber = kind === 'number';
  // A blank number stays text, because `Number` would turn it into 0; `required` then keeps the
  // form from being submitted.
  const typed = isNumber && draft.trim() !== '' ? Number(draft) : draft;
  const range = isNumber && { type: 'number', required: true, min, max, step };
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        // Enter can submit the form while the button is hidden, so an unchanged value is stopped
        // here.
        if (!disabled && typed !== value) onChange(typed);
      }}
    >
      <TextField
        label={label}
        value={draft}
        maxLength={MAX_LENGTH}
        disabled={disabled}
        {...range}
        onValueChange={setDraft}
      />
      {typed !== value && (
        <Button type="submit" size="s" disabled={disabled}>
          {t('应用')}
        </Button>
      )}
    </form>
  );
}
