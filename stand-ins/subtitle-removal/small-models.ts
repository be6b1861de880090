// For Fabrio's own program that takes out burnt-in lines: small models in place of the user's, and a Python that runs them.
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { cpSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const DEBIAN_PYTHON = '/usr/bin/python3';
const TELL_VERSION = 'import sys; print("python%d.%d" % sys.version_info[:2], end="")';

/** Options of the runtime that starts the program. */
export function installSmallModels(root: string, threads = 1) {
  const folder = join(root, 'python');
  const version = execFileSync(DEBIAN_PYTHON, ['-c', TELL_VERSION], { encoding: 'utf8' });
  const packages = join(folder, 'lib', version, 'site-packages');
  const models = join(root, 'models', 'subtitle-removal');
  for (const each of [join(folder, 'bin'), packages, models]) mkdirSync(each, { recursive: true });
  const python = join(folder, 'bin', 'python3');
  symlinkSync(DEBIAN_PYTHON, python);
  writeFileSync(join(folder, 'pyvenv.cfg'), 'home = /usr/bin\ninclude-system-site-packages = true\n');
  cpSync(join(import.meta.dirname, 'onnxruntime.py'), join(packages, 'onnxruntime.py'));
  const declared = (fileName: string) => {
    writeFileSync(join(models, fileName), fileName);
    const sha256 = createHash('sha256').update(fileName).digest('hex');
    return { fileName, size: fileName.length, sha256 };
  };
  return {
    resourceRoot: root,
    env: { ...process.env, FABRIO_SUBTITLE_PYTHON: python },
    config: {
      ...{ engine: 'ppocr-lama-temporal', device: 'cpu', threads, neighborRadius: 1 },
      ...{ maximumModelSide: 256, detector: declared('detector.onnx'), repair: declared('repair.onnx') },
    },
  };
}
