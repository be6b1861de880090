/*
 * Draws the settings an audio model supports, and separately the adjustments made to a finished
 * voice. AudioModelSettings derives the capabilities from node data and catalog, shows a field for
 * each declared one, and reports edits as small patches through onUpdate. AudioSettingsIssue
 * compares the same data and capabilities and offers a patch that resets what doesn't fit.
 * VoiceAdjustmentControls takes a stored value of unknown shape, checks it, and reports a whole
 * adjustment on each change. No state is kept here, so a field moves only when its owner passes
 * new values back.
 */
import { isFiniteNumber } from '../../../config/contracts/json-values.ts';
import {
  audioVoiceAdjustment,
  voiceAdjustmentRanges,
} from '../../../config/contracts/media/voice-adjustment.ts';
import {
  type AudioControlCapabilities,
  audioControlResetPatch,
} from '../../../config/contracts/models/audio-controls.ts';
import type { NodeData, Stored } from '../../../config/contracts/node-data/node-data.ts';
import { useTranslate } from '../../i18n/language.tsx';
import {
  changedControlValues,
  controlValuesOf,
} from '../../model-routes/capabilities/capability-controls.ts';
import { Button } from '../../ui/controls/button.tsx';
import { CanvasParameterSlider } from '../../ui/controls/parameter-slider.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import type { VoiceCatalogView } from '../../voices/voice-catalog-view.ts';
import { audioSettingsIssue, effectiveAudioCapabilities } from './audio-capabilities.ts';
import { AudioControlFields, RangeField } from './audio-control-fields.tsx';

interface SettingsProps {
  data: NodeData;
  disabled: boolean;
  onUpdate: (patch: Stored<NodeData>) => void;
}

export interface AudioModelSettingsProps extends SettingsProps {
  projectId: string;
  catalog: VoiceCatalogView;
  /** The composer has a field for the style already. */
  inlineStyle?: boolean;
  /** False where the notice stands beside the settings. */
  showIssue?: boolean;
}

/**
 * Drawn in this order. The step applies only where the model's own range names none.
 */
const RANGES = [
  { field: 'speed', name: '语速', label: '语速', unit: '×', step: 0.05 },
  { field: 'pitch', name: '音高', label: '音高', unit: '半音', step: 1 },
  { field: 'duration', name: '音频时长', label: '时长', unit: '秒', step: 1 },
] as const;
/**
 * The key of the control that is left out when the composer already shows a field for the style.
 */
const STYLE = 'styleInstruction';

/** What the model of an audio node lets one set: only what it declares. */
export function AudioModelSettings(props: AudioModelSettingsProps) {
  const { data, catalog, disabled, inlineStyle = false, showIssue = true, onUpdate } = props;
  // Undefined capabilities lead to no ranges, no emotion and an empty list of controls, so only
  // the issue notice may remain.
  const capabilities = effectiveAudioCapabilities(data, catalog);
  const { emotion, controls = [] } = capabilities ?? {};
  // The controls are filtered for display only. A change is worked out against the full list,
  // including a style control that isn't drawn here.
  const values = controlValuesOf(data.audioControls);
  return (
    <>
      {RANGES.map(({ field, name, label, unit, step }) => {
        const range = capabilities?.[field];
        // A range whose ends are equal leaves nothing to choose: a duration from 10 to 10 gets no
        // field.
        if (!range || range.minimum === range.maximum) return null;
        // Shown while the node holds no finite number, and written only once the field is changed.
        // With a duration range of 5 to 60 and nothing stored, the field stands at 5.
        const usual = { speed: 1, pitch: 0, duration: range.minimum }[field];
        const value = data[field];
        return (
          <RangeField
            key={field}
            name={name}
            label={label}
            unit={unit}
            range={{ ...range, step: range.step ?? step }}
            value={isFiniteNumber(value) ? value : usual}
            disabled={disabled}
            onChange={(next) => onUpdate({ [field]: next })}
          />
        );
      })}
      {emotion && (
        <EmotionField
          options={emotion.options}
          value={data.emotion ?? ''}
          disabled={disabled}
          onChange={(next) => onUpdate({ emotion: next })}
        />
      )}
      <AudioControlFields
        controls={controls.filter(({ key }) => !inlineStyle || key !== STYLE)}
        values={values}
        disabled={disabled}
        onChange={(key, value) =>
          onUpdate({ audioControls: changedControlValues(controls, values, key, value) })
        }
      />
      {showIssue && (
        <AudioSettingsIssue data={data} capabilities={capabilities} disabled={disabled} onUpdate={onUpdate} />
      )}
    </>
  );
}

interface EmotionFieldProps {
  options: readonly { readonly value: string; readonly label: string }[];
  value: string;
  disabled: boolean;
  /**
   * Gets undefined when the model's default is picked, so no emotion is named in the patch.
   */
  onChange: (value: string | undefined) => void;
}

/**
 * A stored emotion that the current model doesn't list is displayed as the model's default, while
 * the data keeps it until another choice is made or the settings are reset.
 */
function EmotionField({ options, value, disabled, onChange }: EmotionFieldProps) {
  const t = useTranslate();
  return (
    <div className="composer-field">
      <span className="composer-field-label">{t('情绪')}</span>
      <SettingsSelect
        label="情绪"
        value={options.some((option) => option.value === value) ? value : ''}
        options={[{ value: '', label: '模型默认' }, ...options]}
        disabled={disabled}
        actionUiId="canvas.audio-node.emotion"
        onChange={(next) => onChange(next || undefined)}
      />
    </div>
  );
}

/** Names what the model can't take of what was set for another one, and puts it right by one press. */
export function AudioSettingsIssue({
  data,
  capabilities,
  disabled,
  onUpdate,
}: SettingsProps & { capabilities: AudioControlCapabilities | undefined }) {
  const t = useTranslate();
  const issue = audioSettingsIssue(data, capabilities);
  if (!issue) return null;
  // The patch can be empty although there is an issue; then the text stands alone, as a button
  // would change nothing.
  const patch = audioControlResetPatch(data, capabilities);
  return (
    <div className="composer-notice">
      <p role="status">{t(issue)}</p>
      {Object.keys(patch).length > 0 && (
        <Button
          size="s"
          disabled={disabled}
          actionId="canvas.audio-node.reset-settings"
          onClick={() => onUpdate(patch)}
        >
          {t('使用当前模型支持的设置')}
        </Button>
      )}
    </div>
  );
}

export interface VoiceAdjustmentControlsProps {
  /**
   * Unknown because it comes from stored data; it is checked before a slider reads it.
   */
  value: unknown;
  /** The model itself speaks as fast as one likes. */
  nativeSpeed?: boolean;
  nativePitch?: boolean;
  disabled: boolean;
  onChange: (adjustment: Record<string, unknown>) => void;
}

/** Changes a voice after it has spoken. */
export function VoiceAdjustmentControls(props: VoiceAdjustmentControlsProps) {
  const { nativeSpeed = false, nativePitch = false, disabled, onChange } = props;
  const t = useTranslate();
  const value = storedAdjustment(props.value);
  // Speed and pitch are hidden where the model handles them itself, while brightness and roughness
  // are shown in either case. Hiding a slider doesn't clear its value: a change to another field
  // still reports it.
  const fields = [
    { field: 'speed', label: '语速', tell: (number: number) => `${number}×`, isShown: !nativeSpeed },
    {
      field: 'pitch',
      label: '音高',
      tell: (number: number) => `${number} ${t('半音')}`,
      isShown: !nativePitch,
    },
    {
      field: 'brightness',
      label: '音色明暗',
      tell: (number: number) => brightness(number, t),
      isShown: true,
    },
    {
      field: 'roughness',
      label: '沙哑度',
      tell: (number: number) => (number === 0 ? t('清澈') : `${number}%`),
      isShown: true,
    },
  ] as const;
  return (
    <div className="voice-adjustments">
      {fields
        .filter(({ isShown }) => isShown)
        .map(({ field, label, tell }) => {
          // The limits come from the same module as the check in storedAdjustment. Each change
          // spreads the checked value first, so moving brightness passes on speed, pitch and
          // roughness as they were.
          const { minimum, maximum, step } = voiceAdjustmentRanges[field];
          return (
            <CanvasParameterSlider
              key={field}
              label={label}
              inline
              value={value[field]}
              min={minimum}
              max={maximum}
              step={step}
              disabled={disabled}
              formatValue={tell}
              onChange={(next) => onChange({ ...value, [field]: next })}
            />
          );
        })}
    </div>
  );
}

/** One that no rule knows any more is as good as none. */
function storedAdjustment(value: unknown) {
  // The check throws for a value it rejects, which would otherwise break the render. The defaults
  // are shown instead, and the stored value is replaced only when a slider is moved.
  try {
    // Null becomes undefined here, which a default parameter treats like a missing argument.
    return audioVoiceAdjustment(value ?? undefined);
  } catch {
    return audioVoiceAdjustment();
  }
}

/**
 * The sign picks the word and the size becomes the number: −20 reads 低沉 20, 20 reads 明亮 20, and 0
 * reads 中性 without a number.
 */
function brightness(value: number, t: ReturnType<typeof useTranslate>): string {
  if (value === 0) return t('中性');
  return `${t(value < 0 ? '低沉' : '明亮')} ${Math.abs(value)}`;
}
