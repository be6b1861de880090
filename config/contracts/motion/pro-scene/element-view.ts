/*
 * Turns the JSX that a component returns into a tree of plain boxes and texts. `elementView` calls
 * itself for nested elements, reads attributes through `constantValue` with the names that hold in
 * the view, and hands an SDK `Instance` to the caller's `instance` function, whose result takes
 * its place in the tree. Text and expression children are gathered into one string along the way,
 * so a node ends up with either text or children.
 */
import type * as Syntax from '@babel/types';
import { type JsonObject, objectOf } from '../../json-values.ts';
import { constantValue, type Names } from './constant-value.ts';
import { beyondLayers, beyondLayersAs, nameOf, type Place, sdkName } from './project-modules.ts';

/** A box with more boxes in it, or a text. */
export interface ViewNode {
  name: string;
  style: JsonObject;
  text: string;
  children: ViewNode[];
}

const BOXES = ['div', 'span', 'p', 'section', 'main', 'figure', 'h1', 'h2', 'h3', 'h4'];

/** `instance` draws the component that a value stands for. */
export function elementView(
  { module, node }: { module: Place['module']; node: Syntax.Node | undefined },
  names: Names,
  instance: (value: unknown) => ViewNode,
): ViewNode {
  if (!node) throw beyondLayersAs('motion_part_view');
  if (node.type !== 'JSXElement') throw beyondLayers(node.type);
  const { name: tag, attributes } = node.openingElement;
  const attribute = (wanted: string) => {
    const found = attributes.find((each) => {
      if (each.type !== 'JSXAttribute') throw beyondLayers(each.type);
      return each.name.name === wanted;
    }) as Syntax.JSXAttribute | undefined;
    const value = found?.value;
    // `style={…}` comes wrapped in a container that must be opened first, while `value="a"` is a
    // literal already. An absent attribute gives undefined.
    return constantValue(value?.type === 'JSXExpressionContainer' ? value.expression : value, names);
  };

  const tagName = tag.type === 'JSXIdentifier' ? tag.name : tag.type;
  // Looked up through the imports, so an SDK component is known under a local alias too, and a
  // `Layer` that comes from elsewhere is not taken for the SDK's.
  const supplied = sdkName({ module, node: { type: 'Identifier', name: tagName } });
  if (supplied === 'Instance') return instance(attribute('value'));
  if (supplied !== 'Layer' && !BOXES.includes(tagName)) {
    const code = /^[A-Z]/.test(tagName) ? 'motion_part_component' : 'motion_part_element';
    throw beyondLayersAs(code, { name: tagName });
  }

  let written = '';
  const children: ViewNode[] = [];
  for (const child of node.children) {
    if (child.type === 'JSXText') written += spacedText(child.value);
    else if (child.type === 'JSXExpressionContainer') written += shownText(child.expression, names);
    else children.push(elementView({ module, node: child }, names, instance));
  }
  const text = written.replace(/\s+/g, ' ').trim();
  if (text && children.length > 0) throw beyondLayersAs('motion_part_mixed');
  return { name: text || tagName, style: objectOf(attribute('style')), text, children };
}

/** Breaks between lines, with the blanks around them, only order the script. */
const spacedText = (text: string): string =>
  text
    .split(/\r?\n/)
    .map((line, index, lines) => {
      // The outer blanks of the whole text stay, since `Hi {name}` needs the one after "Hi". A
      // break inside it becomes one space: "a", break, "  b" gives "a b".
      const begun = index > 0 ? line.trimStart() : line;
      return index < lines.length - 1 ? begun.trimEnd() : begun;
    })
    .filter(Boolean)
    .join(' ');

function shownText(expression: Syntax.Expression | Syntax.JSXEmptyExpression, names: Names): string {
  if (expression.type === 'JSXEmptyExpression') return '';
  // A call has no constant value, so for `items.map(…)` only `items` is evaluated. An empty list
  // draws nothing; one with entries is refused below.
  const value = isMapping(expression)
    ? constantValue(expression.callee.object, names)
    : constantValue(expression, names);
  // Zero is not among these and is written as "0". `true` is not either, and is refused as a
  // child.
  const isNothing = value === null || value === undefined || value === false;
  if (isNothing || (isMapping(expression) && Array.isArray(value) && value.length === 0)) return '';
  if (isMapping(expression) || (typeof value !== 'string' && typeof value !== 'number')) {
    throw beyondLayersAs('motion_part_children');
  }
  return String(value);
}

const isMapping = (node: Syntax.Node): node is Syntax.CallExpression & { callee: Syntax.MemberExpression } =>
  node.type === 'CallExpression' &&
  node.callee.type === 'MemberExpression' &&
  nameOf(node.callee.property) === 'map';
