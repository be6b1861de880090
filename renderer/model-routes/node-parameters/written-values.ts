// What new settings change in the data of a node. Where the card of the node writes the same, both write it alike.
import { failure } from '../../../config/contracts/failure.ts';
import { equalJson, type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { VoiceLibraryEntry } from '../../../config/contracts/media/voice-library.ts';
import type { ControlValue, ModelControl } from '../../../config/contracts/models/model-controls.ts';
import { type NodeData, readNodeData, type Stored } from '../../../config/contracts/node-data/node-data.ts';
import { ratioAskedFor } from '../../../config/contracts/values/aspect-ratio.ts';
import { transcriptTextPatch } from '../../media-actions/inputs/transcripts.ts';
import { withParameter } from '../../media-actions/products/product-parameters.ts';
import { applyVoiceReferenceSource, voiceReferenceSource } from '../../voices/voice-reference-source.ts';
import { wishedLengthPatch } from '../capabilities/wished-length.ts';
import { mediaRouteFromOption } from '../media-routes.ts';
import type { NodeParameterConfiguration } from './node-parameters.ts';

/**
 * Only these are checked: what a result has left in the node may be none of its model's values. Where a node holds no ratio its model
 * chooses one, whichever is shown: so the first of them is a change, too.
 */
export function changedValues(
  { value, selection }: NodeParameterConfiguration,
  values: JsonObject,
  data: Stored<NodeData>,
): JsonObject {
  // With neither a selection nor a ratio in the node, a given '16:9' is kept even if '16:9' is
  // what is shown. Any other value equal to the shown one is dropped.
  const isChosen = selection !== undefined || ratioAskedFor(data) !== '';
  const isChange = ([id, given]: [string, unknown]) =>
    !equalJson(given, value[id]) || (id === 'aspectRatio' && !isChosen);
  return Object.fromEntries(Object.entries(values).filter(isChange));
}

/**
 * Applies the values in two passes: first those that belong to a control, then, for audio only,
 * the fields that have a meaning of their own. Each step builds on the data of the step before,
 * and `before` itself is not altered.
 */
export function writtenNodeData(
  before: Stored<NodeData>,
  configuration: NodeParameterConfiguration,
  values: JsonObject,
  voices: readonly VoiceLibraryEntry[],
): Stored<NodeData> {
  const changed = (id: string) => id in values;
  // The controls set the order of writing, not the order in which the values were given. A value
  // without a control is passed over in this pass.
  const controls = configuration.controls.filter((control) => changed(control.id));
  let { selection } = configuration;
  let data = before;
  for (const control of controls) {
    const value = values[control.id] as ControlValue;
    // With a product selected, each patch returns a new selection that the next control has to
    // start from. If every control began at the old one, the last patch would undo the earlier
    // changes.
    if (selection) {
      const patch = withParameter(selection, control, value);
      selection = patch.mediaProductSelection as typeof selection;
      data = { ...data, ...patch };
    } else data = { ...data, ...ownField(data, configuration, control, value) };
  }
  if (!configuration.audioConfiguration) return data;

  if (changed('text')) data = { ...data, ...transcriptTextPatch(readNodeData(data), textOf(values.text)) };
  if (changed('voiceAdjustment')) data = { ...data, voiceAdjustment: values.voiceAdjustment };
  if (changed('speakerVoice')) data = { ...data, speakerVoice: values.speakerVoice };
  if (changed('model')) data = { ...data, ...routeOf(configuration, objectOf(values.model)) };
  if (changed('referenceVoiceId'))
    data = { ...data, ...recordingOf(textOf(values.referenceVoiceId), voices) };
  // Comes after the recording, whose own reference text was written just above: a text given along
  // with it wins. The data is read anew so that the source found is that of the new recording.
  if (changed('speakerVoiceText')) {
    const { speakerVoiceText } = values;
    const known = readNodeData(data);
    const source = voiceReferenceSource(known);
    data = { ...data, ...applyVoiceReferenceSource(known, source, { speakerVoiceText }) };
  }
  return data;
}

/**
 * For nodes without a product selection. A control with a field of its own writes there; the
 * others are merged into a shared object, so that changing one keeps its neighbours. A control
 * `steps` of a picture node set to 20 turns `mediaControls` { seed: 1 } into { seed: 1, steps: 20
 * }.
 */
function ownField(
  data: Stored<NodeData>,
  { kind }: NodeParameterConfiguration,
  { id, nodeField }: ModelControl,
  value: ControlValue,
): JsonObject {
  // A size in pixels would win over the ratio.
  if (nodeField === 'aspectRatio') {
    return { aspectRatio: value, ratio: value, width: undefined, height: undefined };
  }
  // The duration of audio is left to the next line, which writes it to its field as it is.
  if (nodeField === 'duration' && kind !== 'audio') return wishedLengthPatch(value);
  if (nodeField) return { [nodeField]: value };
  const field = kind === 'audio' ? 'audioControls' : 'mediaControls';
  return { [field]: { ...objectOf(data[field]), [id]: value } };
}

/**
 * The id alone does not settle the route: the provider has to match too. A model that is no longer
 * among the options fails instead of leaving the old route in place.
 */
function routeOf({ audioModelOptions = [] }: NodeParameterConfiguration, model: JsonObject): JsonObject {
  const option = audioModelOptions.find(
    ({ id, providerId }) => id === model.modelId && providerId === model.providerId,
  );
  if (!option) throw failure('node_model_gone');
  return { mediaRoute: mediaRouteFromOption(option) };
}

/** Without a recording the sounds that are connected count again. */
function recordingOf(id: string, voices: readonly VoiceLibraryEntry[]): JsonObject {
  // The undefined entries are needed: spread over the data they overwrite an earlier path and
  // text, which would otherwise stay behind when the new recording has no text.
  const nothing = { speakerVoice: '', speakerVoicePath: undefined, speakerVoiceText: undefined };
  if (id === '') return nothing;
  const voice = voices.find((entry) => entry.id === id) as (VoiceLibraryEntry & JsonObject) | undefined;
  if (!voice) throw failure('node_recording_gone');
  return {
    ...nothing,
    voiceGenerationMode: 'clone',
    speakerVoicePath: voice.filePath,
    ...(textOf(voice.referenceText) && { speakerVoiceText: voice.referenceText }),
  };
}
