// What the page and the host agree on about the runtime of Pro compositions.

/** What the scripts of a project import of Fabrio. */
export const MOTION_SDK = '@zolvar/sdk';
/** The parameters that most components have, and their usual values. */
export const BASIC_TRANSFORM = { x: 0, y: 0, rotation: 0, scale: 1, opacity: 1 } as const;
export const BASIC_SIZE = { width: 100, height: 100 } as const;

/** The module that holds it, in each program that needs it. */
export const COMPOSITION_RUNTIME = 'fbo:composition-runtime';
/** The file of the runtime, beside the page of the workspace. */
export const COMPOSITION_RUNTIME_FILE = 'motion-composition-runtime.js';
/** The package of whose interface the runtime supplies a part, for compositions that were written for it. */
export const COMPOSITION_LIBRARY = 'remotion';

export const suppliedModule = (specifier: string): string => `fbo-supplied:${specifier}`;
