// A copy of the stand-in ComfyUI, which a test may write into and start as often as it likes.
import { cpSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** Has the layout of a portable ComfyUI: `python_embeded/python.exe` and `ComfyUI/main.py`. */
export interface ComfyFolder {
  readonly root: string;
  /** A ComfyUI that still runs from it ends. */
  remove(): void;
}

/** What a real one only does on a bad day; `ComfyUI/behaviour.py` says what each means. */
export interface ComfyBehaviour {
  busy: boolean;
  statsFail: boolean;
  freeFails: boolean;
  freed: number;
  prompts: number;
  loseAnswers: number;
  stepMs: number;
  heldAfter: number | null;
  loadMs: number;
  silentMs: number;
  outOfMemory: boolean;
  version: string;
  /** Only told. */
  pid: number;
}

/**
 * Each start from the folder behaves so at first. Without a graphics card ComfyUI needs an argument: it is saved as that
 * of the user, for every server that this process starts from now on.
 */
export function copyComfyFolder(atStart: Partial<ComfyBehaviour> = {}): ComfyFolder {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'fabrio-comfy-')));
  for (const name of ['python_embeded', 'ComfyUI']) {
    cpSync(join(import.meta.dirname, name), join(root, name), { recursive: true });
  }
  writeFileSync(join(root, 'ComfyUI', 'behaviour.json'), JSON.stringify(atStart));
  const launchArgs = join(root, 'launch-args.json');
  writeFileSync(launchArgs, JSON.stringify({ args: ['--cpu'] }));
  const { QUILLION_COMFY_LAUNCH_ARGS_FILE: before = '' } = process.env;
  process.env.QUILLION_COMFY_LAUNCH_ARGS_FILE = launchArgs;
  return {
    root,
    remove() {
      process.env.QUILLION_COMFY_LAUNCH_ARGS_FILE = before;
      rmSync(root, { recursive: true, force: true, maxRetries: 3 });
    },
  };
}

/** Changes and answers how the ComfyUI on a port behaves. */
export async function comfyBehaviour(
  port: number,
  change: Partial<ComfyBehaviour> = {},
): Promise<ComfyBehaviour> {
  const answer = await fetch(`http://127.0.0.1:${port}/behaviour`, {
    method: 'POST',
    body: JSON.stringify(change),
  });
  return answer.json() as Promise<ComfyBehaviour>;
}
