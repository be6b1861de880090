// Writes the components of a composition into its document, from where they can be edited.
import { isObject, pick } from '../../../config/contracts/json-values.ts';
import { proControlKey } from '../../../config/contracts/motion/pro-controls.ts';
import type { MotionInstance, MotionProDocument } from '../../../config/contracts/motion/pro-document.ts';
import type { MotionGeometry } from '../../../config/contracts/motion/render-geometry.ts';
import {
  type ComponentReference,
  type InstanceBinding,
  isComponentParameter,
  type ParameterSetting,
} from '../instances/component-definition.ts';
import { bindInstance, childBindings } from '../instances/instance-binding.ts';
import { type ControlValues, keptAnimation, staticValue } from '../instances/parameter-sampling.ts';
import { trackOf } from './keyframe-tracks.ts';

type Instances = MotionProDocument['instances'];

const MAX_DEPTH = 32;
const MAX_INSTANCES = 512;

/** With all that it holds. Answers the name under which it is kept. */
export function saveInstanceTree(
  binding: InstanceBinding,
  instances: Instances,
  controlValues: ControlValues,
  depth = 1,
): string {
  const { definition, $instance, start = 0, duration, offset } = binding;
  if (!definition.id || depth > MAX_DEPTH || Object.keys(instances).length >= MAX_INSTANCES) {
    throw new Error('Pro 工程的组件实例无法保存。');
  }
  // Places in the tree change with its lists, and one may be the name of another component by now.
  const id = Object.hasOwn(instances, $instance) ? crypto.randomUUID() : $instance;
  const timing = {
    start,
    ...(duration !== undefined && { duration }),
    ...(offset !== undefined && { offset }),
  };
  const stored: MotionInstance = { componentId: definition.id, values: {}, tracks: {}, timing };
  instances[id] = stored;
  // What the source gave it besides its parameters is part of the picture as well.
  for (const [name, value] of Object.entries(binding.props)) keepValue(stored, name, value);
  for (const [name, setting] of Object.entries(definition.parameters)) {
    if (isComponentParameter(setting)) {
      const children = childBindings(binding, name, setting).map((child) => {
        const reference = saveInstanceTree(child, instances, controlValues, depth + 1);
        if (setting.label) instances[reference]!.name = setting.label;
        return { $instance: reference };
      });
      stored.values[name] = setting.kind === 'component' ? children[0] : children;
    } else keepParameter(stored, binding, name, setting, controlValues);
  }
  return id;
}

function keepParameter(
  stored: MotionInstance,
  binding: InstanceBinding,
  name: string,
  setting: ParameterSetting,
  controlValues: ControlValues,
): void {
  const kept = controlValues.get(proControlKey(binding.path, binding.definition.id!, name));
  keepValue(stored, name, kept?.value ?? staticValue(binding, name));
  const track = trackOf(keptAnimation(setting, kept));
  if (track) stored.tracks[name] = track;
  else delete stored.tracks[name];
}

function keepValue({ values }: MotionInstance, name: string, value: unknown): void {
  const copy = storableCopy(value);
  if (copy !== undefined) values[name] = copy;
}

/** Nothing for what a document can't hold: that stays in the source. */
function storableCopy(value: unknown): unknown {
  let isWhole = true;
  const text = JSON.stringify(value, (_name, part) => {
    // An imported file is a text as well, with an address that is gone when the page is.
    if (isObject(part) && typeof part.$asset === 'string') return pick(part, ['$asset', 'kind', 'name']);
    isWhole &&= !(typeof part === 'function' || typeof part === 'symbol' || isLive(part));
    return isWhole ? part : undefined;
  });
  return isWhole && text !== undefined ? JSON.parse(text) : undefined;
}

/** Elements of the page and the like, which may hold themselves. */
const isLive = (value: unknown): boolean =>
  isObject(value) && ![Object.prototype, null].includes(Object.getPrototypeOf(value));

export interface DocumentSource {
  component: ComponentReference;
  geometry: MotionGeometry;
  /** What older packages keep of their controls. It is part of the document afterwards. */
  controlValues: ControlValues;
  document?: MotionProDocument;
}

/** A document that holds every component of the composition, also those that the source has got since it was written. */
export function completeDocument({
  component,
  geometry,
  controlValues,
  document,
}: DocumentSource): MotionProDocument {
  if (!document) {
    const root = bindInstance(component, {}, 'root');
    const instances: Instances = {};
    const rootInstanceId = saveInstanceTree(root, instances, controlValues);
    const compositionId = root.definition.id!;
    return { version: 2, revision: 0, compositionId, rootInstanceId, settings: { ...geometry }, instances };
  }
  const complete = structuredClone(document);
  const root = bindInstance(component, {}, 'root', undefined, complete, complete.rootInstanceId);
  completeInstance(root, complete, controlValues);
  return complete;
}

function completeInstance(
  binding: InstanceBinding,
  document: MotionProDocument,
  controlValues: ControlValues,
): void {
  const { definition, saved, path } = binding;
  for (const [name, setting] of Object.entries(definition.parameters)) {
    if (!isComponentParameter(setting)) {
      const isKept = controlValues.has(proControlKey(path, definition.id!, name));
      if (isKept) keepParameter(saved!, binding, name, setting, controlValues);
      continue;
    }
    const children = childBindings(binding, name, setting, document);
    const references = children.map((child) => {
      if (!child.saved) return { $instance: saveInstanceTree(child, document.instances, controlValues) };
      completeInstance(child, document, controlValues);
      return { $instance: child.$instance };
    });
    if (children.some((child) => !child.saved)) {
      saved!.values[name] = setting.kind === 'component' ? references[0] : references;
    }
  }
}
