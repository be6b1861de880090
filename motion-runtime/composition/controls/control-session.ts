// While controls are asked for, the panels of a composition are drawn in place of its frames.
import { createContext } from 'react';
import type { InstanceBinding } from '../instances/component-definition.ts';

/** A parameter of a component, by the component as its parent was given it. Without one it is the panel's own. */
export interface ControlTarget {
  reference?: InstanceBinding | string;
  parameter: string;
  label?: string;
  readOnly?: boolean;
}

export interface FieldSlot extends ControlTarget {
  reference: InstanceBinding | string;
}

export interface DrawnPanel {
  id: string;
  label: string;
  fields: readonly FieldSlot[];
}

export interface ControlSession {
  /** By the element that holds what is drawn in them. */
  panels: Map<Element, DrawnPanel>;
  /** Changes the project's document. All of it or nothing. */
  apply(owner: string, batch: readonly object[]): void;
  open(reference: InstanceBinding | string, parameter: string): void;
}

export const ControlSessionContext = createContext<ControlSession | undefined>(undefined);

export const instanceIdOf = (reference: InstanceBinding | string): string =>
  typeof reference === 'string' ? reference : reference.$instance;
