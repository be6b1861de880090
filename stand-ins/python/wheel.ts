// A package as pip installs it, of a few files.
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';

const MAKE_WHEEL = `import json, sys, zipfile
file, name, files = sys.argv[1], sys.argv[2], json.loads(sys.argv[3])
with zipfile.ZipFile(file, "w") as wheel:
    for path, content in files.items():
        wheel.writestr(path, content)
    wheel.writestr(f"{name}-1.dist-info/METADATA", f"Metadata-Version: 2.1\\nName: {name}\\nVersion: 1\\n")
    wheel.writestr(f"{name}-1.dist-info/WHEEL", "Wheel-Version: 1.0\\nRoot-Is-Purelib: true\\nTag: py3-none-any\\n")
    wheel.writestr(f"{name}-1.dist-info/RECORD", "")
`;

/** Answers its file. Whoever names the folder in `PIP_FIND_LINKS` has it found there. */
export function makeWheel(folder: string, name: string, files: Readonly<Record<string, string>>): string {
  const wheel = join(folder, `${name}-1-py3-none-any.whl`);
  execFileSync('/usr/bin/python3', ['-c', MAKE_WHEEL, wheel, name, JSON.stringify(files)]);
  return wheel;
}
