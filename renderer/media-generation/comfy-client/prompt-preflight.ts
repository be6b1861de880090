// Whether a ComfyUI knows the nodes of a prompt, and has what they name.
import { comfyInputChoices } from '../../../config/contracts/comfy/comfy-input-constraints.ts';
import { isObject, objectOf } from '../../../config/contracts/json-values.ts';

export interface PromptPreflight {
  readonly valid: boolean;
  readonly errors: readonly string[];
  readonly nodeCount: number;
}

/** A picture that was only just uploaded is in no list yet. */
const OPEN_CLASS = 'LoadImage';

export function checkPrompt(
  prompt: Record<string, unknown>,
  catalogue: Record<string, unknown>,
): PromptPreflight {
  const nodes = Object.entries(prompt);
  const errors = nodes.flatMap(([id, node]) => nodeProblems(id, objectOf(node), catalogue));
  return { valid: errors.length === 0, errors, nodeCount: nodes.length };
}

function nodeProblems(
  id: string,
  { class_type: type, inputs }: Record<string, unknown>,
  catalogue: Record<string, unknown>,
): string[] {
  if (typeof type !== 'string' || !isObject(catalogue[type])) {
    return [`节点 ${id} 的 class_type ${type || '(missing)'} 不存在于当前 ComfyUI`];
  }
  const values = objectOf(inputs);
  const required = Object.entries(objectOf(objectOf(objectOf(catalogue[type]).input).required));
  const missing = required
    .filter(([name]) => values[name] === undefined || values[name] === null)
    .map(([name]) => `节点 ${id}（${type}）缺少 required 输入 ${name}`);
  if (type === OPEN_CLASS) return missing;
  const unknown = required.flatMap(([name, field]) => {
    const value = values[name];
    const choices = comfyInputChoices(field)?.filter((choice) => typeof choice === 'string');
    return typeof value !== 'string' || !choices || choices.includes(value)
      ? []
      : [`节点 ${id}（${type}）输入 ${name} 的值 ${value} 未安装或不受当前 ComfyUI 支持`];
  });
  return [...missing, ...unknown];
}
