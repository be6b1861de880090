// What a tool asks for in several settings, where the workflow of a model reads it as one text.
import { panoramaProjectionState } from '../../../config/contracts/comfy/compiler/panorama-state.ts';
import { type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { SOURCE_VIEW } from '../../../config/contracts/models/image-action-capabilities.ts';
import type { ControlValues } from '../../../config/contracts/models/model-controls.ts';
import { modelProductBaseTemplate } from '../../../config/contracts/models/template-binding.ts';
import type { NodeModelProduct } from '../generation-model-option.ts';

interface TextOfSettings {
  /** The control that takes the text. */
  readonly id: string;
  /**
   * Names of the settings that belong to this text. One of them being present is enough to build
   * the text anew over a given one.
   */
  readonly fields: readonly string[];
  /**
   * A function, so that the text is built only once it is known to be used.
   */
  text(): string;
}

const CAMERA = ['angle', 'verticalAngle', 'shotSize'];

/** Whoever sends the text himself, and nothing of the tool's settings, is taken at his word. */
export function withActionParameters(
  { executionProfile }: Pick<NodeModelProduct, 'executionProfile'>,
  modeId: string,
  actionId: string | undefined,
  settings: JsonObject,
  given: ControlValues,
): ControlValues {
  const { binding = {} } = modelProductBaseTemplate(executionProfile, modeId);
  const wanted = textOfAction(binding, actionId, settings);
  // Without an action that builds a text, or without the id of a control to take it, the given
  // values are returned as the same object.
  if (!wanted?.id) return given;
  const { id, fields, text } = wanted;
  // A given text stays only while none of its settings are sent. With a given text and settings of
  // {} it is kept; with { angle: 30 } it is replaced.
  const isAsked = given[id] === undefined || fields.some((field) => settings[field] !== undefined);
  return isAsked ? { ...given, [id]: text() } : given;
}

function textOfAction(
  binding: JsonObject,
  actionId: string | undefined,
  settings: JsonObject,
): TextOfSettings | undefined {
  if (actionId === 'image.panorama') {
    const { sourceParameterId, sourceControls } = objectOf(
      objectOf(binding.mediaActionCapabilities)[actionId],
    );
    const text = () => panoramaProjectionState(settings, sourceControls);
    return { id: textOf(sourceParameterId), fields: SOURCE_VIEW, text };
  }
  if (actionId !== 'image.multi-angle') return undefined;
  // Defaults stand in for undefined only. { angle: 30 } becomes
  // {"horizontal":30,"vertical":0,"shotSize":"medium"}.
  const { angle = 0, verticalAngle = 0, shotSize = 'medium' } = settings;
  const text = () => JSON.stringify({ horizontal: angle, vertical: verticalAngle, shotSize });
  return { id: textOf(binding.cameraParameterId), fields: CAMERA, text };
}
