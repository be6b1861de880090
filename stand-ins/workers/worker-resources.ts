// The application's own files with this worker among them, as an installation has its workers.
import { execFileSync } from 'node:child_process';
import {
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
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

/** Some files may be others than those that are shipped. */
export function installWorkers(changed: Readonly<Record<string, string>> = {}): WorkerResources {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-workers-'));
  for (const name of readdirSync(APPLICATION)) {
    if (SHIPPED.includes(name)) symlinkSync(join(APPLICATION, name), join(root, name));
  }
  symlinkSync(import.meta.dirname, join(root, 'workers'));
  for (const [path, content] of Object.entries(changed)) {
    // From above: nothing may be written through a link.
    const folders = path.split('/').slice(0, -1);
    for (const depth of folders.keys()) openUp(join(root, ...folders.slice(0, depth + 1)));
    rmSync(join(root, path), { force: true });
    writeFileSync(join(root, path), content);
  }
  return {
    root,
    worker: join(root, 'workers', 'speaking_worker.py'),
    remove: () => rmSync(root, { recursive: true, force: true }),
  };
}

/** In place of the link to a folder, a folder of links. */
function openUp(folder: string): void {
  if (!lstatSync(folder).isSymbolicLink()) return;
  const shipped = realpathSync(folder);
  rmSync(folder);
  mkdirSync(folder);
  for (const name of readdirSync(shipped)) symlinkSync(join(shipped, name), join(folder, name));
}

/** What a person registers to have a model speak through the worker. */
export function speakingAdapter(worker: string, more: object = {}) {
  return {
    $schema: 'fabrio.model-adapter.v1',
    id: 'speaker',
    family: 'speakers',
    kind: 'audio',
    label: 'Speaker',
    formats: ['safetensors'],
    operations: ['generate'],
    match: { filePatterns: ['talker-*'] },
    voiceCatalog: { voices: [], referenceAudio: false, task: 'speech', voiceRequired: false },
    runtime: { transport: 'stdio-json', command: PYTHON, args: [worker] },
    ...more,
  };
}

/** The same worker for pictures. It lies outside the workers of the application, where no contract binds it to speech. */
export const paintingAdapter = () => ({
  ...speakingAdapter(join(import.meta.dirname, 'speaking_worker.py')),
  id: 'painter',
  family: 'painters',
  label: 'Painter',
  kind: 'image',
  operations: ['generate', 'edit'],
  match: { filePatterns: ['painter-*'] },
  voiceCatalog: undefined,
  conditioning: [{ kind: 'image', roles: ['reference'], maxItems: 1 }],
  capabilities: { seed: { minimum: 0, maximum: 4294967295, step: 1, integer: true, default: 0 } },
});

/** The interpreter itself: what stands for it on the path may take longer to start than to speak. */
export const PYTHON = execFileSync('python3', ['-c', 'import sys; print(sys.executable)'], {
  encoding: 'utf8',
}).trim();
