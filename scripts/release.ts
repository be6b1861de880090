// Puts together what a release of the application consists of, in a folder that runs on a machine without anything of it:
//   npm run release -- --out <folder> [--platform win32|linux] [--python <folder>] [--ffmpeg <folder>]
// Python and ffmpeg for Windows come from the folders that are named; those for Linux are taken from this machine otherwise.
import { createHash } from 'node:crypto';
import {
  copyFileSync,
  cpSync,
  existsSync,
  globSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { provisionWindowsInstallerExtractor } from '../desktop/release/installer/installer-extractor.ts';
import {
  APPLICATION_ARCHIVE,
  CURRENT,
  INSTALLER_NAME,
  OWNERSHIP_MANIFEST,
  RELEASE_LAUNCHER,
} from '../desktop/release/runtime-layout.ts';
import { APPLICATION_FILES } from '../local-backend/runtime/application-resources.ts';
import { fillFreshFolder } from './release/fresh-folder.ts';
import { takeMediaTools, takePython } from './release/linux-programs.ts';
import { copyPackages, fetchPackage, run, type Target, wantedVersion } from './release/packages.ts';
import { buildProgram, bundleScript } from './release/programs.ts';

const root = join(import.meta.dirname, '..');

/**
 * Leaves out "x.test.ts", "test-x.ts", and entries directly in a dist folder whose names begin
 * with a dot. "dist/programs/desktop.js" passes.
 */
const NOT_SHIPPED = /\.test\.ts$|[\\/]test-[^\\/]+\.ts$|[\\/]dist[\\/]\.\w+$/;
const MODULES = ['PIL', 'numpy', 'cv2'];

export interface ReleaseOptions {
  /**
   * Has to be empty or not there yet, or fillFreshFolder refuses it.
   */
  out: string;
  target: Target;
  python?: string | undefined;
  ffmpeg?: string | undefined;
}

/** Answers what the release lacks, and how it gets it. */
export const buildRelease = (options: ReleaseOptions): Promise<string[]> =>
  fillFreshFolder(options.out, () => fillRelease(options));

/**
 * An error thrown in here makes fillFreshFolder clear the folder again. What is merely lacking is
 * collected and returned instead, so the release stays and can be looked at.
 */
async function fillRelease({ out, target, python, ffmpeg }: ReleaseOptions): Promise<string[]> {
  const isWindows = target.platform === 'win32';
  const resources = join(out, 'resources');
  const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')) as { version: string };
  mkdirSync(resources, { recursive: true });

  const sources = copySources();
  try {
    // Builds inside the copy, whose dist is then among what can be taken over below.
    run(process.execPath, [join(sources, 'scripts/build-application.ts')]);
    const filter = (path: string) => !NOT_SHIPPED.test(path);
    for (const name of APPLICATION_FILES)
      cpSync(join(sources, name), join(resources, name), { recursive: true, filter });
  } finally {
    // Also after a failed build. The node_modules in there is a link, and only the link is
    // removed, not the packages behind it.
    rmSync(sources, { recursive: true });
  }
  copyPackages(root, resources, target);

  const node = join(resources, 'node', isWindows ? 'node.exe' : 'node');
  // Has to come before the programs, since buildProgram is handed this very file, the one for the
  // target and not the one running now.
  await takeNode(target, node);
  const programs = isWindows
    ? { [INSTALLER_NAME]: 'application-program.ts', [RELEASE_LAUNCHER]: 'launcher-program.ts' }
    : { Fabrio: 'application-program.ts' };
  for (const [name, script] of Object.entries(programs)) {
    await buildProgram(root, { entry: `desktop/programs/${script}`, node, version, target: join(out, name) });
  }
  const archive = join(out, APPLICATION_ARCHIVE);
  await bundleScript(root, 'desktop/programs/application-archive.ts', archive);
  // The digest of this one file tells the versions apart.
  const digest = createHash('sha256').update(readFileSync(join(resources, 'dist/programs/desktop.js')));
  // The archive gets a first line such as "// Fabrio 1.2.0" followed by 64 hex digits. It can only
  // be put there once bundleScript has written the archive and the build's dist lies in resources.
  writeFileSync(archive, `// Fabrio ${version} ${digest.digest('hex')}\n${readFileSync(archive, 'utf8')}`);
  writeJson(join(out, OWNERSHIP_MANIFEST), {
    version,
    currentDirectory: CURRENT,
    application: `${CURRENT}/${INSTALLER_NAME}`,
    launcher: INSTALLER_NAME,
    modelPolicy: 'models-are-the-users-own',
  });

  // The program that looks through project archives; its name changes with what it holds.
  const [program = ''] = globSync('dist/programs/archive-check-worker-*.js', { cwd: resources });
  const bytes = statSync(join(resources, program)).size;
  // The path of the program is relative to resources, with its dist/programs in front.
  writeJson(join(resources, 'archive/runtime-manifest.json'), { program, bytes });

  const lacks: string[] = [];
  // A folder that is named wins on Linux too; only without one are this machine's own programs
  // taken.
  if (ffmpeg) copyMediaTools(ffmpeg, resources, isWindows);
  else if (!isWindows) takeMediaTools(join(resources, 'ffmpeg'));
  if (python) cpSync(python, join(resources, 'python'), { recursive: true, dereference: true });
  else if (!isWindows) takePython(join(resources, 'python'));
  // Looks at what has really arrived, whichever way it came, so it has to follow the copying.
  // lackingPython also writes the manifest of Python.
  lacks.push(...lackingMediaTools(resources, isWindows), ...lackingPython(resources, isWindows));
  if (isWindows) {
    await provisionWindowsInstallerExtractor(resources, process.env).catch(() => {
      lacks.push(
        `7-Zip 26.01 for x64, without which it can't update itself: name its folder in FABRIO_UPDATE_7ZIP_ROOT, and the digests of its files in config/contracts/release/release-authority.json`,
      );
    });
  }
  return lacks;
}

/** A folder of their own: what earlier builds have left in this one is not shipped. */
function copySources(): string {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-release-'));
  // Tracked files and new ones that git doesn't ignore, as they are now, committed or not. With -z
  // names come unquoted and end in a zero byte, so the last piece of the split is empty.
  const files = run('git', ['-C', root, 'ls-files', '-z', '-co', '--exclude-standard']).split('\0');
  for (const file of files) {
    // Skips that empty piece, and files that git still lists although they have been deleted here.
    if (!file || !existsSync(join(root, file))) continue;
    mkdirSync(dirname(join(folder, file)), { recursive: true });
    copyFileSync(join(root, file), join(folder, file));
  }
  // Copied whole, because the listing above leaves out what git ignores in there.
  cpSync(join(root, 'public'), join(folder, 'public'), { recursive: true });
  // Lets the scripts in the copy find their packages without copying them. Windows makes a
  // junction without special rights; other systems ignore that word.
  symlinkSync(join(root, 'node_modules'), join(folder, 'node_modules'), 'junction');
  return folder;
}

/**
 * Uses the package in node_modules when it is the one for the target, and fetches it otherwise: a
 * release for win32 and x64 made on Linux needs "node-win-x64", which an install there normally
 * leaves out.
 */
async function takeNode({ platform, arch }: Target, file: string): Promise<void> {
  const name = `node-${platform === 'win32' ? 'win' : platform}-${arch}`;
  const own = join(root, 'node_modules', name);
  const fetched = mkdtempSync(join(tmpdir(), 'fabrio-node-'));
  try {
    if (!existsSync(own)) fetchPackage(`${name}@${wantedVersion(root, name)}`, fetched);
    const [program = ''] = globSync('bin/node{.exe,}', { cwd: existsSync(own) ? own : fetched });
    mkdirSync(dirname(file), { recursive: true });
    copyFileSync(join(existsSync(own) ? own : fetched, program), file);
  } finally {
    rmSync(fetched, { recursive: true });
  }
}

const fileName = (name: string, isWindows: boolean) => (isWindows ? `${name}.exe` : name);

/** Some builds keep their programs in "bin". */
function copyMediaTools(folder: string, resources: string, isWindows: boolean): void {
  const target = join(resources, 'ffmpeg');
  mkdirSync(target);
  for (const name of ['ffmpeg', 'ffprobe'].map((each) => fileName(each, isWindows))) {
    const found = [join(folder, name), join(folder, 'bin', name)].find((path) => existsSync(path));
    // One that isn't found is passed over here; lackingMediaTools reports it afterwards.
    if (found) copyFileSync(found, join(target, name));
  }
}

const lackingMediaTools = (resources: string, isWindows: boolean): string[] =>
  ['ffmpeg', 'ffprobe']
    .map((name) => fileName(name, isWindows))
    .filter((name) => !existsSync(join(resources, 'ffmpeg', name)))
    .map((name) => `${name}: name the folder that holds it with --ffmpeg`);

/**
 * Does two things: it answers what is lacking and, if the program is there, writes the manifest
 * with the modules that were found. With PIL and numpy but no cv2, the manifest names two and the
 * answer has one line.
 */
function lackingPython(resources: string, isWindows: boolean): string[] {
  const folder = join(resources, 'python');
  const program = join(folder, isWindows ? 'python.exe' : 'python3');
  if (!existsSync(program)) return ['Python: name its folder with --python'];
  // A module may be a folder, like "numpy", or a single file with endings, like
  // "cv2.cpython-312-x86_64-linux-gnu.so". A leftover "numpy-1.26.dist-info" doesn't count, as a
  // hyphen follows the name.
  const has = (name: string) => globSync(`**/{site,dist}-packages/${name}{,.*}`, { cwd: folder }).length > 0;
  writeJson(join(folder, 'runtime-manifest.json'), {
    program: fileName(isWindows ? 'python' : 'python3', isWindows),
    bytes: statSync(program).size,
    packages: MODULES.filter(has),
  });
  return MODULES.filter((name) => !has(name)).map(
    (name) => `${name}: install it into the Python of --python`,
  );
}

function writeJson(path: string, value: unknown): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, `${JSON.stringify(value, null, 2)}\n`);
}

// Importing buildRelease from elsewhere doesn't start a build.
if (import.meta.main) {
  const { values } = parseArgs({
    options: {
      out: { type: 'string' },
      platform: { type: 'string', default: process.platform },
      arch: { type: 'string', default: process.arch },
      python: { type: 'string' },
      ffmpeg: { type: 'string' },
    },
  });
  const { platform, arch, python, ffmpeg } = values;
  // The defaults come from this machine, so an unsupported one ends here too unless both are
  // named. The comparisons also narrow the strings to what Target accepts.
  if (!values.out || (platform !== 'win32' && platform !== 'linux') || (arch !== 'x64' && arch !== 'arm64')) {
    console.error('Usage: npm run release -- --out <folder> [--platform win32|linux] [--arch x64|arm64]');
    process.exit(1);
  }
  const out = resolve(values.out);
  const lacks = await buildRelease({ out, target: { platform, arch }, python, ffmpeg });
  console.log(`The release is in ${out}.`);
  for (const each of lacks) console.error(`It lacks ${each}.`);
  // An incomplete release is kept, but the command still counts as failed.
  process.exitCode = lacks.length ? 1 : 0;
}
