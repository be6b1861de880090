// For Fabrio's own program that takes out burnt-in lines: small models in place of the user's, and a Python that runs them.
import { createHash } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { placePython } from '../python/python-with-packages.ts';

/** Options of the runtime that starts the program. */
export function installSmallModels(root: string, threads = 1) {
  const models = join(root, 'models', 'subtitle-removal');
  mkdirSync(models, { recursive: true });
  const python = placePython(
    join(root, 'python', 'bin', 'python3'),
    join(import.meta.dirname, 'onnxruntime.py'),
  );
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
