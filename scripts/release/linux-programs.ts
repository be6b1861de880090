// Takes programs of this machine along with all that they load, so that they run on another one that has none of it.
import {
  chmodSync,
  copyFileSync,
  cpSync,
  existsSync,
  globSync,
  mkdirSync,
  realpathSync,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { run } from './packages.ts';

const PACKAGES = ['PIL', 'numpy', 'cv2*.so'];
/** What Python has compiled counts for as long as the times agree. */
const WHOLE = { recursive: true, dereference: true, preserveTimestamps: true };
const SYSTEM_PACKAGES = '/usr/lib/python3/dist-packages';

/** ffmpeg and ffprobe. */
export function takeMediaTools(folder: string): void {
  mkdirSync(join(folder, 'bin'), { recursive: true });
  const programs = ['ffmpeg', 'ffprobe'].map(
    (name) => [name, realpathSync(run('which', [name]).trim())] as const,
  );
  takeLibraries(
    programs.map(([, path]) => path),
    folder,
  );
  for (const [name, path] of programs) {
    copyFileSync(path, join(folder, 'bin', name));
    writeStarter(folder, name);
  }
}

/** Python with what the workers of the application import. */
export function takePython(folder: string): void {
  const program = realpathSync('/usr/bin/python3');
  const version = basename(program);
  const [library, packages] = [join(folder, 'lib', version), join(folder, 'lib/python3/dist-packages')];
  mkdirSync(join(folder, 'bin'), { recursive: true });
  copyFileSync(program, join(folder, 'bin/python3'));
  const filter = (path: string) =>
    !/\/(?:test|tests|idlelib|tkinter|ensurepip|config-[^/]+)(?:\/|$)/.test(path);
  cpSync(join('/usr/lib', version), library, { ...WHOLE, filter });
  for (const pattern of PACKAGES) {
    const found = globSync(pattern, { cwd: SYSTEM_PACKAGES });
    if (found.length === 0) throw new Error(`This machine's Python lacks ${pattern}`);
    for (const name of found) {
      cpSync(join(SYSTEM_PACKAGES, name), join(packages, name), { ...WHOLE, filter });
    }
  }
  takeLibraries([program, ...globSync(`${folder}/lib/**/*.so`)], folder);
  writeStarter(folder, 'python3');
}

/** All that the programs and modules load, with the loader that belongs to it. */
function takeLibraries(files: readonly string[], folder: string): void {
  const target = join(folder, 'lib/system');
  mkdirSync(target, { recursive: true });
  const lines = run('ldd', files).split('\n');
  for (const line of lines) {
    const path = /(?:=> |^\s)(\/\S+) \(0x/.exec(line)?.[1];
    if (path && !existsSync(join(target, basename(path)))) copyFileSync(path, join(target, basename(path)));
  }
}

function writeStarter(folder: string, name: string): void {
  const [loader = ''] = globSync('lib/system/ld-linux*', { cwd: folder });
  const lines = [
    '#!/bin/sh',
    'here=$(dirname "$(readlink -f "$0")")',
    `exec "$here/${loader}" --argv0 "$here/${name}" --library-path "$here/lib/system" "$here/bin/${name}" "$@"`,
  ];
  writeFileSync(join(folder, name), `${lines.join('\n')}\n`);
  chmodSync(join(folder, name), 0o755);
}
