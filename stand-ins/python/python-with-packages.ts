// A Python that has Debian's libraries, and packages of ours in place of those that Debian lacks.
import { execFileSync } from 'node:child_process';
import { cpSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';

const DEBIAN_PYTHON = '/usr/bin/python3';
const TELL_VERSION = 'import sys; print("python%d.%d" % sys.version_info[:2], end="")';

/** `file` is its program, in a folder of its own; `packages` are files or folders of them. */
export function placePython(file: string, ...packages: readonly string[]): string {
  const version = execFileSync(DEBIAN_PYTHON, ['-c', TELL_VERSION], { encoding: 'utf8' });
  const home = dirname(dirname(file));
  const installed = join(home, 'lib', version, 'site-packages');
  for (const folder of [dirname(file), installed]) mkdirSync(folder, { recursive: true });
  symlinkSync(DEBIAN_PYTHON, file);
  writeFileSync(join(home, 'pyvenv.cfg'), 'home = /usr/bin\ninclude-system-site-packages = true\n');
  for (const each of packages) cpSync(each, join(installed, basename(each)), { recursive: true });
  return file;
}
