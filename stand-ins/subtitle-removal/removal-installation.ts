// An installation that can remove burnt-in subtitles and fill holes in pictures: its weights are a few words that say what its program tells of itself.
import { createHash } from 'node:crypto';
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { copyShippedConfiguration } from '../shipped-configuration.ts';
import { countedPython } from '../workers/counted-python.ts';

export interface RemovalInstallation {
  readonly env: NodeJS.ProcessEnv;
  starts(): number;
  /** How often its model has filled a hole in a picture. */
  fills(): number;
  /** Other weights, also declared unless they are foreign ones. */
  setWeights(told: object, isForeign?: boolean): void;
  remove(): void;
}

export function installSubtitleRemoval(): RemovalInstallation {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-removal-'));
  const config = copyShippedConfiguration(root);
  const models = join(root, 'models', 'subtitle-removal');
  const worker = join(root, 'workers', 'video-subtitle-removal');
  for (const folder of [models, worker]) mkdirSync(folder, { recursive: true });
  for (const file of ['process.py', 'models.py']) {
    cpSync(join(import.meta.dirname, file), join(worker, file));
  }
  const python = countedPython();

  function place(fileName: string, content: string) {
    writeFileSync(join(models, fileName), content);
    const sha256 = createHash('sha256').update(content).digest('hex');
    return { fileName, sha256, size: content.length };
  }
  function setWeights(told: object, isForeign = false): void {
    const repair = place('repair.pt', JSON.stringify(told));
    if (isForeign) return;
    const burnedSubtitles = {
      engine: 'ppocr-lama-temporal',
      device: 'cpu',
      threads: 1,
      neighborRadius: 1,
      maximumModelSide: 512,
      detector: place('detector.onnx', 'finds texts'),
      repair,
    };
    writeFileSync(join(config, 'media-tools.json'), JSON.stringify({ burnedSubtitles }));
  }
  setWeights({});
  const fills = join(models, 'repair.pt.fills');
  return {
    env: { QUILLION_RESOURCE_ROOT: root, FABRIO_SUBTITLE_PYTHON: python.python },
    starts: python.starts,
    fills: () => (existsSync(fills) ? readFileSync(fills).length : 0),
    setWeights,
    remove() {
      python.remove();
      rmSync(root, { recursive: true, force: true });
    },
  };
}
