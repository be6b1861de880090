// What a tool asks for in several settings, where the workflow of a model reads it as one text.
import { panoramaProjectionState } from '../../../config/contracts/comfy/compiler/panorama-state.ts';
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { ControlValues } from '../../../config/contracts/models/model-controls.ts';
import { modelProductBaseTemplate } from '../../../config/contracts/models/template-binding.ts';
import type { NodeModelProduct } from '../../model-routes/generation-model-option.ts';

type Data = Readonly<Record<string, unknown>>;

const PANORAMA = 'image.panorama';
const SOURCE_VIEW = ['sourceHorizontalFov', 'sourceYaw', 'sourcePitch'];

/** Whoever sends the text himself, and nothing of the tool's settings, is taken at his word. */
export function withActionParameters(
  { executionProfile }: Pick<NodeModelProduct, 'executionProfile'>,
  modeId: string,
  actionId: string | undefined,
  settings: Data,
  given: ControlValues,
): ControlValues {
  if (actionId !== PANORAMA) return given;
  const { binding } = modelProductBaseTemplate(executionProfile, modeId);
  const { sourceParameterId, sourceControls } = objectOf(
    objectOf(binding?.mediaActionCapabilities)[actionId],
  );
  const id = textOf(sourceParameterId);
  const isAsked = given[id] === undefined || SOURCE_VIEW.some((field) => settings[field] !== undefined);
  return id && isAsked ? { ...given, [id]: panoramaProjectionState(settings, sourceControls) } : given;
}
