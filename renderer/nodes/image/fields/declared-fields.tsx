/*
 * Draws the settings of a tool from its declaration, so a declared control needs no markup of its
 * own. DeclaredFields looks up the controls and gives each one to DeclaredField, which picks a
 * dropdown, a row of buttons or a slider. Each change is a patch with the control's id as its key.
 */
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { nativeImageActionSettingsDefinition } from '../../../../config/contracts/media/image-action-settings.ts';
import type { SettingControl } from '../../../../config/contracts/media/setting-controls.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { CanvasParameterSlider } from '../../../ui/controls/parameter-slider.tsx';
import { SegmentedChoice } from '../../../ui/controls/segmented-choice.tsx';
import { ToolSelect } from './tool-select.tsx';

export interface ToolFieldsProps {
  settings: JsonObject;
  disabled: boolean;
  onChange: (patch: JsonObject) => void;
}

/** As many as stand side by side. */
const FEW = 3;

/** The settings of a tool as its edit declares them: choices, and numbers with a range. */
export function DeclaredFields({ tool, ...fields }: ToolFieldsProps & { tool: string }) {
  // A tool without a definition or without controls draws nothing.
  const { controls = [] } = nativeImageActionSettingsDefinition(`image.${tool}`) ?? {};
  return controls.map((control) => <DeclaredField key={control.id} control={control} {...fields} />);
}

function DeclaredField(props: ToolFieldsProps & { control: SettingControl }) {
  const { control, settings, disabled, onChange } = props;
  const { id, label, choices, minimum, maximum, unit = '' } = control;
  const t = useTranslate();
  // The declared default is just shown; it enters the settings when the user changes something.
  const value = settings[id] ?? control.default;
  if (choices) {
    // The controls compare strings, so declared values are turned into text here.
    const items = choices.map((choice) => ({
      value: `${choice.value}`,
      label: choice.label ?? `${choice.value}`,
    }));
    // Finds the declared value again, so a choice declared as the number 2 is stored as 2 and not
    // as '2'.
    const choose = (next: string) =>
      onChange({ [id]: choices.find((each) => `${each.value}` === next)?.value });
    const common = { label, value: `${value}`, disabled, onChange: choose };
    // Three choices still stand side by side; a fourth turns them into a dropdown.
    return items.length > FEW ? (
      <ToolSelect {...common} options={items} />
    ) : (
      <SegmentedChoice {...common} items={items} />
    );
  }
  // A slider needs both ends. A control with neither choices nor a full range is not drawn.
  if (minimum === undefined || maximum === undefined) return null;
  return (
    <CanvasParameterSlider
      inline
      editableValue
      label={label}
      min={minimum}
      max={maximum}
      value={Number(value ?? minimum)}
      formatValue={(shown) => `${shown}${t(unit)}`}
      disabled={disabled}
      onChange={(next) => onChange({ [id]: next })}
    />
  );
}
