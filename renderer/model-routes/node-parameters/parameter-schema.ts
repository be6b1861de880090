// The settings of a node as a JSON schema, by which agents write them.
import { type JsonObject, withoutAbsent } from '../../../config/contracts/json-values.ts';
import type { ModelControl } from '../../../config/contracts/models/model-controls.ts';
import { modelProductParameterPresets } from '../../../config/contracts/models/parameter-intent.ts';
import { isOnGrid } from '../../../config/contracts/values/number-grid.ts';
import type { NodeParameterConfiguration } from './node-parameters.ts';

/**
 * Types that JSON Schema knows by the same name; controls of another type get theirs from their
 * choices.
 */
const PLAIN_TYPES = ['string', 'number', 'integer', 'boolean'];
const MAX_VOICE_TEXT = 12_000;
const MAX_VOICE_ID = 240;

export function parameterControlSchema(control: ModelControl): JsonObject {
  const { type, minimum, maximum, step, choices, maxLength, when } = control;
  // Without choices the type is `string`. With them the first value decides for all, so choices of
  // one control should share a type.
  const typeOfChoices = choices?.[0] ? typeof choices[0].value : 'string';
  // JSON Schema counts `multipleOf` from zero, not from `minimum`. With step 2, a minimum of 4
  // allows 4, 6, 8 and can be told this way; a minimum of 1 allows 1, 3, 5 and can't.
  const isFromGrid = step !== undefined && isOnGrid(minimum ?? 0, step);
  return withoutAbsent({
    type: PLAIN_TYPES.includes(type) ? type : typeOfChoices,
    title: control.label,
    minimum,
    maximum,
    maxLength,
    default: control.default,
    multipleOf: isFromGrid ? step : undefined,
    enum: choices?.map(({ value }) => value),
    optionLabels: choices?.map(({ label }) => label),
    suggestions: control.suggestedValues,
    when,
    description: control.randomizeOnZero ? '0 为随机' : undefined,
  });
}

/**
 * `additionalProperties` comes last, so `more` can't open the object again. A setting that the
 * schema doesn't list is thereby not allowed.
 */
const closedObject = (title: string, properties: JsonObject, more: JsonObject = {}): JsonObject => ({
  type: 'object',
  title,
  properties,
  ...more,
  additionalProperties: false,
});

const propertiesOf = (controls: readonly ModelControl[]): JsonObject =>
  Object.fromEntries(controls.map((control) => [control.id, parameterControlSchema(control)]));

/**
 * Builds the schema that is both shown to the caller on `load` and used to validate what `apply`
 * gets, so a change here alters what is accepted as well as what is described. Products carry
 * facts about their modes and LoRAs; other kinds tell the model and where their values are kept in
 * the node.
 */
export function schemaFor(configuration: NodeParameterConfiguration): JsonObject {
  const { controls, kind, route, referenceInput } = configuration;
  const isProduct = kind === 'product';
  // A required control that has a default may be left out, so it isn't listed.
  const required = controls
    .filter((control) => control.required && control.default === undefined)
    .map(({ id }) => id);
  // Controls with a `nodeField` are listed by id with the field of the node that they belong to.
  const direct = controls.filter(({ nodeField }) => nodeField);
  const nodeBindings = withoutAbsent({
    controlsField: kind === 'audio' ? 'audioControls' : 'mediaControls',
    directFields: Object.fromEntries(direct.map((control) => [control.id, control.nodeField])),
    referenceInput,
  });
  // The audio properties are spread last and replace a control that has the same id.
  return closedObject(
    '生成参数',
    { ...propertiesOf(controls), ...(configuration.audioConfiguration && audioProperties(configuration)) },
    {
      ...(!isProduct && { nodeBindings }),
      required,
      ...(isProduct
        ? productFacts(configuration)
        : { model: { modelId: route.modelId, providerId: route.providerId } }),
    },
  );
}

function productFacts({ product, mode, selection }: NodeParameterConfiguration): JsonObject {
  if (!product || !mode) return {};
  // Modes tied to a media action are left out, except the current one; modes without such a tie
  // all stay.
  const modes = product.capabilityProfile.modes.filter(
    ({ id, mediaActionId }) => !mediaActionId || id === mode.id,
  );
  return {
    model: { productId: product.id, modeId: mode.id, modeLabel: mode.label },
    parameterPresets: modelProductParameterPresets(product, mode.id),
    generationModes: modes.map(({ id, label, operation, inputs }) => ({ id, label, operation, inputs })),
    loraSelection: {
      value: selection?.loras ?? [],
      options: (product.loras ?? []).map(({ id, label, availability }) => ({
        id,
        label,
        availability: availability?.status,
      })),
    },
  };
}

function audioProperties(configuration: NodeParameterConfiguration): JsonObject {
  const { voiceCatalog, promptProtocol, audioModelOptions = [], voiceAdjustmentFields } = configuration;
  // With no catalog there are no voices and `allowManual` is undefined, so a speaker voice could
  // only be the empty string.
  const { voices = [], allowManual } = voiceCatalog ?? {};
  const text = withoutAbsent({
    type: 'string',
    title: '音频正文或描述',
    maxLength: promptProtocol?.promptMaxLength,
  });
  // Each value has the shape of the `model` property itself, so a choice can be sent back as it
  // is.
  const choices = audioModelOptions.map(({ id, providerId, label, referenceAudio, voiceDesign }) => ({
    value: { providerId, modelId: id },
    label,
    referenceAudio,
    voiceDesign,
  }));
  const identity = { providerId: { type: 'string' }, modelId: { type: 'string' } };
  const model = closedObject('执行模型', identity, { required: ['providerId', 'modelId'], choices });
  // Properties that don't apply are undefined and dropped here, which makes the closed schema
  // refuse them. `speakerVoice` appears only if the configuration has that value: as free text up
  // to 240 characters where manual ids are allowed, otherwise as a list, such as `['', 'a']` for
  // one voice `a`.
  return withoutAbsent({
    text,
    model,
    referenceVoiceId: referenceVoiceSchema(configuration),
    speakerVoiceText: voiceCatalog?.referenceAudio
      ? { type: 'string', title: '参考录音原文', maxLength: MAX_VOICE_TEXT }
      : undefined,
    voiceAdjustment:
      voiceAdjustmentFields && closedObject('生成后声音调整', propertiesOf(voiceAdjustmentFields)),
    speakerVoice:
      'speakerVoice' in configuration.value
        ? {
            type: 'string',
            title: '当前模型声线',
            ...(allowManual ? { maxLength: MAX_VOICE_ID } : { enum: ['', ...voices.map(({ id }) => id)] }),
          }
        : undefined,
  });
}

/**
 * Gives one of three results: a model that takes reference audio gets a normal choice of
 * recording, a model that can't use the recording left in the node gets a way to clear it, and
 * otherwise there is no such property.
 */
function referenceVoiceSchema(configuration: NodeParameterConfiguration): JsonObject | undefined {
  const common = { type: 'string', maxLength: MAX_VOICE_ID };
  if (configuration.voiceCatalog?.referenceAudio) {
    const description =
      'Use the exact ID from model.voice_catalog for voice-library. Use an empty string to clear the selected recording and allow a connected audio input.';
    return { ...common, title: '参考音色库录音 ID', description };
  }
  if (!configuration.incompatibleReference) return undefined;
  const { incompatibleReferenceVoiceId } = configuration;
  const description =
    'Set an empty string to clear the stale recording, or switch to a model supporting reference audio and set the exact library recording ID in the same update.';
  // The id of the stale recording is told only if it's known.
  return withoutAbsent({
    ...common,
    title: '清除或重新绑定参考录音',
    description,
    incompatibleReferenceVoiceId,
  });
}
