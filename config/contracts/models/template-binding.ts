// Which reviewed workflow runs a mode of a product. A mode may use another mode's; a variant takes its place while one
// control has a given value. Only what is declared decides.
import { isNonEmptyText, isObject, type JsonObject, withoutAbsent } from '../json-values.ts';
import { type ControlValues, isControlValue } from './model-controls.ts';
import type {
  CapabilityProfile,
  ExecutionProfile,
  TemplateBinding,
  TemplateVariant,
} from './model-product.ts';

/**
 * Where a mode ends after at most one step of reuse.
 */
export interface BaseTemplate {
  /** The mode whose template serves the one that was asked for. */
  readonly templateMode: string;
  /**
   * Left out if the template mode has no entry of its own.
   */
  readonly binding?: TemplateBinding;
}

export interface SelectedTemplate {
  /**
   * The defaults of the execution with the chosen binding laid over them.
   */
  readonly binding: TemplateBinding;
  /**
   * Null when the base binding runs, without a variant.
   */
  readonly variantId: string | null;
}

export interface ModeSelection {
  readonly modeId: string;
  readonly parameters?: ControlValues;
}

/**
 * Just the fields that selection reads, so a caller needs no full execution profile.
 */
type Templates = Pick<ExecutionProfile, 'templateBindings' | 'templateVariants' | 'bindingDefaults'>;

/**
 * Reuse is followed once. If b reuses a and a reuses c, then b gets the binding of a, not that of
 * c. The mode's name is answered even when no binding is found, and it is the caller who decides
 * whether that is an error.
 */
export function modelProductBaseTemplate(execution: Templates | undefined, modeId: string): BaseTemplate {
  const bindings = execution?.templateBindings;
  const templateMode = own(bindings, modeId)?.reuseMode || modeId;
  const binding = own(bindings, templateMode);
  return { templateMode, ...(binding && { binding }) };
}

export function selectModelProductTemplate(
  execution: Templates,
  { modeId, parameters = {} }: ModeSelection,
): SelectedTemplate {
  const { templateMode, binding: base } = modelProductBaseTemplate(execution, modeId);
  if (!base || !hasWorkflow(base)) throw new Error('MODEL_EXECUTION_MODE_NOT_CONNECTED');
  // The variants belong to the template mode, not to the mode asked for: a mode that reuses
  // another also takes over its variants.
  const variants: unknown = own(execution.templateVariants, templateMode) || [];
  if (!Array.isArray(variants)) throw new Error('MODEL_EXECUTION_VARIANTS_INVALID');
  // The whole list is judged before any value is compared, so a broken variant fails every run of
  // the mode and not just the one that would choose it. The ids are read with care because an
  // entry may still be null here.
  if (
    new Set(variants.map((variant) => variant?.id)).size !== variants.length ||
    !variants.every(isVariant)
  ) {
    throw new Error('MODEL_EXECUTION_VARIANT_INVALID');
  }
  // An exact comparison without conversion: 2 and '2' differ. A control without a value of its own
  // in the parameters is read as undefined.
  const matching = variants.filter(({ when }) => own(parameters, when.controlId) === when.equals);
  if (matching.length > 1) throw new Error('MODEL_EXECUTION_VARIANT_AMBIGUOUS');
  const [variant] = matching;
  // Fields of the base that the variant doesn't repeat are lost, for only the defaults lie beneath
  // it. With the default x 0, a base x of 1 and a variant without x, the result has x 0.
  return {
    binding: { ...execution.bindingDefaults, ...(variant?.binding ?? base) },
    variantId: variant?.id ?? null,
  };
}

/** The template that a run would use, for a look at a mode: no value is required or checked. */
export function selectModelProductInspectionTemplate(
  execution: Templates,
  capability: CapabilityProfile,
  { modeId, parameters = {} }: ModeSelection,
): SelectedTemplate | undefined {
  const mode = capability.modes.find(({ id }) => id === modeId);
  // A mode without an entry of its own has nothing to show. Past this point a faulty declaration
  // throws just as it does for a run.
  if (!mode || !own(execution.templateBindings, modeId)) return undefined;
  // The mode's controls come last, so for an id declared in both places the mode's control wins
  // when the pairs become an object.
  const values = [...capability.controls, ...mode.controls].map((control): [string, unknown] => {
    // A configured control ignores what the caller passes and shows its default. For the others
    // only null or undefined falls back to it, so a given false or 0 is kept.
    const given = control.valueSource === 'configuration' ? undefined : own(parameters, control.id);
    return [control.id, given ?? control.default];
  });
  const chosen = withoutAbsent(Object.fromEntries(values));
  return selectModelProductTemplate(execution, { modeId, parameters: chosen as ControlValues });
}

/** The weights that a template loads, each pair of role and artifact once. */
export function modelProductTemplateArtifactDependencies(
  binding: TemplateBinding | undefined,
): { role: string; artifactId: string }[] {
  const entries: readonly unknown[] = Array.isArray(binding?.artifactBindings)
    ? binding.artifactBindings
    : [];
  const found = new Map<string, { role: string; artifactId: string }>();
  for (const entry of entries) {
    // Entries that name no artifact are passed over without an error.
    if (!isObject(entry) || !Object.hasOwn(entry, 'artifactId')) continue;
    const dependency = { role: entry.role as string, artifactId: entry.artifactId as string };
    // Written as JSON, the two parts can't run together: 'a' with 'bc' and 'ab' with 'c' stay
    // different keys.
    const key = JSON.stringify([dependency.role, dependency.artifactId]);
    if (!found.has(key)) found.set(key, dependency);
  }
  return [...found.values()];
}

/**
 * Gathers the defaults, the modes' bindings and those of all variants, whether or not a run could
 * choose them. Unlike selection it never throws on a malformed variant but leaves out what is no
 * object. Repeated bindings stay in the list.
 */
export function modelProductTemplateBindings(execution: Templates): TemplateBinding[] {
  const variants = Object.values(execution.templateVariants ?? {}).flatMap((list) =>
    Array.isArray(list)
      ? list.map((variant: unknown) => (isObject(variant) ? variant.binding : undefined))
      : [],
  );
  const all: readonly unknown[] = [
    execution.bindingDefaults,
    ...Object.values(execution.templateBindings ?? {}),
    ...variants,
  ];
  return all.filter((binding): binding is TemplateBinding => isObject(binding));
}

/**
 * Keys come from data, so inherited names such as 'toString' must count as absent.
 */
const own = <Value>(
  record: Readonly<Record<string, Value>> | null | undefined,
  key: string,
): Value | undefined => (record && Object.hasOwn(record, key) ? record[key] : undefined);

const hasWorkflow = (binding: unknown): boolean => isObject(binding) && isNonEmptyText(binding.workflowId);

function isVariant(value: unknown): value is TemplateVariant {
  if (!isObject(value) || !isNonEmptyText(value.id) || !hasWorkflow(value.binding)) return false;
  const { when } = value;
  return (
    isObject(when) && typeof when.controlId === 'string' && isControlValue(own(when as JsonObject, 'equals'))
  );
}
