// A Python with Pillow and OpenCV, that keeps count of what it was started for.
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export interface CountedPython {
  readonly python: string;
  starts(): number;
  remove(): void;
}

/** The one that Debian's packages for Python are installed for. */
const DEBIAN_PYTHON = '/usr/bin/python3';

export function countedPython(): CountedPython {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-python-'));
  const [python, log] = [join(folder, 'python'), join(folder, 'starts')];
  writeFileSync(python, `#!/bin/sh\necho >> '${log}'\nexec ${DEBIAN_PYTHON} "$@"\n`, { mode: 0o755 });
  return {
    python,
    starts: () => (existsSync(log) ? readFileSync(log).length : 0),
    remove: () => rmSync(folder, { recursive: true, force: true }),
  };
}
