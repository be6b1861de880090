// What a project declares: components with their parameters, and the composition that they make up.
import type { ComponentType, ReactNode } from 'react';
import type { MotionInstance } from '../../../config/contracts/motion/pro-document.ts';
import type { FontDefinition } from '../media/font-registry.ts';

export interface ParameterKeyframe {
  time: number;
  value: unknown;
  easing?: unknown;
}

export interface ParameterTiming {
  start?: number;
  duration?: number;
  offset?: number;
}

export interface ParameterAnimation {
  keyframes: readonly ParameterKeyframe[];
  loop?: unknown;
}

export interface ParameterSetting {
  kind: string;
  default?: unknown;
  initial?: unknown;
  label?: string;
  min?: number;
  max?: number;
  step?: number;
  options?: readonly { label?: string; value: unknown }[];
  defaultAnimation?: ParameterAnimation;
  /** Of one child, or of each child in a list. */
  component?: ComponentReference;
  initialProps?: Readonly<Record<string, unknown>>;
  initialItems?: readonly unknown[];
  timing?: ParameterTiming;
  presets?: Readonly<Record<string, { label?: string; values: Readonly<Record<string, unknown>> }>>;
  minItems?: number;
  maxItems?: number;
  columns?: Readonly<Record<string, ParameterSetting>>;
  identity?: string;
}

// biome-ignore lint/suspicious/noExplicitAny: each view names the props that its own parameters make
export type ComponentView = ComponentType<any> | ((props: any) => ReactNode);
export type InstanceProps = Record<string, unknown>;

export interface ComputedParameter {
  parameter: string;
  evaluate(
    values: InstanceProps,
    at: { time: number; sampleNumber(name: string, time: number): number },
  ): unknown;
}

export interface ComponentDefinition {
  /** Only what has one can be kept in the project's document. */
  id?: string;
  parameters: Readonly<Record<string, ParameterSetting>>;
  component: ComponentView;
  computed?: readonly ComputedParameter[];
  fonts?: readonly FontDefinition[];
}

/** A component as `defineComponent` made it, or a plain view without parameters. */
export type ComponentReference = ComponentDefinition | ComponentView;

export interface CompositionDefinition {
  width: number;
  height: number;
  fps: number;
  duration: number;
  component: ComponentReference;
}

/** A component at its place in the tree, with what its parent gave it and what the project keeps of it. */
export interface InstanceBinding {
  definition: ComponentDefinition;
  props: InstanceProps;
  path: string;
  $instance: string;
  saved?: MotionInstance;
  defaultTiming: ParameterTiming & { start: number };
  start?: number;
  duration?: number;
  offset?: number;
}

export const isComponentParameter = ({ kind }: ParameterSetting): boolean =>
  kind === 'component' || kind === 'componentList';
