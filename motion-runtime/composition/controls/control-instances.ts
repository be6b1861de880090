// Finds the components of a document by name, and tells what each shows at a time of the composition.
import type { MotionProDocument } from '../../../config/contracts/motion/pro-document.ts';
import {
  type ComponentReference,
  type InstanceBinding,
  isComponentParameter,
} from '../instances/component-definition.ts';
import { bindInstance, childBindings, instanceTime } from '../instances/instance-binding.ts';
import { type ControlValues, sampleParameter, settingOf } from '../instances/parameter-sampling.ts';
import { evaluateEasing, isParameterEasing } from '../timing/easing.ts';
import { sequenceItemProgress } from '../timing/sequence-timing.ts';
import type { CommandContext, ControlInstance, InstanceMoment } from './command-context.ts';
import { saveInstanceTree } from './saved-instances.ts';

/**
 * Given when a new child is saved, so that the current control values aren't handed over with it.
 */
const NO_VALUES: ControlValues = new Map();

/**
 * A binding with the way up to the root, which `moment` needs to count time. The root has no
 * parent.
 */
interface Placed {
  binding: InstanceBinding;
  parent?: Placed;
}

/**
 * Answers from the tree as the last `refresh` found it. An id that isn't in that tree throws.
 */
export interface DocumentInstances {
  /** Reads the document as it has become. */
  refresh(): void;
  lookup(id: string): ControlInstance;
  read(id: string, time: number): InstanceMoment;
  bindingOf(id: string): InstanceBinding;
}

export function createInstances(
  component: ComponentReference,
  document: MotionProDocument | undefined,
  controlValues: ControlValues,
  now: number,
): DocumentInstances {
  let known = new Map<string, Placed>();

  // Walks the tree anew from the root into a fresh map, so components that were removed from the
  // document can't be found any more.
  function refresh(): void {
    known = new Map();
    const place = (placed: Placed): void => {
      const { binding } = placed;
      // The first place of an id counts. This also ends the walk when a kept component leads back
      // to itself.
      if (known.has(binding.$instance)) return;
      known.set(binding.$instance, placed);
      for (const [name, setting] of Object.entries(binding.definition.parameters)) {
        // What isn't kept may hold itself without end.
        if (!isComponentParameter(setting) || (document && !binding.saved)) continue;
        for (const child of childBindings(binding, name, setting, document)) {
          place({ binding: child, parent: placed });
        }
      }
    };
    place({ binding: bindInstance(component, {}, 'root', undefined, document, document?.rootInstanceId) });
  }

  function find(id: string): Placed {
    const placed = known.get(id);
    if (!placed) throw new Error(`控件实例已不存在 ${id}`);
    return placed;
  }

  // Climbs to the root and counts on the way down: for a card in the root, the composition's time
  // becomes the root's own time, and that is the `parentTime` from which the card's own time is
  // reckoned.
  function moment({ binding, parent }: Placed, time: number): InstanceMoment {
    const parentTime = parent ? moment(parent, time).time : time;
    const own = instanceTime(binding, parentTime);
    return { time: own.time, inputTime: own.input, parentTime };
  }

  const read = (id: string, time: number) => moment(find(id), time);

  // The handle holds the moment at `now`. Its `sample` takes a time from the caller and reads the
  // binding that was found here, so a handle from before a change may show old values.
  function lookup(id: string): ControlInstance {
    const { binding } = find(id);
    const { definition, defaultTiming } = binding;
    const lists = Object.entries(definition.parameters).filter(([, { kind }]) => kind === 'componentList');
    const children = lists.map(([name, { component: child, timing }]) => {
      // Binds the child by its definition and the given props, then writes it into the document's
      // instances. The map of known components stays as it is, so the new id is found only after
      // the next `refresh`.
      const add = (childId: string, props: object) =>
        void saveInstanceTree(
          bindInstance(child, { props }, childId, timing),
          document!.instances,
          NO_VALUES,
        );
      return [name, { add }] as const;
    });
    return {
      id,
      ...read(id, now),
      sample: (name, time) => sampleParameter(binding, name, time, controlValues),
      children: Object.fromEntries(children),
      readOnly: (definition.computed ?? []).map(({ parameter }) => parameter),
      defaultTiming,
    };
  }

  refresh();
  return { refresh, lookup, read, bindingOf: (id) => find(id).binding };
}

/**
 * `read` and `field` don't refresh. They rely on the `lookup` that gave the command its handle,
 * and see the tree as it was then.
 */
export const commandContext = (
  instances: DocumentInstances,
  owner: string,
  time: number,
): CommandContext => ({
  owner,
  time,
  lookup(id) {
    // A command sees what the one before it did.
    instances.refresh();
    return instances.lookup(id);
  },
  read: instances.read,
  // Takes the binding by id from the latest tree, not from the handle.
  field: ({ id }, name) => settingOf(instances.bindingOf(id), name),
  easing: isParameterEasing,
  ease: evaluateEasing,
  sequence: sequenceItemProgress,
});
