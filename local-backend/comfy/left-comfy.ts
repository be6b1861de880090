/*
 * Which ComfyUI this server has started, and with what. It outlives a server that is killed: the next one knows it again by
 * the time of its start, and goes on with it as its own.
 */
import { isObject } from '../../config/contracts/json-values.ts';
import { atomicFile, readJson } from '../files/atomic-file.ts';
import { signedJson, writtenHere } from '../files/written-here.ts';
import { type CreatedProcess, readProcessIdentity } from '../processes/process-identity.ts';

/** With what it was started. */
export interface StartedWith {
  signature?: string;
  root: string;
  launchArgs: string;
  disablePinnedMemoryOnWindowsRocm: boolean;
}

export interface LeftComfy extends StartedWith {
  pid: number;
}

interface Note {
  comfy: CreatedProcess;
  /** Who has it, as long as he lives. */
  server: CreatedProcess;
  startedWith: StartedWith;
}

export interface ComfyNote {
  write(pid: number, startedWith: StartedWith): Promise<void>;
  /** One that runs on, and is nobody's any more. */
  find(): Promise<LeftComfy | undefined>;
}

const NAME = 'started ComfyUI';

export function createComfyNote(file: string): ComfyNote {
  const runs = async ({ pid, creation }: CreatedProcess) => {
    const found = await readProcessIdentity(pid);
    return found !== null && found.creation === creation;
  };

  return Object.freeze({
    async write(pid, startedWith) {
      const [comfy, server] = await Promise.all([pid, process.pid].map(readProcessIdentity));
      if (comfy && server)
        await atomicFile(file, signedJson(NAME, { comfy, server, startedWith } satisfies Note));
    },
    async find() {
      const note = writtenHere(NAME, await readJson(file, undefined));
      if (![note?.comfy, note?.server, note?.startedWith].every(isObject)) return undefined;
      const { comfy, server, startedWith } = note as unknown as Note;
      const isLeft = (await runs(comfy)) && !(await runs(server));
      return isLeft ? { ...startedWith, pid: comfy.pid } : undefined;
    },
  } satisfies ComfyNote);
}
