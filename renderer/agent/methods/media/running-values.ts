import { isRunningInput } from '../../../../config/contracts/comfy/running-inputs.ts';
import { isNonBlank, type JsonObject } from '../../../../config/contracts/json-values.ts';
import type { ModelControl } from '../../../../config/contracts/models/model-controls.ts';

/** Of inputs that no model declares, but a workflow has. */
export const OF_WORKFLOW = /^p[0-9a-f]{40}$/;

/** The settings of a user's own workflow that run what they are told, where that isn't what he has written into it. */
export const changedRunningValues = (controls: readonly ModelControl[], values: JsonObject): string[] =>
  controls
    .filter(({ type, label, choices }) => type === 'string' && !choices && isRunningInput(label))
    .filter(
      ({ id, default: usual }) => OF_WORKFLOW.test(id) && isNonBlank(values[id]) && values[id] !== usual,
    )
    .map(({ label }) => label);
