// The controls of a Pro motion project: how older packages keep them, what is asked of the composition, and how its answer looks.
import { failure } from '../failure.ts';
import {
  isBoolean,
  isCount,
  isFiniteNumber,
  isNotNegative,
  isObject,
  isText,
  isTextUpTo,
  type JsonObject,
  objectOf,
  withoutAbsent,
} from '../json-values.ts';
import type { MotionFiles } from './motion-archive.ts';
import { isMotionIdentifier, type MotionProDocument, validateProDocument } from './pro-document.ts';

export const controlStatePath = 'work/.fabrio/pro-controls.json';

export type ProScalar = string | number | boolean;

/**
 * The three names together identify an entry. It holds a value, keys, or both.
 */
export interface ProControlStateEntry {
  instance: string;
  definition: string;
  parameter: string;
  value?: ProScalar;
  /**
   * In rising order of time, with no time used twice, as `checkedKeys` demands.
   */
  keys?: { time: number; value: ProScalar }[];
}

/**
 * A time may go with each kind of request.
 */
export type ProControlRequest = { time?: number } & (
  | { type: 'inspect' }
  | { type: 'migrate' }
  | { type: 'press'; control: string; button: number }
  | { type: 'change'; control: string; field: number; value: ProScalar }
);

export interface ProControlField {
  id: number;
  instance: string;
  parameter: string;
  label: string;
  /**
   * Decides what `value` may be: a number for `number`, true or false for `boolean`, and text for
   * the other kinds, `json` included.
   */
  kind: 'number' | 'text' | 'boolean' | 'color' | 'select' | 'json';
  value: ProScalar;
  readOnly: boolean;
  min?: number;
  max?: number;
  step?: number;
  options?: { label: string; value: string }[];
}

/**
 * Only groups contain further nodes, so the tree grows deeper through them alone.
 */
export type ProControlNode =
  | { type: 'text'; label: string }
  | { type: 'group'; label: string; open: boolean; children: ProControlNode[] }
  | { type: 'button'; id: number; label: string; disabled: boolean }
  | { type: 'field'; field: ProControlField };

export interface ProControlsResult {
  changed: boolean;
  panels: { id: string; label: string; children: ProControlNode[] }[];
  /**
   * Present exactly when `changed` is true.
   */
  document?: MotionProDocument;
  focus?: { instance: string; parameter: string };
}

const MAX_SCALAR_LENGTH = 16_000;
const MAX_LABEL_LENGTH = 300;
const MAX_ENTRIES = 2048;
const MAX_KEYS = 1000;
/**
 * Compared with the bytes of the member before they are decoded.
 */
const MAX_STATE_BYTES = 1024 * 1024;
const MAX_PANELS = 128;
/**
 * Counts the nodes of all panels together, not of each.
 */
const MAX_NODES = 2048;
/**
 * The list of a panel is level 0, so level 24 is the deepest that passes.
 */
const MAX_DEPTH = 24;
const MAX_OPTIONS = 300;
const KINDS = ['number', 'text', 'boolean', 'color', 'select', 'json'];

const isScalar = (value: unknown): value is ProScalar =>
  isBoolean(value) || isFiniteNumber(value) || isTextUpTo(value, MAX_SCALAR_LENGTH);
const isLabel = (value: unknown): value is string => isTextUpTo(value, MAX_LABEL_LENGTH);
/**
 * Written as a JSON list because names may contain any separator: `a/b` with `c` and `a` with
 * `b/c` would look alike if simply joined by a slash.
 */
export const proControlKey = (instance: string, definition: string, parameter: string): string =>
  JSON.stringify([instance, definition, parameter]);

/**
 * Of entries with the same key the last would win, but `validateProControlState` lets no key
 * appear twice.
 */
export const indexProControlState = (
  state: readonly ProControlStateEntry[],
): Map<string, ProControlStateEntry> =>
  new Map(state.map((entry) => [proControlKey(entry.instance, entry.definition, entry.parameter), entry]));

/**
 * A package without this member has an empty state. Broken UTF-8 or JSON throws the error of the
 * decoder or parser itself, not one of the failures named here.
 */
export function readProControlState(files: MotionFiles): ProControlStateEntry[] {
  const written = files.get(controlStatePath);
  if (!written) return [];
  if (written.length > MAX_STATE_BYTES) throw failure('motion_control_state_large');
  return validateProControlState(JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(written)));
}

/**
 * One bad entry refuses the whole state. The result is built anew from the known fields, so
 * anything else in an entry is dropped.
 */
export function validateProControlState(raw: unknown): ProControlStateEntry[] {
  if (!Array.isArray(raw) || raw.length > MAX_ENTRIES) throw failure('motion_control_state_invalid');
  const known = new Set<string>();
  return raw.map((entry) => {
    const { instance, definition, parameter, value, keys } = objectOf(entry);
    // Asks whether the field is there, not what it holds. An entry with `value: null` is therefore
    // judged by its value and refused, even if it has keys.
    const hasValue = isObject(entry) && Object.hasOwn(entry, 'value');
    const isNamed =
      isMotionIdentifier(instance) && isMotionIdentifier(definition) && isMotionIdentifier(parameter);
    // With a value, the value must be a scalar; without one, there must be a list of keys.
    if (!isNamed || !(hasValue ? isScalar(value) : Array.isArray(keys))) {
      throw failure('motion_control_value_invalid');
    }
    // Checked only after the names, so the key is made of proper identifiers.
    const key = proControlKey(instance, definition, parameter);
    if (known.has(key)) throw failure('motion_control_state_repeated');
    known.add(key);
    return {
      instance,
      definition,
      parameter,
      ...(hasValue && { value: value as ProScalar }),
      ...(keys !== undefined && { keys: checkedKeys(keys) }),
    };
  });
}

/**
 * Gives fresh copies with only `time` and `value`. An empty list is allowed.
 */
function checkedKeys(keys: unknown): { time: number; value: ProScalar }[] {
  // Below zero, so that a first key at 0 passes. Times 0, 0.5, 0.5 fail at the third, which is not
  // later than the second.
  let last = -1;
  // Remembers the last time between calls, so it must see each key once and in order, as `every`
  // does.
  const isNext = (key: unknown): key is { time: number; value: ProScalar } => {
    if (!isObject(key) || !isNotNegative(key.time) || key.time <= last || !isScalar(key.value)) return false;
    last = key.time;
    return true;
  };
  if (!Array.isArray(keys) || keys.length > MAX_KEYS || !keys.every(isNext)) {
    throw failure('motion_control_keys_invalid');
  }
  return keys.map(({ time, value }) => ({ time, value }));
}

/**
 * Answers with a new object that has only the fields of its kind, so further fields in the request
 * go no further.
 */
export function validateProControlRequest(request: unknown): ProControlRequest {
  const given = objectOf(request);
  const { time, type, control, button, field, value } = given;
  if (time !== undefined && !isNotNegative(time)) throw failure('motion_control_time_invalid');
  // An absent time is left out instead of being kept as undefined.
  const at = time === undefined ? {} : { time };
  if (type === 'inspect' || type === 'migrate') return { type, ...at };
  if (type === 'press' && isMotionIdentifier(control) && isCount(button))
    return { type, control, button, ...at };
  if (type === 'change' && isMotionIdentifier(control) && isCount(field) && isScalar(value)) {
    return { type, control, field, value, ...at };
  }
  // Reached by an unknown type and equally by a known one whose fields do not fit.
  throw failure('motion_control_request_invalid');
}

/**
 * Checks the answer and copies it piece by piece. Panels, groups and fields are rebuilt from known
 * fields, and a single bad node refuses everything.
 */
export function validateProControlsResult(raw: unknown): ProControlsResult {
  // Never returns, so it can stand where a value is expected, as after `??`.
  const refuse = (): never => {
    throw failure('motion_control_layout_invalid');
  };
  // Shared by all calls of `nodeList` below, which makes the limit hold for the whole answer.
  let nodes = 0;

  function nodeList(value: unknown, level: number): ProControlNode[] {
    if (!Array.isArray(value) || level > MAX_DEPTH) return refuse();
    return value.map((node) => {
      // Counted before the check: node 2048 passes and node 2049 is refused.
      nodes += 1;
      return nodes <= MAX_NODES && isObject(node) ? controlNode(node, level) : refuse();
    });
  }

  function controlNode(node: JsonObject, level: number): ProControlNode {
    const { type, label, open, id, disabled, children, field } = node;
    // Comes before the check of the label, since a field keeps its label inside `field` and not on
    // the node.
    if (type === 'field') return { type, field: controlField(field) ?? refuse() };
    if (!isLabel(label)) return refuse();
    if (type === 'text') return { type, label };
    // The level rises only here; `nodeList` refuses the children once it is above the limit.
    if (type === 'group' && isBoolean(open))
      return { type, label, open, children: nodeList(children, level + 1) };
    if (type === 'button' && isCount(id) && isBoolean(disabled)) return { type, id, label, disabled };
    return refuse();
  }

  if (
    !isObject(raw) ||
    !isBoolean(raw.changed) ||
    !Array.isArray(raw.panels) ||
    raw.panels.length > MAX_PANELS
  ) {
    return refuse();
  }
  const panels = raw.panels.map((panel) => {
    if (!isObject(panel) || !isMotionIdentifier(panel.id) || !isLabel(panel.label)) return refuse();
    return { id: panel.id, label: panel.label, children: nodeList(panel.children, 0) };
  });
  const { changed, focus } = raw;
  if (focus !== undefined && !isFocus(focus)) return refuse();
  // The document is checked and passed on only after a change. If `changed` is false, one that was
  // sent along is ignored.
  return {
    changed,
    panels,
    ...(changed && { document: validateProDocument(raw.document) }),
    ...(focus !== undefined && { focus: { instance: focus.instance, parameter: focus.parameter } }),
  };
}

const isFocus = (value: unknown): value is { instance: string; parameter: string } =>
  isObject(value) && isMotionIdentifier(value.instance) && isMotionIdentifier(value.parameter);

/**
 * Gives undefined for a bad field and leaves the refusal to the caller.
 */
function controlField(value: unknown): ProControlField | undefined {
  if (!isObject(value)) return undefined;
  const { id, instance, parameter, label, kind, value: held, readOnly, min, max, step, options } = value;
  // The check that goes with the kind. It is applied on top of `isScalar`, which also limits the
  // length of texts.
  const isHeld = kind === 'number' ? isFiniteNumber : kind === 'boolean' ? isBoolean : isText;
  const isSound =
    isCount(id) &&
    isMotionIdentifier(instance) &&
    isMotionIdentifier(parameter) &&
    isLabel(label) &&
    KINDS.includes(kind as string) &&
    isScalar(held) &&
    isHeld(held) &&
    isBoolean(readOnly) &&
    (options === undefined || areOptions(options));
  if (!isSound) return undefined;
  // Unlike the other fields, a limit or step that is not a finite number is dropped, and the field
  // itself stays valid.
  const number = (given: unknown) => (isFiniteNumber(given) ? given : undefined);
  return withoutAbsent({
    id,
    instance,
    parameter,
    label,
    kind: kind as ProControlField['kind'],
    value: held,
    readOnly,
    min: number(min),
    max: number(max),
    step: number(step),
    options: options?.map((option) => ({ label: option.label, value: option.value })),
  }) as ProControlField;
}

/**
 * The value of an option is held to the rules of an identifier, so it cannot be empty; its label
 * follows those of a label.
 */
const areOptions = (value: unknown): value is { label: string; value: string }[] =>
  Array.isArray(value) &&
  value.length <= MAX_OPTIONS &&
  value.every((option) => isObject(option) && isLabel(option.label) && isMotionIdentifier(option.value));
