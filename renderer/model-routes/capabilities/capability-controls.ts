// The settings that a workflow or service declares, in the form in which all settings of a model are drawn.
import { isFiniteNumber, isObject } from '../../../config/contracts/json-values.ts';
import type { AudioVoice } from '../../../config/contracts/media/audio-voice-catalog.ts';
import type { AudioControlCapabilities } from '../../../config/contracts/models/audio-controls.ts';
import {
  type AudioControlDefinition,
  type AudioControlRange,
  audioControlActive,
  declaredControl,
} from '../../../config/contracts/models/declared-controls.ts';
import type { MediaControlCapabilities } from '../../../config/contracts/models/media-controls.ts';
import type {
  ControlValue,
  ControlValues,
  ModelControl,
} from '../../../config/contracts/models/model-controls.ts';

/** More steps than this can't be told apart on a slider. */
const MAX_SLIDER_STEPS = 200;

/** Without those whose switch is off. */
export function capabilityControls(
  definitions: readonly AudioControlDefinition[],
  values: ControlValues,
): ModelControl[] {
  const controls = definitions.map(declaredControl);
  // Whether a control is active is judged with the values and the whole list of controls, so the
  // list is built in full before it is filtered.
  return controls.filter((control) => audioControlActive(control, values, controls)).map(withSlider);
}

/**
 * A slider needs both limits, a step, a default and at most 200 steps. From 0 to 100 in steps of
 * 0.5 makes exactly 200 and gets one; steps of 0.1 make 1000, and the control stays as declared. A
 * step of 0 gets none either, as the division gives no finite number.
 */
function withSlider(control: ModelControl): ModelControl {
  const { minimum, maximum, step, default: initial } = control;
  if (minimum === undefined || maximum === undefined || step === undefined) return control;
  const isShort = (maximum - minimum) / step <= MAX_SLIDER_STEPS;
  return isShort && initial !== undefined ? { ...control, widget: 'slider' } : control;
}

/** The values after one was changed: those whose switch it has turned off go with it. */
export function changedControlValues(
  definitions: readonly AudioControlDefinition[],
  values: ControlValues,
  key: string,
  value: ControlValue | undefined,
): ControlValues {
  // An undefined value removes the key instead of storing undefined under it.
  const { [key]: _, ...others } = values;
  const next: ControlValues = value === undefined ? others : { ...others, [key]: value };
  const controls = definitions.map(declaredControl);
  // Judged by the values after the change. A name without a control here is kept, so values that
  // these definitions don't know aren't lost.
  const isActive = (name: string) => {
    const control = controls.find(({ id }) => id === name);
    return !control || audioControlActive(control, next, controls);
  };
  // This is a single pass: activity is read from `next`, which still holds the values being
  // dropped.
  return Object.fromEntries(Object.entries(next).filter(([name]) => isActive(name)));
}

/**
 * The values inside an object aren't checked, only cast.
 */
export const controlValuesOf = (stored: unknown): ControlValues =>
  isObject(stored) ? (stored as ControlValues) : {};

export interface NodeFieldCapabilities
  extends MediaControlCapabilities,
    Pick<AudioControlCapabilities, 'speed' | 'pitch' | 'emotion'> {
  /** By which the model can speak. */
  readonly voices?: readonly Pick<AudioVoice, 'id' | 'name'>[];
}

/** What every model calls the same has a field of its own in the node. */
export function nodeFieldControls(capabilities: NodeFieldCapabilities): ModelControl[] {
  const { resolutions = [], duration, enableAudio, seed } = capabilities;
  // `enableAudio: false` still gives a switch, one that starts off, whereas `duration: false`
  // gives no control. Entries that don't apply become false and are filtered out below.
  const found: (ModelControl | false)[] = [
    resolutions.length > 0 && {
      id: 'resolution',
      label: '输出清晰度',
      type: 'string',
      default: resolutions[0],
      choices: resolutions.map((value) => ({ value, label: value })),
    },
    Boolean(duration) && durationControl(duration as Exclude<typeof duration, false | undefined>),
    enableAudio !== undefined && {
      id: 'enableAudio',
      label: '生成声音',
      type: 'boolean',
      default: enableAudio,
    },
    seed !== undefined && {
      id: 'seed',
      label: '随机种子',
      type: 'integer',
      default: seed.default,
      minimum: seed.minimum,
      maximum: seed.maximum,
      step: seed.step,
    },
  ];
  return [...found.filter((control) => control !== false), ...voiceControls(capabilities)];
}

/** How something is to be said. */
function voiceControls({ voices = [], speed, pitch, emotion }: NodeFieldCapabilities): ModelControl[] {
  // The model's own range is spread last, so its limits, and a default or step that it names, win
  // over the usual ones. `Boolean(...)` doesn't narrow a type, hence the casts and the empty
  // fallback for `emotion`, which isn't reached at run time.
  const found: (ModelControl | false)[] = [
    voices.length > 0 && {
      id: 'speakerVoice',
      label: '音色',
      type: 'string',
      default: '',
      choices: [
        { value: '', label: '默认音色' },
        ...voices.map(({ id, name }) => ({ value: id, label: name })),
      ],
    },
    Boolean(speed) && { ...rangeControl('speed', '语速', 1, 0.05), ...(speed as AudioControlRange) },
    Boolean(pitch) && { ...rangeControl('pitch', '音高', 0, 1), ...(pitch as AudioControlRange) },
    Boolean(emotion) && {
      id: 'emotion',
      label: '情绪',
      type: 'string',
      default: 'natural',
      choices: [{ value: 'natural', label: '自然' }, ...(emotion || { options: [] }).options],
    },
  ];
  return found.filter((control) => control !== false);
}

/** A model may leave the step to whoever shows the range. */
const rangeControl = (id: string, label: string, usual: number, step: number) =>
  ({ id, label, type: 'number', widget: 'slider', default: usual, step }) as const;

function durationControl({
  minimum,
  maximum,
  step = 1,
}: {
  minimum: number;
  maximum: number;
  step?: number;
}) {
  // Five seconds, moved into the range: 3 to 10 gives 5, 6 to 12 gives 6, and 1 to 4 gives 4.
  // Without a finite minimum it is 5, whatever the maximum.
  const usual = isFiniteNumber(minimum) ? Math.max(minimum, Math.min(5, maximum)) : 5;
  return {
    id: 'duration',
    label: '时长',
    type: 'number',
    widget: 'slider' as const,
    unit: 's',
    minimum,
    maximum,
    step,
    default: usual,
  };
}
