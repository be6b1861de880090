// Finds the RVC runtime that the user has on this machine. Files alone tell: nothing is started for it.
import { isAbsolute, join } from 'node:path';
import { isFile, realPathOf } from '../../files/path-facts.ts';
import { chooseFound, type Found, type IsKnown } from './found-programs.ts';
import { configuredRuntimeCandidates } from './runtime-folders.ts';

export interface RvcRuntime extends Found {
  readonly root: string;
  readonly python: string;
  readonly modulePath: string;
}

/** The files by which each generation of the package is told. */
const LAYOUTS = [
  {
    module: 'infer/vc/modules.py',
    required: ['config.json', 'preprocessor_config.json', 'pytorch_model.bin'].map(
      (name) => `assets/hubert_base/${name}`,
    ),
  },
  { module: 'infer/modules/vc/modules.py', required: ['assets/hubert/hubert_base.pt'] },
];
export const RVC_MODULES = LAYOUTS.map(({ module }) => module);
const INTERPRETERS = ['runtime/python.exe', '.venv/Scripts/python.exe', '.venv/bin/python'];

export const rvcRuntimesIn = (roots: readonly unknown[]) =>
  configuredRuntimeCandidates(absolute(roots))
    .values()
    .map(runtimeIn)
    .filter((runtime) => runtime !== undefined);

export const discoverRvcRuntime = (roots: readonly unknown[], isKnown: IsKnown): RvcRuntime | undefined =>
  chooseFound(rvcRuntimesIn(roots), isKnown);

/** Each once, in their order. */
export const absolute = (roots: readonly unknown[]): string[] => [
  ...new Set(roots.filter((root): root is string => typeof root === 'string' && isAbsolute(root))),
];

function runtimeIn(root: string): RvcRuntime | undefined {
  const has = (name: string) => isFile(join(root, name));
  const layout = LAYOUTS.find(({ module, required }) => has(module) && required.every(has));
  const interpreter = layout && INTERPRETERS.find(has);
  if (!interpreter) return undefined;
  const real = realPathOf(root) ?? root;
  // The interpreter of a virtual environment knows its packages only under its own name.
  return { root: real, python: join(real, interpreter), modulePath: join(real, layout.module) };
}
