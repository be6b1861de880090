// The packages that the application loads while it runs, for whichever system the release is. What this machine has no use
// for itself comes from the registry.
import { spawnSync } from 'node:child_process';
import { cpSync, existsSync, globSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { isBuiltin } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/**
 * The values are the very words that `os` and `cpu` use in the lock file, so they are compared
 * without translation.
 */
export interface Target {
  platform: 'linux' | 'win32';
  arch: 'x64' | 'arm64';
}

/**
 * One entry under `packages` in the lock file, keyed by its place, such as
 * `node_modules/a/node_modules/b`. Without `os` or `cpu` it suits every system.
 */
interface LockedPackage {
  version: string;
  os?: string[];
  cpu?: string[];
  dependencies?: Record<string, string>;
  optionalDependencies?: Record<string, string>;
}

const MODULES = 'node_modules/';
/** Looked up by their names, for what compositions import. */
const NAMED = ['react', 'react-dom', 'three'];
/**
 * Only double quotes count, and a first character other than a dot, which leaves relative imports
 * out.
 */
const IMPORT = /(?:\bfrom|\bimport)\s*\(?\s*"([^".][^"]*)"/g;

/**
 * Works in two passes: `take` first gathers the places of all packages that are needed, then each
 * is copied from this machine or fetched. The places stay the same below `resources`, so Node
 * resolves them there as it does here.
 */
export function copyPackages(root: string, resources: string, target: Target): void {
  const { packages } = JSON.parse(readFileSync(join(root, 'package-lock.json'), 'utf8')) as {
    packages: Record<string, LockedPackage>;
  };
  const places = new Set<string>();

  /** Where Node would find it from there. */
  function placeOf(name: string, from: string): string | undefined {
    // From `node_modules/a/node_modules/b` it looks below b, then below `node_modules/a`, and last
    // at the top, where `folder` is empty and the search ends.
    for (let folder = from; ; folder = folder.slice(0, Math.max(0, folder.lastIndexOf(`/${MODULES}`)))) {
      const place = folder ? `${folder}/${MODULES}${name}` : `${MODULES}${name}`;
      if (packages[place]) return place;
      if (!folder) return undefined;
    }
  }

  function take(name: string, from: string): void {
    const place = placeOf(name, from);
    // A place that is already taken ends the recursion, also where packages depend on each other
    // in a circle.
    if (!place || places.has(place)) return;
    const found = packages[place]!;
    const { os = [target.platform], cpu = [target.arch], dependencies, optionalDependencies } = found;
    // What isn't for the target is left out before its own dependencies are looked at.
    if (!os.includes(target.platform) || !cpu.includes(target.arch)) return;
    places.add(place);
    for (const each of Object.keys({ ...dependencies, ...optionalDependencies })) take(each, place);
  }

  for (const name of [...importedPackages(join(resources, 'dist/programs')), ...NAMED]) {
    if (packages[MODULES + name]) take(name, '');
  }
  for (const place of places) {
    const name = place.slice(place.lastIndexOf(MODULES) + MODULES.length);
    const nested = new RegExp(`^${escaped(join(root, place))}[\\\\/]node_modules(?:[\\\\/]|$)`);
    // A package for another system is usually missing here, since npm passes over optional ones
    // that don't fit.
    if (existsSync(join(root, place))) {
      // Its own packages are judged by themselves.
      const filter = (path: string) => !nested.test(path);
      cpSync(join(root, place), join(resources, place), { recursive: true, dereference: true, filter });
    } else {
      fetchPackage(`${name}@${packages[place]!.version}`, join(resources, place));
    }
  }
}

/** The very version of the lock file, whatever system it is for. */
export function fetchPackage(spec: string, target: string): void {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-package-'));
  try {
    // On Windows npm is a command script, which can't be started without a shell.
    run('npm', ['pack', spec, '--silent', '--pack-destination', folder], process.platform === 'win32');
    const [archive = ''] = globSync('*.tgz', { cwd: folder });
    mkdirSync(target, { recursive: true });
    // Archives of npm hold everything in one top folder, which is dropped here.
    run('tar', ['-xzf', join(folder, archive), '-C', target, '--strip-components=1']);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Of a package that this machine may have no use for, and the lock file therefore no version. */
export function wantedVersion(root: string, name: string): string {
  const { packages } = JSON.parse(readFileSync(join(root, 'package-lock.json'), 'utf8'));
  // Without an entry it is the major version of the running Node: 22.11.0 gives 22.
  return packages[MODULES + name]?.version ?? process.versions.node.split('.', 1)[0];
}

export function run(program: string, args: readonly string[], shell = false): string {
  const { status, error, stdout, stderr } = spawnSync(program, args, { encoding: 'utf8', shell });
  // The status is null when the program could not be started, and then `error` says why.
  if (status !== 0) throw new Error(`${program} ${args[0]} failed: ${error?.message ?? stderr}`);
  return stdout;
}

function importedPackages(programs: string): Set<string> {
  const names = new Set<string>();
  for (const file of globSync('*.js', { cwd: programs })) {
    for (const [, specifier = ''] of readFileSync(join(programs, file), 'utf8').matchAll(IMPORT)) {
      const name = specifier.split('/', specifier.startsWith('@') ? 2 : 1).join('/');
      if (!isBuiltin(specifier)) names.add(name);
    }
  }
  return names;
}

const escaped = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
