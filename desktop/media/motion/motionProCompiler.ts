// Makes one program for the page out of a Pro project: its own scripts, the runtime of compositions, and the packages that it locks.
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { type TransformFailure, transformSync } from 'esbuild';
import { failure } from '../../../config/contracts/failure.ts';
import {
  COMPOSITION_RUNTIME,
  MOTION_SDK,
  suppliedModule,
} from '../../../config/contracts/motion/composition-runtime.ts';
import type { MotionFiles } from '../../../config/contracts/motion/motion-archive.ts';
import { compileMotionProject, type MotionProgram } from '../../../config/contracts/motion/motion-program.ts';
import {
  type ProControlStateEntry,
  readProControlState,
} from '../../../config/contracts/motion/pro-controls.ts';
import { type MotionProDocument, readProDocument } from '../../../config/contracts/motion/pro-document.ts';
import {
  bundleMotionPackages,
  type MotionPackageBundle,
  type MotionPackageRequest,
} from './motionPackageBundle.ts';
import { LOCKING_FILES } from './motionPackageLock.ts';
import { sharedModules, THREE_ENTRY, THREE_PACKAGES } from './shared-modules.ts';

export interface ProProgram extends MotionProgram {
  controlValues: ProControlStateEntry[];
  proDocument?: MotionProDocument;
  compositionRuntime: string;
}

export interface ProCompilerOptions {
  /** Told of each package of the registry that a script imports. */
  external?(specifier: string): void;
  shared?: Record<string, string>;
}

export interface ProPreparation
  extends Pick<MotionPackageRequest, 'stage' | 'cache' | 'signal' | 'fetch' | 'registry'> {
  /** What was bundled last. Whoever moves a control asks for the same packages again and again. */
  bundles: Map<string, MotionPackageBundle>;
}

/**
 * Counted over the whole map, which the caller owns and passes in again for later calls.
 */
const KEPT_BUNDLES = 4;

/** `runtime` is the text of the runtime's module. */
export function compileProProject(
  files: MotionFiles,
  config: { entry: string },
  runtime: string,
  { external, shared = sharedModules() }: ProCompilerOptions = {},
): ProProgram {
  const program = compileMotionProject(files, config, {
    includeMedia: true,
    assetReferences: true,
    modules: shared,
    transform: plainScript,
    ...(external && {
      external(specifier) {
        // A part of the SDK that reaches this callback is refused at once, so it is never sought
        // among the locked packages.
        if (specifier.startsWith(`${MOTION_SDK}/`)) throw failure('motion_sdk_missing', { specifier });
        external(specifier);
      },
    }),
  });
  // Set after compiling, so it replaces whatever the project may have under this id.
  program.modules[COMPOSITION_RUNTIME] = runtime;
  const proDocument = readProDocument(files);
  return {
    ...program,
    controlValues: readProControlState(files),
    ...(proDocument && { proDocument }),
    compositionRuntime: COMPOSITION_RUNTIME,
  };
}

/**
 * Compiles the scripts first, as only that tells which packages they import, then bundles those
 * and adds them to the same program. The stage must be an empty folder.
 */
export async function prepareProProject(
  files: MotionFiles,
  config: { entry: string },
  runtime: string,
  { stage, bundles, ...preparation }: ProPreparation,
): Promise<ProProgram> {
  // One set of supplied modules serves both the scripts and the packages, so both agree on which
  // names are shared.
  const shared = sharedModules();
  const specifiers = new Set<string>();
  const external = (specifier: string) => void specifiers.add(specifier);
  const program = compileProProject(files, config, runtime, { external, shared });
  const { modules } = program;
  const drawsThree = Object.hasOwn(modules, suppliedModule(THREE_ENTRY));
  if (drawsThree) for (const name of THREE_PACKAGES) specifiers.add(name);
  // A project without such imports needs no lock file, and its stage stays untouched.
  if (specifiers.size === 0) return program;

  async function bundleIn(folder: string): Promise<MotionPackageBundle> {
    // A copy, because the set may grow before a second bundle is made.
    const wanted = [...specifiers];
    const key = bundleKey(files, wanted);
    const known = bundles.get(key);
    const made =
      known ??
      (await bundleMotionPackages({
        ...preparation,
        files,
        specifiers: wanted,
        // Only own names count, so one such as "constructor" isn't taken for a supplied module.
        shared: (name) => Object.hasOwn(shared, name),
        stage: folder,
      }));
    // The one that was used last goes last.
    bundles.delete(key);
    // A map keeps the order of insertion, so deleting and setting again moves a known bundle to
    // the end. A fifth bundle then pushes out the first key, the one unused for longest. A bundle
    // that fails never gets here and changes nothing.
    bundles.set(key, made);
    if (bundles.size > KEPT_BUNDLES) bundles.delete(bundles.keys().next().value!);
    return made;
  }
  let bundle = await bundleIn(stage);
  const lacksThree = THREE_PACKAGES.some((name) => !specifiers.has(name));
  // That a package, and not a script, imports the shared entry is known only once it has been
  // bundled. If some of the extra packages weren't asked for, everything is bundled again with
  // them.
  if (!drawsThree && bundle.knownShared.has(THREE_ENTRY) && lacksThree) {
    for (const name of THREE_PACKAGES) specifiers.add(name);
    // A folder of its own, since unpacking creates "node_modules" and would fail where the first
    // bundle has left one.
    bundle = await bundleIn(join(stage, 'renderer'));
  }
  Object.assign(modules, bundle.modules);
  // The bundled packages import these from outside their bundle, so the program has to hold them
  // under the same ids.
  for (const name of bundle.knownShared) modules[suppliedModule(name)] = shared[name]!;
  for (const [specifier, id] of bundle.imports) {
    const source = JSON.stringify(id);
    // "export *" leaves out the default. Reading it from the namespace gives undefined for a
    // package that has none, where naming it in an export would keep the module from linking.
    modules[suppliedModule(specifier)] =
      `import * as $all from ${source};\nexport * from ${source};\nexport default $all.default;`;
  }
  return program;
}

/**
 * The order of the specifiers counts: the same two names the other way round give another key. A
 * locking file that is absent counts like an empty one.
 */
function bundleKey(files: MotionFiles, specifiers: readonly string[]): string {
  const hash = createHash('sha256').update(JSON.stringify(specifiers));
  for (const path of LOCKING_FILES) hash.update(`\n${path}\n`).update(files.get(path) ?? '');
  return hash.digest('hex');
}

/** Without types, and with calls in place of elements. */
function plainScript(source: string, path: string): string {
  // The path must have an extension; "Scene.TSX" is read as "tsx".
  const extension = /\.(\w+)$/.exec(path)![1]!.toLowerCase();
  if (extension === 'mjs' || extension === 'cjs') return source;
  const transformed = (loader: 'ts' | 'tsx' | 'jsx') => {
    try {
      return transformSync(source, {
        loader,
        jsx: 'automatic',
        jsxDev: false,
        target: 'esnext',
        charset: 'utf8',
        sourcefile: path,
        logLevel: 'silent',
        tsconfigRaw: {},
      }).code;
    } catch (error) {
      // An error without a list of messages isn't about the syntax of the script and is passed on
      // as it is.
      const [first] = (error as TransformFailure).errors ?? [];
      if (!first) throw error;
      const { text, location } = first;
      throw failure('motion_script_unreadable', { path, line: location?.line ?? 1, text }, { cause: error });
    }
  };
  if (extension === 'mts') return transformed('ts');
  // Plain "js" is read as "jsx" too, so elements are allowed in it.
  if (extension !== 'ts') return transformed(extension === 'tsx' ? 'tsx' : 'jsx');
  // Types come first, because "<T>value" is a cast in "ts" but opens an element in "tsx". If both
  // readings fail, the failure of the second is the one reported.
  try {
    return transformed('ts');
  } catch {
    // It may hold elements all the same.
    return transformed('tsx');
  }
}
