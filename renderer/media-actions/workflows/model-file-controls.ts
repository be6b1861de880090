// Which of his own models a shipped workflow runs on is up to the user: ComfyUI tells what there is.
import {
  comfyInputChoices,
  comfyInputField,
  type NodeCatalogue,
} from '../../../config/contracts/comfy/comfy-input-constraints.ts';
import type { ComfyInputValue } from '../../../config/contracts/comfy/comfy-run.ts';
import { makesPictures, openModelInputs } from '../../../config/contracts/comfy/open-model-file.ts';
import type { ComfyPromptGraph } from '../../../config/contracts/comfy/prompt-graph.ts';
import { isTextUpTo, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { MAX_CHOICES } from '../../../config/contracts/models/declared-controls.ts';
import { type WorkflowControl, workflowControlKey } from './workflow-bindings.ts';

/**
 * Longer names are left out rather than shortened, because the name is also the value sent back as
 * the choice.
 */
const MAX_NAME = 80;

/**
 * Makes one select for each open model input that has usable names. An input without any gets no
 * control, so no empty list is shown.
 */
export function modelFileControls(graph: ComfyPromptGraph, objectInfo: unknown): WorkflowControl[] {
  return openModelInputs(graph).flatMap(({ node_id, parameter, class_type }) => {
    const field = comfyInputField(objectOf(objectInfo) as NodeCatalogue, class_type, parameter);
    // Filtering comes before the cut, so unusable names don't take up places among the
    // `MAX_CHOICES`.
    const names = (comfyInputChoices(field) ?? [])
      .filter((name): name is string => name !== '' && isTextUpTo(name, MAX_NAME))
      .slice(0, MAX_CHOICES);
    // Searched in the shortened list, so a default is always one of the options. If no name
    // qualifies, the control has no default.
    const usual = names.find(makesPictures);
    if (names.length === 0) return [];
    const control = {
      key: workflowControlKey(node_id, class_type, parameter),
      label: '模型文件',
      type: 'select' as const,
      presentation: 'primary' as const,
      options: names.map((name) => ({ value: name, label: name })),
      ...(usual && { default: usual }),
    };
    return [{ node_id, parameter, control }];
  });
}

/** What was chosen, and the other settings of the node. */
export function chosenModelFiles(
  graph: ComfyPromptGraph,
  settings: JsonObject = {},
): { values: ComfyInputValue[]; others: JsonObject } {
  // A copy, since the keys found below are deleted from it and the caller's settings must stay
  // whole.
  const others = { ...settings };
  const values = openModelInputs(graph).flatMap(({ node_id, parameter, class_type }) => {
    // Must be built exactly as in `modelFileControls`, or the choice is not found and stays among
    // the other settings.
    const key = workflowControlKey(node_id, class_type, parameter);
    const value = others[key];
    delete others[key];
    // An input nobody chose for gives no entry, which leaves the graph's own value to stand.
    return value === undefined ? [] : [{ node_id, parameter, value }];
  });
  return { values, others };
}
