// How a project declares its components. What is declared here is what its document refers to.
import type { ComponentDefinition, CompositionDefinition } from './component-definition.ts';
import { drawnView } from './drawn-view.ts';

export type Declared = Omit<ComponentDefinition, 'parameters'> &
  Partial<Pick<ComponentDefinition, 'parameters'>>;

export function defineComponent(declared: Declared): ComponentDefinition {
  const definition = { parameters: {}, ...declared };
  return Object.freeze({ ...definition, component: drawnView(definition) });
}

export const defineComposition = (definition: CompositionDefinition): CompositionDefinition =>
  Object.freeze({ ...definition });
