/*
 * Draws one editor for one node input and reports changes through `onChange`, keeping no state of
 * its own. A list of choices takes precedence over `kind`; otherwise `kind` picks a switch, a
 * number box or a text field, and an unhandled kind draws nothing. Number text goes through
 * `numberOf` before it reaches the caller.
 */
import { textOf } from '../../../config/contracts/json-values.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { TextArea, TextField } from '../../ui/controls/field.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { SettingsSwitch } from '../../ui/controls/switch.tsx';
import type { ComfyNodeField } from './comfy-node-catalog.ts';
import './comfy-field-input.css';

export interface ComfyNativeFieldInputProps {
  field: ComfyNodeField;
  value: unknown;
  disabled: boolean;
  onChange: (value: unknown) => void;
}

/** The value of one input of a ComfyUI node. */
export function ComfyNativeFieldInput({ field, value, disabled, onChange }: ComfyNativeFieldInputProps) {
  const t = useTranslate();
  const { name, kind, choices, min, max, step, multiline } = field;
  if (choices) {
    // Options carry the position as their value, because a choice may be a number or another type
    // that text would lose. With choices [8, 16], picking 16 sends "1", and `choices[1]` gives
    // back the number 16.
    const options = choices.map((choice, index) => ({ value: String(index), label: String(choice) }));
    const at = choices.indexOf(value);
    // A value that is unset or no longer among the choices gives -1, so a disabled "-1" entry is
    // put first for the select to show. Picking a real choice makes it disappear.
    const lost = at === -1 ? [{ value: '-1', label: t('未选择'), disabled: true }] : [];
    return (
      <Row name={name}>
        <SettingsSelect
          label={name}
          value={String(at)}
          options={[...lost, ...options]}
          disabled={disabled || choices.length === 0}
          onChange={(index) => onChange(choices[Number(index)])}
        />
      </Row>
    );
  }
  switch (kind) {
    case 'BOOLEAN':
      return (
        <Row name={name}>
          <SettingsSwitch label={name} checked={value === true} disabled={disabled} onChange={onChange} />
        </Row>
      );
    case 'INT':
    case 'FLOAT':
      return (
        <Row name={name}>
          <input
            className="ui-input"
            type="number"
            aria-label={name}
            value={typeof value === 'number' ? value : ''}
            min={min}
            max={max}
            disabled={disabled}
            step={step ?? (kind === 'INT' ? 1 : 'any')}
            onChange={({ target }) => onChange(numberOf(target.value, kind))}
          />
        </Row>
      );
    case 'STRING': {
      const text = textOf(value);
      const common = { label: name, value: text, disabled, onValueChange: onChange };
      return multiline ? <TextArea {...common} rows={3} /> : <TextField {...common} />;
    }
    default:
      return null;
  }
}

const Row = ({ name, children }: { name: string; children: React.ReactNode }) => (
  <div className="comfy-field">
    <span title={name}>{name}</span>
    {children}
  </div>
);

/** An empty field has no value; ComfyUI takes whole numbers only where it says so. */
export function numberOf(text: string, kind: 'INT' | 'FLOAT'): number | undefined {
  // `Number('')` is 0, so without this line clearing the box would store a zero.
  if (text.trim() === '') return undefined;
  // Truncation goes towards zero: for INT, "2.7" becomes 2 and "-2.7" becomes -2. `min` and `max`
  // are not applied here.
  return kind === 'INT' ? Math.trunc(Number(text)) : Number(text);
}
