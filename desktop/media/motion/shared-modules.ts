// What Pro compositions and their packages import of Fabrio. All of it is the one runtime in the page, so that there is one React.
import { createRequire } from 'node:module';
import {
  COMPOSITION_LIBRARY,
  COMPOSITION_RUNTIME,
  MOTION_SDK,
  suppliedModule,
} from '../../../config/contracts/motion/composition-runtime.ts';

export const THREE_ENTRY = `${MOTION_SDK}/three`;
export const THREE_PACKAGES = ['@react-three/fiber', 'three'] as const;

/** Projects that people have stored import these names, and rely on what they do. */
const SDK_PARTS: Readonly<Record<string, readonly string[]>> = {
  '@zolvar/sdk/sequence': ['sequenceItemProgress', 'validateSequenceTiming'],
  '@zolvar/sdk/fonts': ['defineFont'],
  '@zolvar/sdk/easing': ['cubicBezier', 'evaluateEasing', 'isParameterEasing', 'NAMED_EASINGS'],
  '@zolvar/sdk/effects': ['createEffect'],
  '@zolvar/sdk/effect-stack': ['EffectStack'],
  '@zolvar/sdk/control-panel': ['ControlPanel', 'ControlGroup'],
  '@zolvar/sdk/geometry': [
    'geometryValue',
    'isGeometryValue',
    'geometryStyle',
    'convertGeometryUnit',
    'changeGeometryAnchor',
    'resizeGeometry',
    'geometryPointAtFraction',
  ],
  '@zolvar/sdk/loop': ['isAnimationLoop', 'mapAnimationTime'],
  '@zolvar/sdk/time-remap': ['evaluateTimeRemap', 'evaluateTimeRemapSegment'],
  '@zolvar/sdk/basic-properties': [
    'basicSizeParameters',
    'basicSizeValue',
    'basicTransformParameters',
    'basicTransformValue',
  ],
};
/** The packages of React, and the names under which the runtime has them. */
const FRAMEWORK: Readonly<Record<string, string>> = {
  react: 'React',
  'react/jsx-runtime': 'ReactJsxRuntime',
  'react-dom': 'ReactDOM',
  'react-dom/client': 'ReactDOMClient',
};
const LIBRARY_NAMES = [
  'AbsoluteFill',
  'Easing',
  'Freeze',
  'interpolate',
  'interpolateColors',
  'random',
  'Sequence',
  'Series',
  'spring',
  'useCurrentFrame',
  'useVideoConfig',
];
const IDENTIFIER = /^[a-z_$][\w$]*$/i;

const RUNTIME = JSON.stringify(COMPOSITION_RUNTIME);
const reExport = (names: readonly string[]): string => `export { ${names.join(', ')} } from ${RUNTIME};`;

/** The texts of the modules, by the names under which they are imported. */
export const sharedModules = (): Record<string, string> => ({
  [MOTION_SDK]: `export * from ${RUNTIME};`,
  ...Object.fromEntries(Object.entries(SDK_PARTS).map(([part, names]) => [part, reExport(names)])),
  [THREE_ENTRY]: [
    ...THREE_PACKAGES.map(
      (name, index) => `import * as $${index} from ${JSON.stringify(suppliedModule(name))};`,
    ),
    `import { bindFabrioThreeCanvas } from ${RUNTIME};`,
    'export const ThreeCanvas = bindFabrioThreeCanvas($0, $1);',
    reExport(['materialColor']),
  ].join('\n'),
  ...Object.fromEntries(
    Object.entries(FRAMEWORK).map(([specifier, name]) => [
      specifier,
      spread(name, namesOf(specifier), '$all.default ?? $all'),
    ]),
  ),
  [COMPOSITION_LIBRARY]: spread('FabrioRemotion', LIBRARY_NAMES),
});

function spread(object: string, names: readonly string[], usual?: string): string {
  return [
    `import { ${object} as $all } from ${RUNTIME};`,
    ...names.map((name) => `export const ${name} = $all.${name};`),
    usual ? `export default ${usual};` : '',
  ].join('\n');
}

/** A module says beforehand what it exports; our own copy of the package knows. */
function namesOf(specifier: string): string[] {
  const exported = Object.keys(createRequire(import.meta.url)(specifier));
  return exported.filter((name) => name !== 'default' && IDENTIFIER.test(name));
}
