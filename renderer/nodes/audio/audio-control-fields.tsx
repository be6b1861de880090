/*
 * Draws the settings of sound models. AudioControlFields runs the declared controls and their
 * present values through capabilityControls, gives them a widget and splits them into a group in
 * sight and a folded one, both drawn by the same helper. RangeField is a slider of its own for a
 * single number. Neither keeps a value: changes go to the parent, which hands the new value back.
 */
import { type CSSProperties, useState } from 'react';
import type { AudioControlDefinition } from '../../../config/contracts/models/declared-controls.ts';
import type {
  ControlValue,
  ControlValues,
  ModelControl,
} from '../../../config/contracts/models/model-controls.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { capabilityControls } from '../../model-routes/capabilities/capability-controls.ts';
import { Button } from '../../ui/controls/button.tsx';
import { ModelProductControlFields } from '../composer/model-product-control-fields.tsx';
import '../../ui/controls/parameter-slider.css';
import './audio-settings.css';

export interface AudioControlFieldsProps {
  controls?: readonly AudioControlDefinition[];
  values: ControlValues;
  disabled: boolean;
  /** No value: the model decides. */
  onChange: (key: string, value: ControlValue | undefined) => void;
}

/** A field for each setting that a sound model declares. The rarer ones are folded. */
export function AudioControlFields({ controls = [], values, disabled, onChange }: AudioControlFieldsProps) {
  const t = useTranslate();
  // Held here only, so the fold is closed again after a remount.
  const [isOpen, setOpen] = useState(false);
  const active = capabilityControls(controls, values).map(withOwnWidget);
  const others = active.filter((control) => !isFirst(control));
  // An emptied field arrives as '' and leaves as undefined. Zero and false are values and pass
  // unchanged.
  const fields = (shown: readonly ModelControl[]) => (
    <ModelProductControlFields
      controls={shown}
      values={values}
      disabled={disabled}
      leftTo="model"
      onChange={(key, value) => onChange(key, value === '' ? undefined : value)}
    />
  );
  return (
    <>
      {fields(active.filter(isFirst))}
      {others.length > 0 && (
        <Button size="s" look="quiet" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {t('更多设置')}
        </Button>
      )}
      {isOpen && fields(others)}
    </>
  );
}

/**
 * The seed stays in sight whatever its presentation says.
 */
const isFirst = ({ presentation, id }: ModelControl): boolean => presentation === 'primary' || id === 'seed';

/** Whole numbers are typed, others are drawn along a scale. */
const withOwnWidget = (control: ModelControl): ModelControl =>
  control.type === 'number'
    ? { ...control, widget: 'slider', step: control.step ?? 0.1 }
    : { ...control, widget: undefined };

export interface RangeFieldProps {
  label: string;
  /** By which readers of the screen know the slider. */
  name: string;
  /**
   * The maximum must lie above the minimum, as their difference divides the progress below.
   * Without a step the slider moves by whole numbers.
   */
  range: { readonly minimum: number; readonly maximum: number; readonly step?: number };
  /**
   * The translated unit decides the spacing: 'ms' gives "20 ms", while '%' and a single letter
   * such as 's' follow the number directly.
   */
  unit: string;
  value: number;
  disabled: boolean;
  onChange: (value: number) => void;
}

/** A slider between its bounds. */
export function RangeField({ label, name, range, unit, value, disabled, onChange }: RangeFieldProps) {
  const t = useTranslate();
  const { minimum, maximum, step = 1 } = range;
  // Only the slider is held within the bounds; the heading prints the value as given. For a range
  // of 0.5 to 2, a value of 3 puts the thumb at 2 under a heading of 3.
  const shown = Math.min(Math.max(value, minimum), maximum);
  // In that same range 1.25 gives 0.75 / 1.5, so 50 percent, which the stylesheet gets as a custom
  // property.
  const share = ((shown - minimum) / (maximum - minimum)) * 100;
  // The input stops its pointer-down event from bubbling, so dragging the slider doesn't start a
  // React handler of an element around it.
  return (
    <div className="ui-slider" data-disabled={disabled || undefined}>
      <div className="ui-slider-heading">
        <span>{t(label)}</span>
        <output>{withUnit(value, t(unit))}</output>
      </div>
      <div className="ui-slider-row audio-range-row">
        <small>{withUnit(minimum, t(unit))}</small>
        <input
          type="range"
          aria-label={t(name)}
          min={minimum}
          max={maximum}
          step={step}
          value={shown}
          disabled={disabled}
          style={{ '--slider-progress': `${share}%` } as CSSProperties}
          onChange={({ target }) => onChange(target.valueAsNumber)}
          onPointerDown={(event) => event.stopPropagation()}
        />
        <small>{withUnit(maximum, t(unit))}</small>
      </div>
    </div>
  );
}

/** Words stand apart from the number, signs don't. */
const withUnit = (value: number, unit: string): string =>
  `${value}${/^[a-z]{2}/i.test(unit) ? ' ' : ''}${unit}`;
