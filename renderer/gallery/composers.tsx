/*
 * Shows the composer for an image, a video and a sound side by side, together with the settings
 * that a model can bring along. One component holds all the state, and the three composers share
 * prompt, model and values, so a change in one is seen in the others. Image and video get the
 * settings of a model product, while sound gets controls in the declared form. Nothing is
 * generated: sending only clears the prompt.
 */
import { useState } from 'react';
import type { AudioControlDefinition } from '../../config/contracts/models/declared-controls.ts';
import type {
  ControlValue,
  ControlValues,
  ModelControl,
} from '../../config/contracts/models/model-controls.ts';
import type { ModelProductSelection } from '../../config/contracts/models/product-selection.ts';
import type { NodeModelProduct } from '../media-actions/generation-model-option.ts';
import { changedControlValues } from '../model-routes/capabilities/capability-controls.ts';
import { AudioControlFields } from '../nodes/audio/audio-control-fields.tsx';
import { AspectRatioChoices } from '../nodes/composer/aspect-ratio-choices.tsx';
import { LoraRows } from '../nodes/composer/lora-rows.tsx';
import { MediaComposer } from '../nodes/composer/media-composer.tsx';
import { ModelProductControlFields } from '../nodes/composer/model-product-control-fields.tsx';
import { useSampleText } from './sample-text.ts';
import { Row, Section } from './section.tsx';

/**
 * Has to include the starting ratio 16:9, or no choice would be selected at first.
 */
const RATIOS = ['1:1', '4:3', '3:4', '16:9', '9:16', '21:9'];
/**
 * One local and one configured model, so both origins appear in the list.
 */
const MODELS = [
  { id: 'dream', label: 'Dreamer XL', detail: 'ComfyUI', origin: 'local' as const },
  { id: 'cloud', label: 'Cloud Painter 2', detail: 'Cloud', origin: 'configured' as const },
];

/**
 * Each control takes another form: a slider, a number with suggested values, a boolean, a choice
 * and a bare integer. Sampler and seed have no default, and seed is required as well, which shows
 * how a setting looks while it has no value.
 */
const CONTROLS: readonly ModelControl[] = [
  {
    id: 'steps',
    label: 'Steps',
    type: 'integer',
    widget: 'slider',
    minimum: 1,
    maximum: 50,
    step: 1,
    default: 20,
  },
  { id: 'shift', label: 'Shift', type: 'number', widget: 'select', suggestedValues: [1, 3], default: 3 },
  { id: 'tiled', label: 'Tiles', type: 'boolean', default: true },
  { id: 'sampler', label: 'Sampler', type: 'choice', choices: [{ value: 'euler', label: 'Euler' }] },
  { id: 'seed', label: 'Seed', type: 'integer', required: true },
];

/**
 * Holds only a part of what a model product has, hence the cast through unknown: the compiler
 * won't tell when a field that the rows need is absent. Each label serves as the id too, so a
 * selection refers to Ink by that word.
 */
const PRODUCT = {
  defaultLoras: [],
  loras: ['Ink', 'Film grain'].map((label) => ({
    id: label,
    label,
    availability: { status: 'indexed' },
    strengthControls: [
      {
        id: 'model',
        label: 'Strength',
        type: 'number',
        widget: 'slider',
        minimum: 0,
        maximum: 2,
        step: 0.1,
        default: 1,
      },
    ],
  })),
} as unknown as NodeModelProduct;

/** As a service or adapter declares them. */
const DECLARED: readonly AudioControlDefinition[] = [
  { key: 'mood', label: 'Mood', type: 'select', options: [{ value: 'calm', label: 'Calm' }] },
  { key: 'warmth', label: 'Warmth', type: 'number', minimum: 0, maximum: 2, unit: '%' },
  { key: 'seed', label: 'Seed', type: 'number', integer: true, minimum: 0, maximum: 999, default: 42 },
  { key: 'style', label: 'Style', type: 'text', maxLength: 200, default: 'warm' },
].map((control) => ({ ...control, presentation: 'primary' }) as AudioControlDefinition);

/** What a card generates from, with every kind of setting that a model may have. */
export function Composers() {
  const t = useSampleText();
  const [prompt, setPrompt] = useState('');
  // Must be the id of an entry in MODELS, because the label is looked up below on the assumption
  // that it is found.
  const [modelId, setModelId] = useState('dream');
  const [ratio, setRatio] = useState('16:9');
  // One record for both sets of controls. Starting empty leaves every control without a chosen
  // value, and as both lists have a control called seed, an id is not unique to one list.
  const [values, setValues] = useState<ControlValues>({});
  // Starts with one row; its id has to match one in PRODUCT.
  const [loras, setLoras] = useState<ModelProductSelection['loras']>([{ id: 'Ink' }]);
  // Works from the latest values and not from those of the last render, so two changes before the
  // next render don't overwrite each other.
  const change = (id: string, value: ControlValue | undefined) =>
    setValues((before) => changedControlValues(DECLARED, before, id, value));
  // Used by the image and the video composer. Each place mounts its own fields, but the values
  // live up here, so they stay equal.
  const settings = (
    <>
      <AspectRatioChoices ratios={RATIOS} value={ratio} onChange={setRatio} />
      <ModelProductControlFields controls={CONTROLS} values={values} onChange={change} />
      <LoraRows product={PRODUCT} loras={loras} disabled={false} onChange={setLoras} />
    </>
  );
  // The common props, spread first into each composer; props written after the spread, such as
  // kind, are added to these.
  const composer = {
    prompt,
    modelId,
    modelOptions: MODELS,
    promptLabel: '提示词',
    modelLabel: MODELS.find(({ id }) => id === modelId)!.label,
    onModelChange: setModelId,
    onPromptChange: setPrompt,
    // The prompt is shared, so sending from one composer empties all three.
    onSend: () => setPrompt(''),
  };
  // Only the sound composer shows these; it uses the same values and change handler as the other
  // two.
  const declared = (
    <AudioControlFields controls={DECLARED} values={values} disabled={false} onChange={change} />
  );
  return (
    <Section title="生成">
      <Row>
        <MediaComposer
          {...composer}
          kind="image"
          promptPlaceholder="描述你想要的画面…"
          connectedInputs={{
            attachments: [{ nodeId: 'a', title: t('黎明的港口') }],
            references: [{ nodeId: 'b', assetId: 'b', title: 'R2.png' }],
          }}
          settingsSummary={ratio}
          settings={settings}
        />
        <MediaComposer {...composer} kind="video" inlineSettings settings={settings} busy />
        <MediaComposer {...composer} kind="audio" inlineSettings settings={declared} />
      </Row>
    </Section>
  );
}
