// A machine without a fitting Python, and a small one that can be fetched: it borrows the libraries of Debian's.
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join, resolve } from 'node:path';
import { hostedBytes, type ModelHost, startModelHost } from '../model-host/model-host.ts';
import { copyShippedConfiguration } from '../shipped-configuration.ts';
import { makeWheel } from './wheel.ts';

export interface PythonOffer {
  /** For the server or the application. */
  readonly env: NodeJS.ProcessEnv;
  readonly host: ModelHost;
  /** What the whole archive is declared to be. */
  declare(sha256?: string): void;
  remove(): void;
}

const DEBIAN_PYTHON = '/usr/bin/python3';
const digest = (file: string) => createHash('sha256').update(readFileSync(file)).digest('hex');

/** Of a small library that stands for a large one. */
function filesIn(name: string): Record<string, string> {
  const packages = join(import.meta.dirname, 'packages');
  const found = name.endsWith('.py')
    ? [name]
    : readdirSync(join(packages, name), { recursive: true, encoding: 'utf8' }).map((path) =>
        join(name, path),
      );
  // The recursive listing also names folders and other files; only Python sources go into the
  // wheel.
  const files = found.filter((path) => path.endsWith('.py'));
  return Object.fromEntries(files.map((path) => [path, readFileSync(join(packages, path), 'utf8')]));
}

export async function installPythonOffer(): Promise<PythonOffer> {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-python-offer-'));
  symlinkSync(join(import.meta.dirname, '../../workers'), join(root, 'workers'));
  const programs = join(root, 'bin');
  mkdirSync(programs);
  // Builds a single folder to serve as the whole PATH, with links to every program except those
  // whose name starts with "python". As in a normal search, the first folder that has a name wins.
  for (const folder of (process.env.PATH ?? '').split(delimiter).filter(existsSync)) {
    for (const name of readdirSync(folder)) {
      const link = join(programs, name);
      // The target is made absolute, because a relative one would be looked up from the folder of
      // the link.
      if (!name.startsWith('python') && !existsSync(link)) symlinkSync(resolve(folder, name), link);
    }
  }

  const packed = join(root, 'packed', 'python');
  mkdirSync(join(packed, 'bin'), { recursive: true });
  symlinkSync(DEBIAN_PYTHON, join(packed, 'bin', 'python3'));
  // With this file one level above the program, Python takes the folder for a virtual environment,
  // here one that also sees the packages of the system.
  writeFileSync(join(packed, 'pyvenv.cfg'), 'home = /usr/bin\ninclude-system-site-packages = true\n');
  const archive = join(root, 'python.tar.gz');
  // Packed from the parent folder, so every entry starts with "python/". The program goes in as a
  // link and works only where Debian's Python is installed.
  execFileSync('tar', ['-czf', archive, '-C', join(root, 'packed'), 'python']);
  const wheel = makeWheel(root, 'tiny', { 'tiny.py': '' });
  for (const [name, folder] of [
    ['torch', 'torch.py'],
    ['transformers', 'transformers'],
    ['qwen_tts', 'qwen_tts'],
  ] as const) {
    makeWheel(root, name, filesIn(folder));
  }

  const bytes = readFileSync(archive);
  // The path needs "/resolve/" in it, as the host redirects only such addresses to the bytes.
  const host = await startModelHost({ '/tools/resolve/python.tar.gz': hostedBytes(bytes) });
  const config = copyShippedConfiguration(root);
  writeFileSync(join(config, 'python-requirements.txt'), `tiny==1 --hash=sha256:${digest(wheel)}\n`);
  const settings = join(config, 'media-tools.json');
  const shipped = JSON.parse(readFileSync(settings, 'utf8'));
  // Writes the settings from the shipped ones each time, so calls don't add up: after `declare`
  // with a different hash, which no longer fits the archive, a call without one restores the right
  // one.
  const declare = (sha256 = digest(archive)) => {
    const url = `${host.origin}/tools/resolve/python.tar.gz`;
    const license = { name: 'PSF-2.0' };
    const python = {
      [process.platform]: { archive: { url, size: bytes.length, sha256, license }, packages: { size: 1000 } },
    };
    const modelPython = { packages: ['torch', 'transformers'], alone: ['qwen-tts'], aboutSize: 1000 };
    writeFileSync(settings, JSON.stringify({ ...shipped, python, modelPython }));
  };
  // Comes after the host has started, since the address holds its port, and before the return, so
  // that the offer is already in the settings.
  declare();
  return {
    env: { QUILLION_RESOURCE_ROOT: root, PATH: programs, PIP_NO_INDEX: '1', PIP_FIND_LINKS: root },
    host,
    declare,
    // Deletes the links in the folder but not what they point to, so the real workers and programs
    // stay.
    remove() {
      host.close();
      rmSync(root, { recursive: true, force: true });
    },
  };
}
