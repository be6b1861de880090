// Recognisers that stay loaded, as an installation has them, and models for them as people keep them.
import { createHash } from 'node:crypto';
import { cpSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PYTHON } from '../workers/worker-resources.ts';

export const RECOGNISER_WEIGHTS = 'the weights of a model';
export const WEIGHTS_SHA256 = createHash('sha256').update(RECOGNISER_WEIGHTS).digest('hex');

/** Below the folder of an installation's resources. */
export function installRecognisers(root: string): void {
  mkdirSync(join(root, 'asr-windows-x64'));
  mkdirSync(join(root, 'python'));
  symlinkSync(PYTHON, join(root, 'python', 'python.exe'));
  const worker = join(root, 'workers', 'audio-transcription', 'recognize.py');
  cpSync(join(import.meta.dirname, 'recognize.py'), worker);
}

/** In a folder of its own, called by its label; answers the file of its weights. */
export function placeRecogniser(models: string, label: string, more: object = {}): string {
  const folder = join(models, label);
  mkdirSync(folder, { recursive: true });
  const weights = join(folder, 'ears.gguf');
  writeFileSync(weights, RECOGNISER_WEIGHTS);
  const artifacts = { weights: { file: 'ears.gguf', sha256: WEIGHTS_SHA256 } };
  const manifest = { label, loader: 'transcribe-gguf', artifacts, ...more };
  writeFileSync(join(folder, 'asr-model.json'), JSON.stringify(manifest));
  return weights;
}
