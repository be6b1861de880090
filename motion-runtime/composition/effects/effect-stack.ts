// Lays effects around the content of a component, the first one innermost.
import { type CSSProperties, createElement, type ReactElement, type ReactNode, useId } from 'react';
import { assetAddress } from '../media/scene-assets.ts';
import { useScene } from '../scene/scene-context.ts';
import {
  type EffectFilter,
  type EffectLayers,
  effectLayers,
  effectStrength,
  type PresetEffect,
} from './preset-effects.ts';

/**
 * What a project's own effect receives. The children are the content with all earlier effects
 * already around it, and the sizes are those of the stack.
 */
export interface CustomEffectProps {
  children?: ReactNode;
  /** From 0 to 1. */
  intensity: number;
  params: Readonly<Record<string, unknown>>;
  width: number;
  height: number;
}

type CustomView = (props: CustomEffectProps) => ReactNode;
export type Effect = PresetEffect & { component?: CustomView };

/** A project's own effect: call it with its parameters, and put the result into the list of a stack. */
export const createEffect =
  (type: string, component: CustomView) =>
  (params: Readonly<Record<string, unknown>> = {}, intensity = 1): Effect => ({
    type,
    component,
    params,
    intensity,
  });

export interface EffectStackProps {
  effects?: readonly Effect[];
  width: number;
  height: number;
  children?: ReactNode;
  asset?: (path: string) => string;
}

export function PresetEffectStack(props: EffectStackProps): ReactElement {
  const { effects = [], width, height, children, asset } = props;
  // The id from React can hold characters, such as colons, that don't fit unescaped into a
  // reference to a filter, so only word characters and hyphens stay.
  const stack = useId().replace(/[^\w-]/g, '');
  const address = (named: unknown) => (asset && named !== undefined ? assetAddress(named, asset) : undefined);
  // Starts from the children and wraps the result so far in each turn: for effects a and b, b ends
  // up around a.
  const content = effects.reduce<ReactNode>((inner, effect, index) => {
    const { component, enabled, params = {} } = effect;
    const intensity = effectStrength(effect);
    if (component) {
      // An effect that is switched off or has no strength adds no element. For presets,
      // effectLayers decides this by answering with nothing.
      if (enabled === false || intensity === 0) return inner;
      return createElement(component, { intensity, params, width, height }, inner);
    }
    // The index keeps filters within a stack apart, and the first part keeps the stacks on a page
    // apart.
    const id = `${stack}-${index}`;
    const layers = effectLayers(effect, id, address);
    return layers ? createElement('div', ...wrapped(layers, id, inner)) : inner;
  }, children);
  return createElement('div', { style: { position: 'relative', width, height } }, content);
}

export function EffectStack(props: Partial<EffectStackProps>): ReactElement {
  // The scene supplies sizes and assets, but props are spread last, so whatever the caller names
  // wins.
  const { asset, geometry } = useScene();
  return createElement(PresetEffectStack, {
    width: geometry.width,
    height: geometry.height,
    asset,
    ...props,
  });
}

/**
 * Lies over the whole content, yet lets the pointer through to what is beneath.
 */
const COVERING: CSSProperties = { position: 'absolute', inset: 0, pointerEvents: 'none' };

/**
 * The arguments of createElement after the tag: the props, then the children in order. The overlay
 * comes after the content and so is painted above it. Spread as arguments, the children need no
 * keys.
 */
function wrapped({ wrapper, overlay, filter }: EffectLayers, id: string, inner: ReactNode) {
  const style: CSSProperties = { position: 'relative', width: '100%', height: '100%', ...wrapper };
  return [
    { style },
    filter &&
      createElement(
        'svg',
        { style: { position: 'absolute', width: 0, height: 0 }, 'aria-hidden': true },
        noiseFilter(filter, id),
      ),
    inner,
    overlay && createElement('div', { style: { ...COVERING, ...overlay } }),
  ] as const;
}

function noiseFilter({ noise, displacement }: EffectFilter, id: string): ReactElement {
  const turbulence = createElement('feTurbulence', { type: 'fractalNoise', ...noise, result: 'noise' });
  // Without a displacement, the noise itself is the result, and the filter covers just the box of
  // its element.
  if (displacement === undefined) {
    return createElement('filter', { id, x: 0, y: 0, width: 1, height: 1 }, turbulence);
  }
  // Moved pixels can leave the box, so the region reaches half its size beyond each side.
  const region = { x: '-50%', y: '-50%', width: '200%', height: '200%' };
  // Red shifts sideways and green up or down, with a channel at one half moving nothing. A scale
  // of 20 thus shifts by at most 10 either way.
  const moved = createElement('feDisplacementMap', {
    in: 'SourceGraphic',
    in2: 'noise',
    scale: displacement,
    xChannelSelector: 'R',
    yChannelSelector: 'G',
  });
  return createElement('filter', { id, ...region }, turbulence, moved);
}
