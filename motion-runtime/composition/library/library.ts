// What compositions that count in frames are written with.
export { AbsoluteFill, Freeze, Sequence, Series } from './containers.ts';
export { interpolate } from './interpolate.ts';
export { interpolateColors } from './interpolate-colors.ts';
export { Easing } from './library-easing.ts';
export { useCurrentFrame, useVideoConfig } from './library-frame.ts';
export { spring } from './library-spring.ts';
export { random } from './random.ts';
