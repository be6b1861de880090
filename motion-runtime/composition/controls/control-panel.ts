// The forms with which a composition lets its parameters be changed. Nothing of them is seen in a frame.
import { createElement, type ReactNode, useContext, useLayoutEffect, useRef } from 'react';
import { type InstanceBinding, isComponentParameter } from '../instances/component-definition.ts';
import { useInstance } from '../instances/instance.ts';
import { ControlSessionContext, type ControlTarget, type FieldSlot } from './control-session.ts';

export const FIELD_SLOT = 'data-fbo-pro-field';
const MAX_ID_LENGTH = 200;

/** What the buttons of a panel do, and where its fields stand. */
export interface PanelControls {
  field(target: string | ControlTarget): ReactNode;
  apply(batch: readonly object[]): void;
  open(reference: InstanceBinding | string, parameter: string): void;
}

export interface ControlPanelProps {
  /** Tells several panels of one component apart. */
  id?: string;
  label?: string;
  /** Fields that stand above the children. Without children, all parameters of the component. */
  parameters?: readonly (string | ControlTarget)[];
  children?: ReactNode | ((controls: PanelControls) => ReactNode);
}

export function ControlPanel({ id, label, parameters, children }: ControlPanelProps): ReactNode {
  const session = useContext(ControlSessionContext);
  const instance = useInstance();
  const element = useRef<HTMLElement>(null);
  const fields: FieldSlot[] = [];
  const { $instance, definition } = instance;
  useLayoutEffect(() => {
    const held = element.current;
    if (!session || !held) return undefined;
    const name = id ? `${$instance}:${id}` : $instance;
    const drawn = { id: name.slice(-MAX_ID_LENGTH), label: label || definition.id || name, fields };
    session.panels.set(held, drawn);
    return () => void session.panels.delete(held);
  });
  if (!session) return null;

  const field = (target: string | ControlTarget): ReactNode => {
    const named = typeof target === 'string' ? { parameter: target } : target;
    const slot = fields.push({ ...named, reference: named.reference ?? instance }) - 1;
    return createElement('span', { key: slot, [FIELD_SLOT]: slot });
  };
  const controls = {
    field,
    apply: (batch: readonly object[]) => session.apply($instance, batch),
    open: session.open,
  };
  const own = Object.entries(definition.parameters).filter(([, setting]) => !isComponentParameter(setting));
  const first = parameters ?? (children === undefined ? own.map(([name]) => name) : []);
  return createElement(
    'section',
    { ref: element },
    first.map(field),
    typeof children === 'function' ? children(controls) : children,
  );
}
