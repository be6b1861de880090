// The LoRAs that a person chose for a product, checked one by one.
import { failure } from '../failure.ts';
import { isObject, type JsonObject } from '../json-values.ts';
import { type ControlValue, type ControlValues, controlValue } from './model-controls.ts';
import type { ModelLora, ModelProductConfiguration } from './model-product.ts';
import { isSelectable } from './parameter-intent.ts';

export interface ResolvedLora {
  readonly id: string;
  readonly artifactId: string;
  /** By strength control, in the order of their declaration. */
  readonly strengths: ControlValues;
}

/** What a LoRA's compatibility is held against. */
export interface LoraTarget {
  readonly productId: string;
  readonly executionProfileId: string;
}

const MAX_LORAS = 64;

/** A LoRA fits what it names; one that names nothing fits nothing. */
export function loraFits(
  { compatibility: { productIds, executionProfileIds } }: Pick<ModelLora, 'compatibility'>,
  { productId, executionProfileId }: LoraTarget,
): boolean {
  // Both lists must agree when both are given. An absent list sets no limit, but an empty one
  // beside a filled one matches nothing: productIds ["a"] with executionProfileIds [] fits no
  // target.
  return (
    Boolean(productIds?.length || executionProfileIds?.length) &&
    (productIds?.includes(productId) ?? true) &&
    (executionProfileIds?.includes(executionProfileId) ?? true)
  );
}

/**
 * Answers the enabled choices in the order given, or throws at the first one that is wrong.
 */
export function resolveModelProductLoras(
  { loras }: Pick<ModelProductConfiguration, 'loras'>,
  product: { readonly id: string },
  execution: { readonly id: string },
  choices: unknown,
): ResolvedLora[] {
  if (!Array.isArray(choices) || choices.length > MAX_LORAS) throw failure('MODEL_LORA_SELECTION_INVALID');
  const seen = new Set<string>();
  const resolved: ResolvedLora[] = [];
  for (const choice of choices) {
    if (!isChoice(choice) || seen.has(choice.id)) throw failure('MODEL_LORA_SELECTION_INVALID');
    const { id, enabled = true, strengths } = choice;
    // The id is noted before the enabled check, so a second entry with the same id is refused even
    // when the first is switched off. A disabled choice is skipped before its LoRA is looked up,
    // so it may name one that no longer exists.
    seen.add(id);
    if (!enabled) continue;
    const lora = loras.find((each) => each.id === id);
    if (!lora) throw failure('MODEL_LORA_UNKNOWN', { field: id });
    if (!loraFits(lora, { productId: product.id, executionProfileId: execution.id })) {
      throw failure('MODEL_LORA_INCOMPATIBLE', { field: id });
    }
    resolved.push({ id, artifactId: lora.artifactId, strengths: strengthsOf(lora, strengths ?? {}) });
  }
  return resolved;
}

const isChoice = (value: unknown): value is { id: string; enabled?: boolean; strengths?: unknown } =>
  isObject(value) &&
  typeof value.id === 'string' &&
  (value.enabled === undefined || typeof value.enabled === 'boolean');

function strengthsOf({ id, strengthControls }: ModelLora, given: unknown): ControlValues {
  if (!isObject(given)) throw failure('MODEL_LORA_STRENGTH_INVALID', { field: id });
  // Unknown keys are refused before any value is resolved, and the error names the first of them.
  const unknown = Object.keys(given).find((key) => !strengthControls.some((control) => control.id === key));
  if (unknown !== undefined) throw failure('MODEL_LORA_STRENGTH_UNKNOWN', { field: unknown });
  return Object.fromEntries(
    strengthControls.map((control): [string, ControlValue] => {
      // A strength counts only where its control is selectable; for other controls the given value
      // is passed over without an error and the default is used. A given null also falls back to
      // the default, and with no default the control is reported as required.
      const own =
        isSelectable(control) && Object.hasOwn(given, control.id)
          ? (given as JsonObject)[control.id]
          : undefined;
      const value = own ?? control.default;
      if (value === undefined) throw failure('MODEL_LORA_STRENGTH_REQUIRED', { field: control.id });
      return [control.id, controlValue(control, value)];
    }),
  );
}
