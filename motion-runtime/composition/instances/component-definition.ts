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

export interface ParameterSetting {
  kind: string;
  default?: unknown;
  initial?: unknown;
  label?: string;
  min?: number;
  max?: number;
  step?: number;
  options?: readonly { label: string; value: string }[];
  defaultAnimation?: { keyframes: readonly ParameterKeyframe[]; loop?: unknown };
  /** Of one child, or of each child in a list. */
  component?: ComponentDefinition;
  initialProps?: Readonly<Record<string, unknown>>;
  initialItems?: readonly unknown[];
  timing?: ParameterTiming;
  presets?: Readonly<Record<string, { values: Readonly<Record<string, unknown>> }>>;
  minItems?: number;
  maxItems?: number;
  columns?: readonly unknown[];
  identity?: unknown;
}

export type InstanceProps = Record<string, unknown>;

export interface ComputedParameter {
  parameter: string;
  evaluate(
    values: InstanceProps,
    at: { time: number; sampleNumber(name: string, time: number): number },
  ): unknown;
}

export interface ComponentDefinition {
  id?: string;
  parameters: Readonly<Record<string, ParameterSetting>>;
  component: ComponentType<InstanceProps> | ((props: InstanceProps) => ReactNode);
  computed?: readonly ComputedParameter[];
  fonts?: readonly FontDefinition[];
}

export interface CompositionDefinition {
  width: number;
  height: number;
  fps: number;
  duration: number;
  component: ComponentDefinition;
}

/** A component at its place in the tree, with what its parent gave it and what the project keeps of it. */
export interface InstanceBinding {
  definition: ComponentDefinition;
  props: InstanceProps;
  path: string;
  $instance: string;
  saved?: MotionInstance;
  defaultTiming: ParameterTiming;
  start?: number;
  duration?: number;
  offset?: number;
}
