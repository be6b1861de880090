// Draws one component of the tree at its own time.
import { createElement, type ReactNode, useLayoutEffect } from 'react';
import { SceneContext, useScene } from '../scene/scene-context.ts';
import type { InstanceBinding } from './component-definition.ts';
import { instanceTime } from './instance-binding.ts';
import { instanceProps, sampleParameter } from './parameter-sampling.ts';

/**
 * Draws a component at its own time and hands that time down. `instanceTime` throws when there is
 * no binding, so the value can be relied on after it. The scene is passed on with this time and
 * binding in place of the parent's, which is what nested instances and the two hooks below then
 * read.
 */
export function Instance({ value }: { value: InstanceBinding | undefined }): ReactNode {
  const scene = useScene();
  const { time, visible } = instanceTime(value, scene.time);
  const binding = value!;
  const { component, fonts: declaredFonts } = binding.definition;
  const { fonts, asset } = scene;
  // Stands before the early return because hooks must run in the same order at each render; a
  // hidden instance thus registers its fonts too.
  useLayoutEffect(() => {
    for (const font of declaredFonts ?? []) fonts.register(font, asset);
  }, [declaredFonts, fonts, asset]);
  if (!visible) return null;
  const props = instanceProps(binding, time, scene.controlValues, scene.document);
  return createElement(SceneContext, { value: { ...scene, time, binding } }, createElement(component, props));
}

/** The component in whose view this is called. */
export function useInstance(): InstanceBinding {
  const { binding } = useScene();
  if (!binding) throw new Error('动效组件需要处于Fabrio动效实例中。');
  return binding;
}

/** A number parameter of this component at any of its times. */
export function useNumberSampler(name: string): (time: number) => number {
  const { binding, controlValues } = useScene();
  if (!binding) throw new Error('数值采样需要处于Fabrio动效实例中。');
  const sample = (time: number) => sampleParameter(binding, name, time, controlValues);
  // Sampling once at time 0 makes a wrong name fail while rendering, not later in the sampler.
  if (typeof sample(0) !== 'number') throw new Error(`动效实例没有对应的数值参数 ${name}`);
  return (time) => Number(sample(time));
}
