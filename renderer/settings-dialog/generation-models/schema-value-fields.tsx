/*
 * Draws an editable form from a schema and a value. `SchemaValueFields` lists the properties, and
 * `SchemaField` turns each into a group with a nested form or into one control picked by type. No
 * state is kept: a change makes a new value at its own level and travels up through the `onChange`
 * callbacks until the caller has the whole. On that way `undefined` stands for a field without a
 * value.
 */
import {
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import {
  configurationProperties,
  configurationValueEqual,
  updateConfigurationField,
} from '../../../config/contracts/values/configuration-fields.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { EditableSelect } from '../../ui/controls/editable-select.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import type { SelectOption } from '../../ui/controls/select-option.ts';
import { SettingsGroup, SettingsRow } from '../widgets.tsx';

export interface SchemaValueFieldsProps {
  schema: JsonObject;
  value: JsonObject;
  onChange: (value: JsonObject) => void;
  disabled?: boolean;
  /** Lists that a field may name as the source of its suggestions. */
  suggestions?: Readonly<Record<string, readonly SelectOption[]>>;
}

/** A form for a value, drawn from the definition that it comes with. */
export function SchemaValueFields({
  schema,
  value,
  onChange,
  disabled,
  suggestions,
}: SchemaValueFieldsProps) {
  // Being required decides whether a field offers a way back to no value; see `hint` in
  // `SchemaField`.
  const required = listOf(schema.required);
  // Fields with a `const` leave nothing to choose and hidden ones are not meant to be seen, so
  // neither gets a row.
  return Object.entries(configurationProperties(schema, value))
    .filter(([, field]) => !Object.hasOwn(field, 'const') && objectOf(field['x-ui']).hidden !== true)
    .map(([key, field]) => (
      <SchemaField
        key={key}
        title={textOf(field.title) || key}
        field={field}
        value={value[key]}
        isRequired={required.includes(key)}
        disabled={disabled || field.readOnly === true}
        suggestions={suggestions}
        onChange={(next) => onChange(updateConfigurationField(schema, value, key, next))}
      />
    ));
}

interface SchemaFieldProps {
  title: string;
  field: JsonObject;
  value: unknown;
  isRequired: boolean;
  disabled: boolean;
  suggestions: SchemaValueFieldsProps['suggestions'];
  /** Without a value the field is removed. */
  onChange: (value: unknown) => void;
}

function SchemaField({ title, field, value, isRequired, disabled, suggestions, onChange }: SchemaFieldProps) {
  const t = useTranslate();
  const description = textOf(field.description) || undefined;
  // Handed to nested forms, so that a disabled or read-only parent disables what lies below it,
  // and the suggestion lists reach the deepest field.
  const nested = { disabled, suggestions };
  // A tuple has one schema for each position. It is drawn only if the value is an array already.
  // An entry is headed by its own `id`, or else by the title and its place counted from 1. `with`
  // copies the array, so the old value stays untouched.
  if (field.type === 'array' && Array.isArray(field.prefixItems) && Array.isArray(value)) {
    return (
      <SettingsGroup title={title}>
        {description && <p className="settings-hint">{t(description)}</p>}
        {field.prefixItems.map((schema, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the place is what the definition is for
          <SettingsGroup key={index} title={textOf(objectOf(value[index]).id) || `${t(title)} ${index + 1}`}>
            <SchemaValueFields
              {...nested}
              schema={objectOf(schema)}
              value={objectOf(value[index])}
              onChange={(next) => onChange(value.with(index, next))}
            />
          </SettingsGroup>
        ))}
      </SettingsGroup>
    );
  }
  // The nested form answers with a complete object for this field, so `onChange` is passed on as
  // it is.
  if (field.type === 'object' && isObject(field.properties)) {
    return (
      <SettingsGroup title={title}>
        {description && <p className="settings-hint">{t(description)}</p>}
        <SchemaValueFields {...nested} schema={field} value={objectOf(value)} onChange={onChange} />
      </SettingsGroup>
    );
  }
  const hint =
    field.default === undefined ? t('使用模型默认值') : `${t('使用默认值：')}${shown(field.default)}`;
  // Only an optional field gets a `hint`. The choice and text controls take its presence as leave
  // to send `undefined`.
  const control = { title, field, value, disabled, onChange, ...(!isRequired && { hint }) };
  // An enum goes before the declared type: an integer with `enum: [1, 2]` becomes a select, not a
  // number box.
  const kind = Array.isArray(field.enum) || field.type === 'boolean' ? 'choice' : textOf(field.type);
  const Control = { choice: ChoiceControl, number: NumberControl, integer: NumberControl }[kind];
  // Types that have no control, such as an array without `prefixItems`, draw no row at all.
  if (!Control && kind !== 'string') return null;
  return (
    <SettingsRow label={isRequired ? `${t(title)} *` : title} description={description}>
      {Control ? <Control {...control} /> : <TextControl {...control} suggestions={suggestions} />}
    </SettingsRow>
  );
}

interface ControlProps extends Pick<SchemaFieldProps, 'title' | 'field' | 'value' | 'disabled' | 'onChange'> {
  /** What holds without a value, of a field that may have none. */
  hint?: string;
}

/**
 * Objects go through JSON because `String` would give '[object Object]'; null takes the same way
 * and reads 'null'.
 */
const shown = (value: unknown): string => (typeof value === 'object' ? JSON.stringify(value) : String(value));

function ChoiceControl({ title, field, value, disabled, hint, onChange }: ControlProps) {
  const t = useTranslate();
  const values = Array.isArray(field.enum) ? field.enum : [true, false];
  const labels = Array.isArray(field.enum) ? values.map(shown) : ['是', '否'];
  // Options are addressed by their position, since a select deals in strings while enum entries
  // may be numbers or objects. With `enum: [10, 20]` and the value 20 the index is 1, and choosing
  // option '0' sends the number 10.
  const index = values.findIndex((each) => configurationValueEqual(each, value));
  // A value outside the list is shown as an extra, disabled entry instead of passing for unset. A
  // missing value is not foreign; it selects the empty option.
  const isForeign = value !== undefined && index < 0;
  const options: SelectOption[] = [
    ...(isForeign
      ? [
          {
            value: 'current',
            label: `${t('当前 JSON 值：')}${JSON.stringify(value)}${t('（请修正）')}`,
            disabled: true,
          },
        ]
      : []),
    ...(hint ? [{ value: '', label: hint }] : []),
    ...values.map((_, position) => ({ value: String(position), label: labels[position]! })),
  ];
  return (
    <SettingsSelect
      label={title}
      value={isForeign ? 'current' : index < 0 ? '' : String(index)}
      options={options}
      disabled={disabled}
      onChange={(chosen) => onChange(chosen === '' ? undefined : values[Number(chosen)])}
    />
  );
}

/**
 * An emptied box sends `undefined`, because `Number('')` would be 0 and look like a real entry.
 * Without `multipleOf` integers step by 1, and other numbers accept any fraction.
 */
function NumberControl({ title, field, value, disabled, hint, onChange }: ControlProps) {
  // A limit that is not a number is dropped, which leaves that side unbounded.
  const bound = (name: string) => (typeof field[name] === 'number' ? field[name] : undefined);
  return (
    <TextField
      label={title}
      hideLabel
      type="number"
      value={typeof value === 'number' ? String(value) : ''}
      min={bound('minimum')}
      max={bound('maximum')}
      step={bound('multipleOf') ?? (field.type === 'integer' ? 1 : 'any')}
      placeholder={hint}
      disabled={disabled}
      onValueChange={(text) => onChange(text === '' ? undefined : Number(text))}
    />
  );
}

function TextControl({
  title,
  field,
  value,
  disabled,
  hint,
  suggestions = {},
  onChange,
}: ControlProps & { suggestions: SchemaValueFieldsProps['suggestions'] }) {
  const { source, suggestions: own } = objectOf(field['x-ui']);
  // A list of the caller, found by the name in `source`, goes before the field's own. An empty
  // list that was found still counts, and then a plain text box is drawn.
  const options = suggestions[textOf(source)] ?? (listOf(own) as SelectOption[]);
  // Clearing an optional field removes it, while a required one keeps the empty string.
  const change = (text: string) => onChange(text === '' && hint !== undefined ? undefined : text);
  const common = { label: title, value: textOf(value), placeholder: hint, disabled };
  if (options.length > 0) return <EditableSelect {...common} options={options} onChange={change} />;
  return <TextField {...common} hideLabel onValueChange={change} />;
}
