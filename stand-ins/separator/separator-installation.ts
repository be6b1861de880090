// A separator of voices and music as an installation has it: its tool, its manifest, and models of a few bytes.
import { createHash } from 'node:crypto';
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PYTHON } from '../workers/worker-resources.ts';

export interface SeparatorInstallation {
  /** The pinned one. */
  readonly model: string;
  /** The models that the tool was started with, and their segments. */
  starts(): string[];
}

const PINNED = 'the weights that part a voice from its music';
/** The tool knows a model by so many bytes at its end. */
const KNOWN_BY_BYTES = 10_240_000;
export const OTHER_MODEL = { file: 'other.onnx', label: 'The other one' };

/** Below a folder of workers. */
export function installSeparator(workerRoot: string): SeparatorInstallation {
  const root = join(workerRoot, 'audio-separator');
  mkdirSync(join(root, 'models'), { recursive: true });
  const tool = join(root, 'audio-separator');
  writeFileSync(
    tool,
    `#!${PYTHON}\n${readFileSync(join(import.meta.dirname, 'audio-separator.py'), 'utf8')}`,
  );
  chmodSync(tool, 0o755);
  const other = Buffer.alloc(KNOWN_BY_BYTES, 'x');
  const md5 = createHash('md5').update(other).digest('hex');
  const data = {
    'download_checks.json': {
      mdx_download_list: { [`MDX-Net Model: ${OTHER_MODEL.label}`]: OTHER_MODEL.file },
    },
    'mdx_model_data.json': { [md5]: { primary_stem: 'Instrumental' } },
    'vr_model_data.json': {},
  };
  const place = (name: string, content: string | Buffer) => {
    writeFileSync(join(root, 'models', name), content);
    const sha256 = createHash('sha256').update(content).digest('hex').toUpperCase();
    return { file: `models/${name}`, size: Buffer.byteLength(content), sha256 };
  };
  place(OTHER_MODEL.file, other);
  const manifest = {
    model: place('voices.onnx', PINNED),
    metadata: Object.entries(data).map(([name, content]) => place(name, JSON.stringify(content))),
  };
  writeFileSync(join(root, 'runtime-manifest.json'), JSON.stringify(manifest));
  const starts = join(root, 'starts');
  return {
    model: join(root, 'models', 'voices.onnx'),
    starts: () => (existsSync(starts) ? readFileSync(starts, 'utf8').trim().split('\n') : []),
  };
}
