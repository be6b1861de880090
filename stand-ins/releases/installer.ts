// A release as small as one can be: its runtime, whose programs are scripts, and a real installer around it.
import { createHash } from 'node:crypto';
import {
  chmodSync,
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { UPDATE_WORKER } from '../../desktop/release/runtime-layout.ts';
import { programOnPath } from '../../desktop/runtime/installed-browser.mjs';
import { type Publisher, run } from './publisher.ts';
import { releaseManifest } from './release-feed.ts';

/**
 * Makes a release out of one map from file names to contents, which `runtimeFiles` fills.
 * `installRelease` lays that map out as an installed folder, while `buildInstaller` packs it into
 * an archive, wraps this in an NSIS installer, signs it and describes it in a manifest. The
 * programs in the map are signed Node scripts, and its modules only import the scripts that stand
 * in this folder.
 */
const SCRIPTS = import.meta.dirname;
/** Each version of Debian calls it by another name. */
const SEVEN_ZIP = programOnPath('7zz') ?? programOnPath('7z') ?? '7zz';

/** Runs a script where it is told to, and otherwise the application beside it, as the programs of a release do. */
const program = (version: string) => `#!${process.execPath}
// Fabrio ${version}
const { pathToFileURL } = require('node:url');
const application = require('node:path').join(__dirname, 'resources/app.mjs');
const script = process.env.FABRIO_RUN_AS_SCRIPT ? process.argv.splice(2, 1)[0] : application;
import(pathToFileURL(script).href);
`;

/**
 * The script hands over its own folder, so `launch` gets the root that it was installed in.
 */
const launcher = (version: string) => `#!${process.execPath}
// Fabrio ${version}
import(${JSON.stringify(join(SCRIPTS, 'launcher.ts'))}).then(({ launch }) => launch(__dirname));
`;

/**
 * The path is absolute and quoted as JSON, so the module works from whatever folder it is written
 * to.
 */
const imports = (script: string) => `import ${JSON.stringify(join(SCRIPTS, script))};\n`;

export type RuntimeFiles = Readonly<Record<string, string>>;

/**
 * The programs carry their version in their second line, as `// Fabrio 1.0.1`. The publisher's
 * inspection reads the product version from there, and the signature covers it. The paths in
 * `layout` count from the root of an installation, not from the runtime's own folder.
 */
export function runtimeFiles(publisher: Publisher, version: string): RuntimeFiles {
  const layout = {
    version,
    currentDirectory: 'current',
    application: 'current/Fabrio.exe',
    launcher: 'Fabrio.exe',
  };
  return {
    'Fabrio.exe': publisher.signProgram(program(version)),
    'Fabrio-launcher.exe': publisher.signProgram(launcher(version)),
    'resources/app.mjs': imports('application.ts'),
    [UPDATE_WORKER]: imports('update-worker.ts'),
    'resources/install-ownership-manifest.json': JSON.stringify(layout),
    'resources/python/python.exe': 'python',
    'resources/python/runtime-manifest.json': '{}',
    'resources/ffmpeg/ffmpeg.exe': 'ffmpeg',
    'resources/ffmpeg/ffprobe.exe': 'ffprobe',
  };
}

export function writeFiles(folder: string, files: RuntimeFiles): void {
  for (const [name, content] of Object.entries(files)) {
    const path = join(folder, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
    // These are scripts with a `#!` line, which the system starts only if they are executable.
    if (name.endsWith('.exe')) chmodSync(path, 0o755);
  }
}

/** As an installer of that version would have left it, with the archive program for the next one. */
export function installRelease(publisher: Publisher, root: string, version: string): Record<string, string> {
  // The launcher leaves the map and becomes `Fabrio.exe` in the root; the application of the same
  // name goes into `current`, so neither overwrites the other.
  const { 'Fabrio-launcher.exe': stable = '', ...files } = runtimeFiles(publisher, version);
  writeFiles(root, { 'Fabrio.exe': stable });
  writeFiles(join(root, 'current'), files);
  const extractor = join(root, 'current/resources/windows-update-extractor');
  writeFiles(extractor, { '7z.dll': 'library', 'License.txt': 'licence' });
  copyFileSync(SEVEN_ZIP, join(extractor, '7z.exe'));
  const names = ['7z.exe', '7z.dll', 'License.txt'];
  const digest = (name: string) =>
    createHash('sha256')
      .update(readFileSync(join(extractor, name)))
      .digest('hex');
  // Digests are keyed by bare file name and taken from the files on disk, in the shape that a
  // scenario has as `extractorSha256`.
  return Object.fromEntries(names.map((name) => [name, digest(name)]));
}

/** The installer, and what is announced of it. `change` may do to the folder of its runtime what it likes. */
export function buildInstaller(
  publisher: Publisher,
  version: string,
  {
    files = runtimeFiles(publisher, version),
    change,
  }: { files?: RuntimeFiles; change?(runtime: string): void } = {},
) {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-installer-'));
  try {
    const runtime = join(folder, 'runtime');
    writeFiles(runtime, files);
    // Must come before packing, so that the change is part of the archive, the signature and the
    // digest.
    change?.(runtime);
    const payload = process.arch === 'arm64' ? 'app-arm64.7z' : 'app-64.7z';
    // Packing `.` from within the runtime puts its files at the top of the archive. `-snl` keeps
    // symbolic links as links, which matters if `change` made some.
    run(SEVEN_ZIP, ['a', '-snl', '-mx1', join(folder, payload), '.'], runtime);
    const script = [
      'Unicode true',
      'Name "Fabrio"',
      'OutFile "installer.exe"',
      'SilentInstall silent',
      'SetCompress off',
      `VIProductVersion "${version}.0"`,
      'VIAddVersionKey "ProductName" "Fabrio"',
      `VIAddVersionKey "ProductVersion" "${version}"`,
      `VIAddVersionKey "FileVersion" "${version}"`,
      'VIAddVersionKey "FileDescription" "Fabrio"',
      'VIAddVersionKey "LegalCopyright" "-"',
      'Section',
      '  InitPluginsDir',
      `  File "/oname=$PLUGINSDIR\\${payload}" "${payload}"`,
      'SectionEnd',
    ];
    writeFileSync(join(folder, 'installer.nsi'), script.join('\n'));
    run('makensis', ['-V2', 'installer.nsi'], folder);
    // Signing changes the file, so size and digest are taken only afterwards.
    publisher.signInstaller(join(folder, 'installer.exe'));
    const bytes = readFileSync(join(folder, 'installer.exe'));
    const sha256 = createHash('sha256').update(bytes).digest('hex');
    const manifest = releaseManifest(version, { size: bytes.length, sha256 });
    manifest.signature.certificateThumbprint = publisher.sha256;
    return { bytes, manifest };
  } finally {
    // Also runs when a tool fails; the answer holds the bytes in memory and needs no file.
    rmSync(folder, { recursive: true });
  }
}
