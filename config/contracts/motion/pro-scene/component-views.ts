// What the components of a project draw, where their views are plain boxes and texts.
import type * as Syntax from '@babel/types';
import { isFiniteNumber, isObject, type JsonObject, listOf, objectOf, textOf } from '../../json-values.ts';
import { BASIC_TRANSFORM } from '../composition-runtime.ts';
import { type ProControlStateEntry, proControlKey } from '../pro-controls.ts';
import type { MotionInstance, MotionProDocument } from '../pro-document.ts';
import { constantProperty, constantValue } from './constant-value.ts';
import { elementView, type ViewNode } from './element-view.ts';
import { parameterValues } from './parameter-values.ts';
import {
  beyondLayers,
  beyondLayersAs,
  declaredObject,
  nameOf,
  type Place,
  type ProjectModules,
  propertyOf,
} from './project-modules.ts';

export type TransformField = keyof typeof BASIC_TRANSFORM;
/**
 * The fields that layers can move. `animationOf` refuses a track with any other name.
 */
export const TRANSFORM_FIELDS = Object.keys(BASIC_TRANSFORM) as TransformField[];

export interface ViewKeyframe {
  time: number;
  value: number;
  easing?: unknown;
}

/** What a component draws, and how it moves. */
export interface ComponentView extends ViewNode {
  /**
   * The resting value of each transform field, without the keyframes.
   */
  motion: Readonly<Record<TransformField, number>>;
  /**
   * By the name of the transform field, each list sorted by time.
   */
  animation: ReadonlyMap<string, readonly ViewKeyframe[]>;
}

/** A component where its parent has put it. */
export interface PlacedComponent {
  /**
   * The expression that names the component, with the module it is written in, as its names mean
   * something only there.
   */
  reference: Place;
  props: JsonObject;
  /** Its place in the tree. */
  path: string;
  /** Its name in the project's document. */
  storedId?: string | undefined;
}

/** What people have changed without touching the scripts. */
export interface ProjectState {
  /**
   * Keyed by `proControlKey`, where the path in the tree serves as the instance.
   */
  controls: ReadonlyMap<string, ProControlStateEntry>;
  document: MotionProDocument | undefined;
}

type ViewFunction = Syntax.ObjectMethod | Syntax.FunctionExpression | Syntax.ArrowFunctionExpression;

/**
 * Reads own fields only, so a parameter called `constructor` does not find the inherited one.
 */
const ownValue = (owner: JsonObject | undefined, name: string): unknown =>
  owner && Object.hasOwn(owner, name) ? owner[name] : undefined;

/**
 * Gives the function that draws a placed component. It calls itself for the children through
 * `elementView`, and the two collections below are shared by the whole recursion.
 */
export function createComponentViews(modules: ProjectModules, { controls, document }: ProjectState) {
  // The declarations being drawn at this moment, from the outermost component inwards.
  const building = new Set<Syntax.Node>();
  /** By what stands for them in a view. */
  const children = new WeakMap<object, PlacedComponent>();

  function componentView(component: PlacedComponent): ComponentView {
    const { module, node } = modules.resolve(component.reference);
    const declared = declaredObject({ module, node }, 'defineComponent');
    // A component that contains itself, directly or through others, would never end. Two siblings
    // of the same component are fine, since the first is taken out again before the second begins.
    if (building.has(declared)) throw beyondLayersAs('motion_part_circular_layer');
    building.add(declared);
    const drawn = drawnComponent(component, { module, node: declared });
    building.delete(declared);
    return drawn;
  }

  // Settles the parameters first, then reads the view with them, and last adds movement to the
  // drawn element.
  function drawnComponent(
    { props, path, storedId }: PlacedComponent,
    { module, node: declared }: Place<Syntax.ObjectExpression>,
  ): ComponentView {
    const draw = viewFunction(declared);
    const id = constantProperty(declared, 'id');
    // Undefined for a component without a name in the document; a name that has no fitting
    // instance there is refused instead.
    const stored = storedId === undefined ? undefined : storedInstance(document, storedId, id);
    // What people have set for a parameter: the control comes before the document. Keys on the
    // control are refused even if it also has a value, because they would change it over time.
    function replacement(parameter: string): unknown {
      const control = controls.get(proControlKey(path, String(id), parameter));
      if (control?.keys?.length) throw beyondLayersAs('motion_part_control_keyframes', { name: parameter });
      return control?.value ?? ownValue(stored?.values, parameter);
    }
    // With 5 from a control, 3 in the document and 1 from the parent, the answer is 5. Only null
    // and undefined fall through, so 0, false and an empty text count as set.
    const given = (parameter: string) => replacement(parameter) ?? ownValue(props, parameter);

    // Handles a parameter that holds another component. It does not draw the child but notes it in
    // `children` and returns an object that represents it until the view uses it.
    function component(parameter: string, descriptor: Syntax.ObjectExpression): object {
      const reference = propertyOf(descriptor, 'component');
      if (reference?.type !== 'ObjectProperty')
        throw beyondLayersAs('motion_part_parameter', { name: parameter });
      const { $instance } = objectOf(replacement(parameter));
      // The first source that exists is taken whole, not merged: props from the parent hide the
      // default altogether.
      const supplied = objectOf(
        ownValue(props, parameter) ??
          constantProperty(descriptor, 'default') ??
          constantProperty(descriptor, 'initialProps'),
      );
      // With a time of its own around them, or without.
      const isTimed = isObject(supplied.props);
      // The name is encoded so that a slash in it does not look like another level: `a/b` becomes
      // `a%2Fb`.
      const child = {
        reference: { module, node: reference.value },
        path: `${path}/${encodeURIComponent(parameter)}`,
      };
      // A child can have a stored instance only if its parent has one.
      const childId = stored ? textOf($instance) || undefined : undefined;
      // Without a stored instance the declared times count and have to be checked here. With one,
      // `storedInstance` checks the stored timing when the child is drawn.
      if (childId === undefined) {
        refuseTiming(objectOf(constantProperty(descriptor, 'timing')));
        if (isTimed) refuseTiming(supplied);
      }
      // Empty, as only its identity matters: it is the key under which the child is found again.
      const binding = Object.freeze({});
      children.set(binding, {
        ...child,
        storedId: childId,
        props: isTimed ? objectOf(supplied.props) : supplied,
      });
      return binding;
    }

    const parameters = propertyOf(declared, 'parameters');
    const { values, tracks } = parameterValues(
      { module, node: parametersIn(parameters) },
      { given, component },
    );
    const motion = Object.fromEntries(
      TRANSFORM_FIELDS.map((name) => [name, given(name) ?? BASIC_TRANSFORM[name]]),
    ) as ComponentView['motion'];
    // Stored tracks replace the declared ones completely, even when there are none, so animation
    // removed in the document does not come back.
    const animation = animationOf(stored ? new Map(Object.entries(stored.tracks)) : tracks);
    const { names, drawn } = viewBody(draw, values);
    // The callback meets the values that the view places as children. One that `component` did not
    // make has no entry and is refused.
    const view = elementView({ module, node: drawn }, names, (value) => {
      const child = isObject(value) ? children.get(value) : undefined;
      if (!child) throw beyondLayersAs('motion_part_unbound');
      return componentView(child);
    });
    return { ...view, motion, animation };
  }

  return componentView;
}

/**
 * Accepts `component() {}` as well as a function or arrow written in place. A mere name of a
 * function defined elsewhere is refused.
 */
function viewFunction(declared: Syntax.ObjectExpression): ViewFunction {
  const property = propertyOf(declared, 'component');
  const view = property?.type === 'ObjectProperty' ? property.value : property;
  const isFunction =
    view?.type === 'ObjectMethod' ||
    view?.type === 'FunctionExpression' ||
    view?.type === 'ArrowFunctionExpression';
  if (!isFunction) throw beyondLayersAs('motion_part_view');
  return view;
}

function parametersIn(property: ReturnType<typeof propertyOf>): Syntax.ObjectExpression {
  // A component without parameters is treated like one with an empty list.
  if (!property) return { type: 'ObjectExpression', properties: [] };
  const value = property.type === 'ObjectProperty' ? property.value : property;
  if (value.type !== 'ObjectExpression') throw beyondLayers(value.type);
  return value;
}

/**
 * The instance must belong to the same component as the declaration; otherwise its values would be
 * applied to parameters of another.
 */
function storedInstance(
  document: MotionProDocument | undefined,
  storedId: string,
  componentId: unknown,
): MotionInstance {
  const stored = ownValue(document?.instances, storedId) as MotionInstance | undefined;
  if (stored?.componentId !== componentId || !stored) throw beyondLayersAs('motion_part_instance');
  const { timeRemap, timing, visible } = stored;
  // A time remap of null and an absent `visible` both pass.
  if (timeRemap || visible === false) throw beyondLayersAs('motion_part_timing');
  refuseTiming(timing);
  return stored;
}

/** Layers are there from the beginning to the end. */
function refuseTiming({ start = 0, offset = 0, duration }: JsonObject): void {
  // An empty timing passes by its defaults. Any duration is refused, however long, since it sets
  // an end.
  if (start !== 0 || offset !== 0 || duration !== undefined) throw beyondLayersAs('motion_part_timing');
}

/**
 * A single unfit track refuses the component instead of being skipped, so the layers never lack a
 * movement without notice.
 */
function animationOf(tracks: ReadonlyMap<string, unknown>): ComponentView['animation'] {
  const entries = [...tracks].map(([name, track]) => {
    const { keyframes, loop } = objectOf(track);
    // A looping track is refused even for a transform field.
    const isLayered = (TRANSFORM_FIELDS as string[]).includes(name) && !loop;
    const read = listOf(keyframes).map(objectOf);
    const isSound = read.every(({ time, value }) => isFiniteNumber(time) && isFiniteNumber(value));
    if (!isLayered || !isSound) throw beyondLayersAs('motion_part_keyframes', { name });
    // `toSorted` leaves the original list as it is, and keyframes at the same time keep their
    // order.
    return [
      name,
      (read as unknown as ViewKeyframe[]).toSorted((one, other) => one.time - other.time),
    ] as const;
  });
  return new Map(entries);
}

/** The names that a view gives to its values, and what it answers. */
function viewBody(draw: ViewFunction, values: ReadonlyMap<string, unknown>) {
  const names = new Map<string, unknown>();
  // The view gets all values as one object in its first parameter; further parameters are not
  // bound.
  const [parameter] = draw.params;
  if (parameter) bind(parameter, Object.fromEntries(values), names);
  // An arrow without braces: its body is what it draws.
  if (draw.body.type !== 'BlockStatement') return { names, drawn: draw.body };
  for (const statement of draw.body.body) {
    // The first return ends the reading, so statements after it have no effect.
    if (statement.type === 'ReturnStatement') return { names, drawn: statement.argument ?? undefined };
    // Only declarations may come before the return. An `if`, for example, would need the script to
    // be run.
    if (statement.type !== 'VariableDeclaration') {
      throw beyondLayersAs('motion_part_logic', { name: statement.type });
    }
    // Bound one after the other, so a later declaration can use the names of earlier ones.
    for (const { id, init } of statement.declarations) bind(id, constantValue(init, names), names);
  }
  return { names, drawn: undefined };
}

/**
 * Takes a plain name or a flat pattern. From `{ color: c }` the field `color` is stored under the
 * name `c`.
 */
function bind(target: Syntax.Node, value: unknown, names: Map<string, unknown>): void {
  if (target.type === 'Identifier') names.set(target.name, value);
  else if (target.type === 'ObjectPattern') {
    for (const property of target.properties) {
      // Leaves out defaults, nested patterns, computed keys and the rest of an object.
      const isPlain =
        property.type === 'ObjectProperty' && !property.computed && property.value.type === 'Identifier';
      if (!isPlain) throw beyondLayersAs('motion_part_variable');
      // A field that the value lacks is bound as undefined and is not an error at this point.
      bind(property.value, ownValue(objectOf(value), nameOf(property.key)), names);
    }
  } else throw beyondLayersAs('motion_part_variable');
}
