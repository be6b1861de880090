// The nodes of the running ComfyUI, as a person can put them on the canvas.
import {
  type ComfyNativePorts,
  comfyNativeInputSpecs,
  projectComfyNativePorts,
} from '../../../config/canvas-model/kinds/comfy-native-node.ts';
import {
  isFiniteNumber,
  isNonEmptyText,
  isObject,
  type JsonObject,
  objectOf,
  textOf,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';

export interface ComfyNodeField {
  readonly name: string;
  /** "COMBO" for a list of choices. */
  readonly kind: string;
  readonly required: boolean;
  readonly widget: boolean;
  readonly choices?: readonly unknown[];
  readonly defaultValue?: unknown;
  readonly description?: string;
  readonly multiline?: true;
  readonly min?: number;
  readonly max?: number;
  readonly step?: number;
}

export interface ComfyNodeCatalogEntry {
  readonly className: string;
  readonly label: string;
  readonly category: string;
  readonly description: string;
  readonly outputNode: boolean;
  readonly fields: readonly ComfyNodeField[];
  readonly ports: ComfyNativePorts;
  readonly outputs: ComfyNativePorts['outputs'];
}

/**
 * Turns ComfyUI's object info, keyed by class name, into a sorted list. Entries whose definition
 * is not an object are dropped, so one malformed node doesn't cost the others.
 */
export function comfyNodeCatalog(objectInfo: unknown): ComfyNodeCatalogEntry[] {
  const { compare } = new Intl.Collator();
  // Sorting by category and label together keeps the nodes of one category next to each other,
  // such as "image/Blur" before "image/Crop".
  const place = ({ category, label }: ComfyNodeCatalogEntry) => `${category}/${label}`;
  return Object.entries(objectOf(objectInfo))
    .filter(([, definition]) => isObject(definition))
    .map(([className, definition]) => entryOf(className, definition as JsonObject))
    .sort((one, other) => compare(place(one), place(other)));
}

function entryOf(className: string, definition: JsonObject): ComfyNodeCatalogEntry {
  const ports = projectComfyNativePorts(definition);
  return {
    className,
    label: textOf(definition.display_name) || className,
    category: textOf(definition.category),
    description: textOf(definition.description),
    outputNode: definition.output_node === true,
    fields: comfyNativeInputSpecs(definition).map(fieldOf),
    ports,
    outputs: ports.outputs,
  };
}

function fieldOf(spec: ReturnType<typeof comfyNativeInputSpecs>[number]): ComfyNodeField {
  const { name, kind, required, widget, choices, options } = spec;
  // A bound or step that isn't a finite number counts as not declared, so it never reaches the
  // number box.
  const number = (value: unknown) => (isFiniteNumber(value) ? value : undefined);
  // `multiline` is either true or left out, never false, as its type demands.
  const more = withoutAbsent({
    choices,
    defaultValue: options.default,
    description: isNonEmptyText(options.tooltip) ? options.tooltip : undefined,
    multiline: options.multiline === true || undefined,
    min: number(options.min),
    max: number(options.max),
    step: number(options.step),
  });
  return { name, kind, required, widget, ...more };
}

/**
 * Works out the inputs a node starts with and which of them still need attention. `missing` holds
 * required inputs without a value and also inputs whose value is not among the choices, whether
 * required or not.
 */
export function comfyNodeInputValues(
  { fields, outputNode }: Pick<ComfyNodeCatalogEntry, 'fields' | 'outputNode'>,
  given: JsonObject = {},
): { inputs: JsonObject; missing: string[]; independentlyRunnable: boolean } {
  const inputs: JsonObject = {};
  const missing: string[] = [];
  for (const { name, required, choices, defaultValue } of fields) {
    // A name present in `given` wins even if it holds undefined, so an input that was cleared on
    // purpose does not fall back to its default. Otherwise the declared default applies, then the
    // first choice: choices ["a", "b"] without a default give "a".
    const value = Object.hasOwn(given, name) ? given[name] : (defaultValue ?? choices?.[0]);
    const isOffered = value === undefined || !choices || choices.includes(value);
    // A value that is not offered is still kept in `inputs`, so the caller can show what was set
    // while the name is reported as missing.
    if (value !== undefined) inputs[name] = value;
    if (value === undefined ? required : !isOffered) missing.push(name);
  }
  // Only an output node can run on its own, and only once nothing is missing.
  return { inputs, missing, independentlyRunnable: outputNode && missing.length === 0 };
}
