// Components that declare the usual parameters of movement move by them without a word in their view.
import {
  type CSSProperties,
  cloneElement,
  createElement,
  isValidElement,
  type ReactElement,
  type ReactNode,
} from 'react';
import { pick } from '../../../config/contracts/json-values.ts';
import { BASIC_TRANSFORM } from '../../../config/contracts/motion/composition-runtime.ts';
import { basicTransformValue } from './basic-properties.ts';
import type { ComponentDefinition, ComponentView, InstanceProps } from './component-definition.ts';
import { Layer } from './layer.ts';

const NAMES = Object.keys(BASIC_TRANSFORM);

type Draw = (props: InstanceProps) => ReactNode;

/** The view as it is drawn: moved, and with its component named where the project's code fails. */
export function drawnView({ id, component, parameters }: ComponentDefinition): ComponentView {
  const isPlainFunction = typeof component === 'function' && !component.prototype?.isReactComponent;
  if (!isPlainFunction) return component;
  const view = component as Draw;
  const draw = NAMES.every((name) => Object.hasOwn(parameters, name)) ? movable(view) : view;
  return (props: InstanceProps): ReactNode => {
    try {
      return draw(props);
    } catch (error) {
      throw withComponentName(error, id);
    }
  };
}

/** A slip in a script tells nobody where it is. What was thrown with a sentence of its own stays as it is. */
function withComponentName(error: unknown, id: string | undefined): unknown {
  const isSlip = error instanceof TypeError || error instanceof ReferenceError || error instanceof RangeError;
  return isSlip && id ? new Error(`${error.message}（组件 ${id}）`, { cause: error }) : error;
}

/** The outermost element of the view is moved by those of the parameters that the view doesn't read itself. */
const movable =
  (draw: Draw): Draw =>
  (props) => {
    let read: string[] | undefined;
    const watched = new Proxy(props, {
      get(given, name: string) {
        if (Object.hasOwn(BASIC_TRANSFORM, name)) read = [...(read ?? []), name];
        return given[name];
      },
    });
    const drawn = draw(watched);
    if (!read) return moved(drawn, basicTransformValue(props));
    const left = NAMES.filter((name) => !read?.includes(name));
    return left.length === 0 ? drawn : moved(drawn, basicTransformValue(pick(props, left)));
  };

function moved(drawn: ReactNode, style: CSSProperties): ReactNode {
  if (drawn === null || drawn === undefined || typeof drawn === 'boolean') return drawn;
  if (takesStyle(drawn)) return cloneElement(drawn, { style: { ...style, ...drawn.props.style } });
  return createElement('div', { style: { ...style, width: 'fit-content' } }, drawn);
}

const takesStyle = (drawn: ReactNode): drawn is ReactElement<{ style?: CSSProperties }> =>
  isValidElement(drawn) &&
  (typeof drawn.type === 'string' || drawn.type === Layer || 'style' in (drawn.props as object));
