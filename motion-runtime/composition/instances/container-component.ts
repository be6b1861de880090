import { createElement, type ReactNode } from 'react';
import type {
  ComponentDefinition,
  InstanceBinding,
  InstanceProps,
  ParameterSetting,
} from './component-definition.ts';
import type { Declared } from './define-component.ts';
import { drawnView } from './drawn-view.ts';
import { Instance } from './instance.ts';
import { field } from './parameter-fields.ts';

export type DeclaredContainer = Declared & {
  /** What it holds: the component of each child, and the children that are there from the start. */
  children: Omit<ParameterSetting, 'kind'>;
};

/** A component whose view gets its children ready to be placed, as `children`. They are a list that can be edited. */
export function defineContainerComponent({ children, ...declared }: DeclaredContainer): ComponentDefinition {
  const parameters = { ...declared.parameters, children: field.componentList(children) };
  const view = drawnView({ ...declared, parameters }) as (props: InstanceProps) => ReactNode;
  const component = ({ children: held, ...props }: InstanceProps): ReactNode => {
    const drawn = (held as InstanceBinding[]).map((value) =>
      createElement(Instance, { key: value.$instance, value }),
    );
    return createElement(view, props, drawn);
  };
  return Object.freeze({ ...declared, parameters, component });
}
