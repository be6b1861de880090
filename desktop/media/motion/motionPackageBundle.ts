// Makes modules for a page out of the packages that a motion project has locked. They are laid out so that each finds exactly the
// packages that the lock file gives it, and only read: nothing of them is started here.
import { mkdir, readFile, realpath, symlink } from 'node:fs/promises';
import { dirname, join, posix, relative, sep } from 'node:path';
import { parse } from '@babel/parser';
import { type BuildFailure, build, type OutputFile, type Plugin } from 'esbuild';
import { failure, isFailure } from '../../../config/contracts/failure.ts';
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { MOTION_SDK, suppliedModule } from '../../../config/contracts/motion/composition-runtime.ts';
import type { MotionFiles } from '../../../config/contracts/motion/motion-archive.ts';
import {
  importedBy,
  type Replacement,
  replacedParts,
  visitSyntax,
} from '../../../config/contracts/motion/motion-program.ts';
import { isInside } from '../../../local-backend/files/contained-path.ts';
import { type LockedArchives, lockedArchive } from './locked-archives.ts';
import { type LockedPackageRecord, readMotionPackageGraph } from './motionPackageLock.ts';
import { unpackPackage } from './unpack-package.ts';

export interface MotionPackageRequest extends LockedArchives {
  files: MotionFiles;
  /** What the project and Fabrio's own modules import by bare names. */
  specifiers: readonly string[];
  /** Whether Fabrio supplies a module of this name. */
  shared(name: string): boolean;
  /** An empty folder. */
  stage: string;
  /** The address of the registry. */
  registry: string;
}

export interface MotionPackageBundle {
  /** By their ids. */
  modules: Record<string, string>;
  /** The module of each specifier. */
  imports: Map<string, string>;
  /** What the packages import of Fabrio's own modules. */
  knownShared: Set<string>;
}

const ENTRY = 'fbo-motion-npm:';
const SUPPLIED = suppliedModule('');
const SHARED = 'fabrio';
/** Of all packages of a project together. */
const MAX_UNPACKED_BYTES = 1024 ** 3;
const DATA_FILES = ['.svg', '.png', '.jpg', '.webp', '.woff', '.woff2', '.wasm'];

const moduleId = (path: string): string => `fbo-dependency:${path}`;

export async function bundleMotionPackages(request: MotionPackageRequest): Promise<MotionPackageBundle> {
  const { specifiers, shared, signal } = request;
  const stage = await unpacked(request);
  const knownShared = new Set<string>();
  const { outputFiles } = await build({
    absWorkingDir: stage,
    entryPoints: specifiers.map((specifier, index) => ({ in: ENTRY + specifier, out: `entry-${index}` })),
    outdir: join(stage, 'bundle'),
    entryNames: '[name]',
    chunkNames: 'chunks/[name]-[hash]',
    bundle: true,
    splitting: true,
    minify: true,
    write: false,
    platform: 'browser',
    format: 'esm',
    target: 'chrome132',
    logLevel: 'silent',
    define: { 'process.env.NODE_ENV': '"production"' },
    loader: Object.fromEntries(DATA_FILES.map((extension) => [extension, 'dataurl'])),
    tsconfigRaw: {},
    plugins: [lockedModules(stage, shared, knownShared)],
  }).catch((error: BuildFailure) => {
    const own = error.errors?.map(({ detail }) => detail).find(isFailure);
    if (own || !error.errors?.[0]) throw own ?? error;
    throw failure('motion_package_unbundled', { text: error.errors[0].text }, { cause: error });
  });
  signal.throwIfAborted();
  return {
    modules: pageModules(join(stage, 'bundle'), outputFiles),
    imports: new Map(specifiers.map((specifier, index) => [specifier, moduleId(`entry-${index}.js`)])),
    knownShared,
  };
}

/** Answers the stage by its real path, which the bundler will tell of its files. */
async function unpacked(request: MotionPackageRequest): Promise<string> {
  const { files, specifiers, shared, registry, cache, signal } = request;
  const { direct, records } = readMotionPackageGraph(files, specifiers, shared, registry);
  await mkdir(cache, { recursive: true });
  await mkdir(request.stage, { recursive: true });
  const stage = await realpath(request.stage);
  await mkdir(join(stage, 'node_modules'));
  /** The folder in which a package lies, with links to what it imports beside it. */
  const homes = new Map<LockedPackageRecord, string>();
  const placeOf = (record: LockedPackageRecord) => join(homes.get(record)!, record.name);
  let room = MAX_UNPACKED_BYTES;
  for (const record of records.values()) {
    signal.throwIfAborted();
    const { name, version } = record;
    homes.set(record, join(stage, 'locked', String(homes.size), 'node_modules'));
    room -= await unpackPackage(await lockedArchive(record, request), name, placeOf(record), room);
    const identity = objectOf(JSON.parse(await readFile(join(placeOf(record), 'package.json'), 'utf8')));
    if (identity.name !== name || identity.version !== version) {
      throw failure('motion_package_identity', { name });
    }
  }
  const link = async (place: string, record: LockedPackageRecord) => {
    await mkdir(dirname(place), { recursive: true });
    await symlink(placeOf(record), place, process.platform === 'win32' ? 'junction' : 'dir');
  };
  for (const [record, home] of homes) {
    for (const [name, child] of record.children) {
      // Another version of itself lies within it, where it is found first.
      const folder = name === record.name ? join(home, name, 'node_modules') : home;
      if (child !== record) await link(join(folder, name), child);
    }
  }
  for (const [name, record] of direct) await link(join(stage, 'node_modules', name), record);
  return stage;
}

function lockedModules(stage: string, shared: (name: string) => boolean, knownShared: Set<string>): Plugin {
  return {
    name: 'fabrio-motion-lock',
    setup(bundler) {
      bundler.onResolve({ filter: /.*/ }, ({ path }) => {
        if (path.startsWith(ENTRY)) {
          return bundler.resolve(path.slice(ENTRY.length), { kind: 'import-statement', resolveDir: stage });
        }
        if (path.startsWith(SUPPLIED)) return { path, external: true };
        if (shared(path)) {
          knownShared.add(path);
          return { path, namespace: SHARED };
        }
        if (path.startsWith(`${MOTION_SDK}/`)) throw failure('motion_sdk_missing', { specifier: path });
        return undefined;
      });
      bundler.onLoad({ filter: /.*/, namespace: SHARED }, ({ path }) => {
        const source = JSON.stringify(SUPPLIED + path);
        const isOwn = path === MOTION_SDK || path.startsWith(`${MOTION_SDK}/`);
        return { contents: `export * from ${source};${isOwn ? '' : `export { default } from ${source};`}` };
      });
      bundler.onLoad({ filter: /.*/, namespace: 'file' }, async ({ path }) => {
        if (!isInside(stage, await realpath(path))) throw failure('motion_package_outside');
        return undefined;
      });
    },
  };
}

/** The files of the bundler name each other by their places; in a page they do so by their ids. */
function pageModules(root: string, outputs: readonly OutputFile[]): Record<string, string> {
  const texts = new Map(outputs.map((file) => [relative(root, file.path).split(sep).join('/'), file.text]));
  const entries = [...texts].map(([path, text]) => {
    if (path.endsWith('.css')) return [moduleId(path), styleModule(text)];
    const style = path.replace(/\.js$/, '.css');
    const imported = texts.has(style) ? `import ${JSON.stringify(moduleId(style))};\n` : '';
    return [moduleId(path), imported + scriptModule(path, text, texts)];
  });
  return Object.fromEntries(entries);
}

const styleModule = (css: string): string =>
  [
    "const style = document.createElement('style');",
    `style.textContent = ${JSON.stringify(css)};`,
    'document.head.append(style);',
  ].join('\n');

function scriptModule(path: string, text: string, texts: ReadonlyMap<string, string>): string {
  // A large package takes a second to parse, and most have no other file.
  if (!/["'`]\.\.?\//.test(text)) return text;
  const parts: Replacement[] = [];
  visitSyntax(parse(text, { sourceType: 'module', createImportExpressions: true }).program, (node) => {
    const source = importedBy(node);
    const reference = source?.type === 'StringLiteral' ? textOf(source.value) : '';
    if (!source || !reference.startsWith('.')) return;
    const target = posix.join(posix.dirname(path), reference);
    if (!texts.has(target)) throw failure('motion_package_module_missing', { path: target });
    parts.push({ start: source.start, end: source.end, text: JSON.stringify(moduleId(target)) });
  });
  return replacedParts(text, parts);
}
