// Components that declare the usual parameters of movement move by them without a word in their view.
import {
  cloneElement,
  createElement,
  isValidElement,
  type ReactElement,
  type ReactNode,
  type Ref,
} from 'react';
import { isObject, pick } from '../../../config/contracts/json-values.ts';
import { BASIC_TRANSFORM } from '../../../config/contracts/motion/composition-runtime.ts';
import { basicTransformValue } from './basic-properties.ts';
import type { ComponentDefinition, ComponentView, InstanceProps } from './component-definition.ts';
import { Layer } from './layer.ts';
import { MovedContent, standAsBox } from './moved-content.ts';

const NAMES = Object.keys(BASIC_TRANSFORM);

type Draw = (props: InstanceProps) => ReactNode;

/** The view as it is drawn: moved, and with its component named where the project's code fails. */
export function drawnView({ id, component, parameters }: ComponentDefinition): ComponentView {
  const isMovable = NAMES.every((name) => Object.hasOwn(parameters, name));
  if (!isMovable && !isPlainFunction(component)) return component;
  const draw = isMovable ? movable(component) : (component as Draw);
  return (props: InstanceProps): ReactNode => {
    try {
      return draw(props);
    } catch (error) {
      throw withComponentName(error, id);
    }
  };
}

const isPlainFunction = (component: unknown): component is Draw =>
  typeof component === 'function' && !component.prototype?.isReactComponent;

/** What is remembered between frames is drawn anew with each: its own function is what reads the parameters. */
function functionOf(component: ComponentView): Draw {
  if (isPlainFunction(component)) return component;
  const { type } = component as unknown as { type?: ComponentView };
  return isObject(component) && type ? functionOf(type) : (props) => createElement(component, props);
}

/** A slip in a script tells nobody where it is. What was thrown with a sentence of its own stays as it is. */
function withComponentName(error: unknown, id: string | undefined): unknown {
  const isSlip = error instanceof TypeError || error instanceof ReferenceError || error instanceof RangeError;
  return isSlip && id ? new Error(`${error.message}（组件 ${id}）`, { cause: error }) : error;
}

const movables = new WeakMap<object, Draw>();

/** What the view draws is moved by those of the parameters that the view doesn't read itself. */
function movable(component: ComponentView): Draw {
  const known = movables.get(component);
  if (known) return known;
  const view = functionOf(component);
  const draw: Draw = (props) => {
    const read = new Set<string>();
    const drawn = view(watched(props, read));
    const left = NAMES.filter((name) => !read.has(name));
    return left.length === 0 ? drawn : moved(drawn, pick(props, left));
  };
  movables.set(component, draw);
  return draw;
}

/** Tells which parameters are read. Who copies them all has read none yet. */
function watched(props: InstanceProps, read: Set<string>): InstanceProps {
  let copied: string | symbol | undefined;
  return new Proxy(props, {
    getOwnPropertyDescriptor(given, name) {
      copied = name;
      return Reflect.getOwnPropertyDescriptor(given, name);
    },
    get(given, name: string) {
      if (Object.hasOwn(BASIC_TRANSFORM, name) && name !== copied) read.add(name);
      copied = undefined;
      return given[name];
    },
  });
}

function moved(drawn: ReactNode, movement: InstanceProps): ReactNode {
  if (drawn === null || drawn === undefined || typeof drawn === 'boolean') return drawn;
  const style = basicTransformValue(movement);
  if (isElement(drawn)) {
    const { type, props, key } = drawn;
    if (typeof type === 'string' || type === Layer) {
      return cloneElement(drawn, { style: { ...style, ...props.style }, ref: standing(props.ref) });
    }
    // Whom the parameters are handed on to, he may read them.
    const isHandedOn = Object.keys(movement).some((name) => Object.hasOwn(props, name));
    if (isHandedOn) return createElement(movable(type as ComponentView), { ...props, key });
  }
  return createElement(MovedContent, { style }, drawn);
}

type OwnRef = Ref<Element> | undefined;
const isElement = (
  drawn: ReactNode,
): drawn is ReactElement<InstanceProps & { style?: object; ref?: OwnRef }> => isValidElement(drawn);

const joined = new WeakMap<object, Ref<Element>>();

/** The same one with each frame, or the element would be taken for another. */
function standing(own: OwnRef): Ref<Element> {
  if (!own) return standAsBox;
  const known = joined.get(own);
  if (known) return known;
  const both = (element: Element | null) => {
    standAsBox(element);
    if (typeof own === 'function') return own(element);
    own.current = element;
  };
  joined.set(own, both);
  return both;
}
