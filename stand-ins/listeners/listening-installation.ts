// An installation whose recogniser of speech needs no weights to download: it hears English with the one of ffmpeg.

import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { copyShippedConfiguration } from '../shipped-configuration.ts';
import { PYTHON } from '../workers/worker-resources.ts';
import { installRecognisers, RECOGNISER_WEIGHTS, WEIGHTS_SHA256 } from './recogniser-package.ts';

export interface ListeningInstallation {
  readonly root: string;
  /** What the server is started with. */
  readonly env: NodeJS.ProcessEnv;
  /** The processes that were started to listen, in their order. */
  starts(): number[];
  /** From now on nobody finishes listening, until it is called with false. */
  hold(isHeld?: boolean): void;
  remove(): void;
}

export function installListener(): ListeningInstallation {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-listening-'));
  const place = (path: string, content: string) => {
    mkdirSync(join(root, path, '..'), { recursive: true });
    writeFileSync(join(root, path), content);
    return join(root, path);
  };
  const config = copyShippedConfiguration(root);
  const subtitles = { engine: 'whisper', model: { fileName: 'ears.pt', sha256: WEIGHTS_SHA256 } };
  writeFileSync(join(config, 'media-tools.json'), JSON.stringify({ subtitles }));
  const model = place('ears/ears.pt', RECOGNISER_WEIGHTS);
  mkdirSync(join(root, 'workers', 'video-subtitles'), { recursive: true });
  cpSync(
    join(import.meta.dirname, 'transcribe.py'),
    join(root, 'workers', 'video-subtitles', 'transcribe.py'),
  );
  installRecognisers(root);
  const [starts, hold] = [join(root, 'ears', 'starts'), join(root, 'ears', 'hold')];
  return {
    root,
    env: { QUILLION_RESOURCE_ROOT: root, FABRIO_SUBTITLE_PYTHON: PYTHON, FABRIO_SUBTITLE_MODEL: model },
    starts: () => (existsSync(starts) ? readFileSync(starts, 'utf8').trim().split('\n').map(Number) : []),
    hold: (isHeld = true) => (isHeld ? writeFileSync(hold, '') : rmSync(hold, { force: true })),
    remove: () => rmSync(root, { recursive: true, force: true }),
  };
}
