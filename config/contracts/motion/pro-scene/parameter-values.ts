/*
 * Reads the `parameters` object of a component into the values its view receives and the keyframes
 * its script declares. `parameterValues` goes through the properties in order, using
 * `basicParameters` for spreads and `parameterSetting` for single fields. The caller's `given`
 * comes before the defaults in the script, and its `component` supplies what stands for a
 * component parameter.
 */
import type * as Syntax from '@babel/types';
import { objectOf } from '../../json-values.ts';
import { BASIC_SIZE } from '../composition-runtime.ts';
import { constantProperty, constantValue } from './constant-value.ts';
import { beyondLayers, beyondLayersAs, nameOf, type Place, sdkName } from './project-modules.ts';

export interface ParameterValues {
  /** What the view is given. */
  values: Map<string, unknown>;
  /** The keyframes that the scripts themselves declare. */
  tracks: Map<string, unknown>;
}

export interface ParameterSource {
  /** What a person has set, or the parent has given. */
  given(parameter: string): unknown;
  /** Stands for the component that a parameter holds. */
  component(parameter: string, descriptor: Syntax.ObjectExpression): unknown;
}

/** Movement is no matter of the view. */
const SPREAD = new Map(
  Object.entries({ basicTransformParameters: {}, basicSizeParameters: BASIC_SIZE as Record<string, number> }),
);
/**
 * Stands in for the argument of a field called without one, so that its defaults read as
 * undefined.
 */
const NOTHING: Syntax.ObjectExpression = { type: 'ObjectExpression', properties: [] };

export function parameterValues(
  { module, node }: Place<Syntax.ObjectExpression>,
  { given, component }: ParameterSource,
): ParameterValues {
  const values: ParameterValues['values'] = new Map();
  const tracks: ParameterValues['tracks'] = new Map();
  // Order matters as in any object literal: a later entry of the same name replaces the value set
  // by an earlier one.
  for (const property of node.properties) {
    if (property.type === 'SpreadElement') {
      const { setup, usual } = basicParameters({ module, node: property.argument });
      // Transform parameters have no usual values, so their spread adds tracks only, while a size
      // spread adds values too.
      for (const [name, value] of Object.entries(usual)) values.set(name, given(name) ?? value);
      for (const [name, track] of Object.entries(objectOf(setup.animations))) tracks.set(name, track);
      continue;
    }
    const name = nameOf(property.key);
    const { kind, descriptor } = parameterSetting({ module, node: property }, name);
    // A function, so that the default is evaluated only when nothing is given. One that can't be
    // read does no harm while a given value covers it.
    const usual = () => constantProperty(descriptor, 'default') ?? constantProperty(descriptor, 'initial');
    if (kind === 'component') values.set(name, component(name, descriptor));
    else if (kind === 'componentList') {
      // Only an empty list passes. `initialItems: [{}]` is refused by the parameter's name, and so
      // is a value that is not an array.
      const items = given(name) ?? usual() ?? constantProperty(descriptor, 'initialItems') ?? [];
      const isEmpty = Array.isArray(items) && items.length === 0;
      if (!isEmpty) throw beyondLayersAs('motion_part_component_list', { name });
      values.set(name, items);
    } else values.set(name, given(name) ?? usual());
    const animation = constantProperty(descriptor, 'defaultAnimation');
    if (animation) tracks.set(name, animation);
  }
  return { values, tracks };
}

/** `...basicTransformParameters({ animations })`, and the same for the size. */
function basicParameters({ module, node }: Place) {
  const isCall = node.type === 'CallExpression';
  // Without a call the spread expression itself is looked up, so that an SDK name can still be
  // reported.
  const name = sdkName({ module, node: isCall ? node.callee : node });
  const usual = name && isCall && SPREAD.get(name);
  // An empty object is truthy, so `basicTransformParameters` passes. An SDK name that has no entry
  // is refused by that name, and a spread from elsewhere as the project's own parameters.
  if (!usual) throw name ? beyondLayers(name) : beyondLayersAs('motion_part_own_parameters');
  return { usual, setup: objectOf(constantValue(node.arguments[0])) };
}

/** `field.number({ default: 40 })` */
function parameterSetting(
  { module, node }: Place<Syntax.ObjectMethod | Syntax.ObjectProperty>,
  name: string,
) {
  const call = node.type === 'ObjectProperty' ? node.value : undefined;
  const callee = call?.type === 'CallExpression' ? call.callee : undefined;
  const isField =
    call?.type === 'CallExpression' &&
    callee?.type === 'MemberExpression' &&
    !callee.computed &&
    sdkName({ module, node: callee.object }) === 'field';
  // A method, a computed member such as `field[kind]`, or a `field` not imported from the SDK ends
  // here.
  if (!isField) throw beyondLayersAs('motion_part_parameter', { name });
  const [descriptor = NOTHING] = call.arguments;
  if (descriptor.type !== 'ObjectExpression') throw beyondLayers(descriptor.type);
  return { kind: nameOf(callee.property), descriptor };
}
