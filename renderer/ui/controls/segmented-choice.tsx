/*
 * Draws a row of buttons and marks the one whose value equals `value` as pressed. It keeps no
 * state: a click reports the item's value through `onChange`, even for the item already chosen,
 * and the mark moves only when the caller passes the new value.
 */
import { useTranslate } from '../../i18n/language.tsx';
import './tabs.css';

export interface SegmentedChoiceProps<Value extends string> {
  value: Value;
  items: readonly { value: Value; label: string; disabled?: boolean }[];
  onChange: (value: Value) => void;
  label: string;
  disabled?: boolean;
  /**
   * A prefix for the buttons: `size` and the value `s` give `size.s`. Without it they carry no
   * such id.
   */
  actionId?: string;
}

/** One of a few, all in sight. */
export function SegmentedChoice<Value extends string>(props: SegmentedChoiceProps<Value>) {
  const { value, items, onChange, label, disabled = false, actionId } = props;
  const t = useTranslate();
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset has a look of its own
    <div className="ui-tabs" data-look="segments" role="group" aria-label={t(label)}>
      {items.map((item) => (
        <button
          key={item.value}
          type="button"
          className="ui-tab"
          aria-pressed={item.value === value}
          data-active={item.value === value || undefined}
          disabled={disabled || item.disabled}
          data-action-ui-id={actionId && `${actionId}.${item.value}`}
          onClick={() => onChange(item.value)}
        >
          {t(item.label)}
        </button>
      ))}
    </div>
  );
}
