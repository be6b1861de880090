import { isRunningInput } from '../../../../config/contracts/comfy/running-inputs.ts';
import { isNonBlank, type JsonObject, objectOf } from '../../../../config/contracts/json-values.ts';
import type { ModelControl } from '../../../../config/contracts/models/model-controls.ts';

/** Of inputs that no model declares, but a workflow has. */
export const OF_WORKFLOW = /^p[0-9a-f]{40}(?:_secret)?$/;

/** The settings of a user's own workflow that run what they are told, where that isn't what he has written into it. */
export const changedRunningValues = (controls: readonly ModelControl[], values: JsonObject): string[] =>
  controls
    .filter(({ type, label, choices }) => type === 'string' && !choices && isRunningInput(label))
    .filter(
      ({ id, default: usual }) => OF_WORKFLOW.test(id) && isNonBlank(values[id]) && values[id] !== usual,
    )
    .map(({ label }) => label);

/** The same by what is told of the settings of a card. */
export const runningValuesBySchema = (schema: unknown, values: JsonObject): string[] =>
  changedRunningValues(
    Object.entries(objectOf(objectOf(schema).properties)).map(([id, property]) => {
      const { type, title: label, enum: choices, default: usual } = objectOf(property);
      return { id, type, label, choices, default: usual } as unknown as ModelControl;
    }),
    values,
  );

/** Whether data of a card bring a text to a node of a workflow, of which nobody can tell there what it does. */
export const bringsWorkflowText = (data: JsonObject, stored: JsonObject = {}): boolean =>
  ['mediaControls', 'audioControls'].some((field) =>
    Object.entries(objectOf(data[field])).some(
      ([id, value]) => OF_WORKFLOW.test(id) && isNonBlank(value) && value !== objectOf(stored[field])[id],
    ),
  );
