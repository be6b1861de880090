// All that the scripts of a composition can import. Projects that people have stored rely on each of these names.
import * as React from 'react';
import * as ReactJsxRuntime from 'react/jsx-runtime';
import * as ReactDOM from 'react-dom';
import * as ReactDOMClient from 'react-dom/client';

export { ControlGroup } from './controls/control-group.ts';
export { ControlPanel } from './controls/control-panel.ts';
export { Canvas, GpuCanvas } from './effects/drawing-canvases.ts';
export { createEffect, EffectStack } from './effects/effect-stack.ts';
export {
  basicSizeParameters,
  basicSizeValue,
  basicTransformParameters,
  basicTransformValue,
} from './instances/basic-properties.ts';
export { defineContainerComponent } from './instances/container-component.ts';
export { defineComponent, defineComposition } from './instances/define-component.ts';
export { basicGraphicPresets, Graphic } from './instances/graphic.ts';
export { Instance, useInstance, useNumberSampler } from './instances/instance.ts';
export { Layer } from './instances/layer.ts';
export { defineParameters, field } from './instances/parameter-fields.ts';
export * as FabrioRemotion from './library/library.ts';
export { defineFont, useFont } from './media/fonts.ts';
export { Image, Video } from './media/media-elements.ts';
export { resolveVideoTime } from './media/media-timing.ts';
export { useAsset } from './media/use-asset.ts';
export { bindPathEndpoints, pathData, trimPath } from './paths/path-data.ts';
export { followPath, TrimPath, usePath } from './paths/path-elements.ts';
export { createPathSampler } from './paths/path-sampler.ts';
export { openComposition } from './scene/open-composition.ts';
export { useCompositionSettings, useFrame, useTime } from './scene/scene-hooks.ts';
export { counterValue, formatCounter } from './text/counter.ts';
export { revealText, segmentText, textReveal } from './text/text-reveal.ts';
export { materialColor } from './three/material-color.ts';
export { bindFabrioThreeCanvas } from './three/three-canvas.ts';
export { isAnimationLoop, mapAnimationTime } from './timing/animation-loop.ts';
export { cubicBezier, evaluateEasing, isParameterEasing, NAMED_EASINGS } from './timing/easing.ts';
export { Sequence, useSequenceProgress } from './timing/sequence.ts';
export { sequenceItemProgress, validateSequenceTiming } from './timing/sequence-timing.ts';
export { spring } from './timing/spring.ts';
export { evaluateTimeRemap, evaluateTimeRemapSegment } from './timing/time-remap.ts';
export {
  changeGeometryAnchor,
  convertGeometryUnit,
  geometryPointAtFraction,
  geometryStyle,
  geometryValue,
  isGeometryValue,
  resizeGeometry,
} from './values/geometry.ts';
/** One React in a page, for the packages of a project too. */
export { React, ReactDOM, ReactDOMClient, ReactJsxRuntime };
