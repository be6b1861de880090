// The application's own files with this worker among them, as an installation has its workers.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readdirSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';

const APPLICATION = resolve(import.meta.dirname, '../..');
/** Of an installation; the program itself stays where it is. */
const SHIPPED = ['config', 'public', 'plugins', 'skills', 'workflows', 'connectors', 'resources'];

export interface WorkerResources {
  /** For `QUILLION_RESOURCE_ROOT`. */
  readonly root: string;
  readonly worker: string;
  remove(): void;
}

export function installWorkers(): WorkerResources {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-workers-'));
  for (const name of readdirSync(APPLICATION)) {
    if (SHIPPED.includes(name)) symlinkSync(join(APPLICATION, name), join(root, name));
  }
  symlinkSync(import.meta.dirname, join(root, 'workers'));
  return {
    root,
    worker: join(root, 'workers', 'speaking_worker.py'),
    remove: () => rmSync(root, { recursive: true, force: true }),
  };
}

/** What a person registers to have a model speak through the worker. */
export function speakingAdapter(worker: string, more: object = {}) {
  return {
    ...{
      $schema: 'fabrio.model-adapter.v1',
      id: 'speaker',
      family: 'speakers',
      kind: 'audio',
      label: 'Speaker',
    },
    ...{ formats: ['safetensors'], operations: ['generate'], match: { filePatterns: ['talker-*'] } },
    voiceCatalog: { voices: [], referenceAudio: false, task: 'speech', voiceRequired: false },
    runtime: { transport: 'stdio-json', command: PYTHON, args: [worker] },
    ...more,
  };
}

/** The interpreter itself: what stands for it on the path may take longer to start than to speak. */
const PYTHON = execFileSync('python3', ['-c', 'import sys; print(sys.executable)'], {
  encoding: 'utf8',
}).trim();
