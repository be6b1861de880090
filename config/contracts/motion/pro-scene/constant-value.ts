/*
 * Works out the value of an expression from its syntax tree alone. `constantValue` goes down
 * through arrays, objects and member accesses, looks identifiers up in the given `names`, and
 * throws at a kind of node it has no case for. `constantProperty` finds one property of an object
 * literal and evaluates it without names, so an identifier in it is refused.
 */
import type * as Syntax from '@babel/types';
import { beyondLayers, beyondLayersAs, nameOf, propertyOf } from './project-modules.ts';

export type Names = ReadonlyMap<string, unknown>;

const NO_NAMES: Names = new Map();

/** What is written there, as far as that is certain without running it. */
export function constantValue(node: Syntax.Node | null | undefined, names = NO_NAMES): unknown {
  if (!node) return undefined;
  switch (node.type) {
    case 'StringLiteral':
    case 'NumericLiteral':
    case 'BooleanLiteral':
      return node.value;
    case 'NullLiteral':
      return null;
    case 'Identifier':
      // Asks `has` first, because a known name may well hold undefined, which is then its value
      // and no reason to refuse.
      if (!names.has(node.name)) throw beyondLayers(node.name);
      return names.get(node.name);
    case 'UnaryExpression':
      if (node.operator !== '-') throw beyondLayers(node.operator);
      return -Number(constantValue(node.argument, names));
    case 'MemberExpression': {
      // `Object` turns null and undefined into an empty object, so a member read from nothing is
      // refused by its name instead of raising a TypeError.
      const owner = Object(constantValue(node.object, names));
      const name = nameOf(node.property);
      if (node.computed || !Object.hasOwn(owner, name)) throw beyondLayers(name);
      return owner[name];
    }
    case 'ArrayExpression':
      return node.elements.map((element) => constantValue(element, names));
    case 'ObjectExpression':
      return Object.fromEntries(
        node.properties.map((property) => {
          const isPlain = property.type === 'ObjectProperty' && !property.computed;
          if (!isPlain) throw beyondLayersAs('motion_part_dynamic_object');
          return [nameOf(property.key), constantValue(property.value, names)];
        }),
      );
    default:
      throw beyondLayers(node.type);
  }
}

/** Of a property of a declaration, which knows no names. */
export function constantProperty(object: Syntax.ObjectExpression, name: string): unknown {
  const property = propertyOf(object, name);
  if (property?.type === 'ObjectMethod') throw beyondLayersAs('motion_part_dynamic_object');
  return constantValue(property?.value);
}
