// Opens a program in a hidden page and draws its frames. Each call has a limit: a script that never answers ends with its page.
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { isObject, textOf } from '../../../config/contracts/json-values.ts';
import type { MotionProgram } from '../../../config/contracts/motion/motion-program.ts';
import type { ProControlRequest } from '../../../config/contracts/motion/pro-controls.ts';
import {
  createMotionScriptDocument,
  type MotionAsset,
  type MotionOpenPayload,
  type MotionPageApi,
} from '../../../config/contracts/motion/script-page.ts';
import { HiddenPageLeft, openHiddenPage } from '../../runtime/hidden-page.ts';
import type { ProProgram } from './motionProCompiler.ts';

export interface MotionPage {
  /** What the program says of its own size and length. */
  geometry: unknown;
  resize(width: number, height: number): Promise<void>;
  controls(request: ProControlRequest): Promise<unknown>;
  seek(time: number): Promise<void>;
  frame(): Promise<Uint8Array>;
  close(): Promise<void>;
}

export interface MotionPageOptions {
  /** The script of the page, as it was built. */
  script: string;
  program: { source: string } | MotionProgram | ProProgram;
  /** Only its controls are wanted, and no picture. */
  controlOnly?: boolean;
  size: { width: number; height: number };
  renderId: string;
  folder: string;
  signal: AbortSignal;
}

const LOAD_MS = 10_000;
const CALL_MS = 6000;
const MESSAGE_LENGTH = 350;
/** A name that nobody can have. */
const SECURE_HOST = 'https://motion.invalid';

/** Fails with the code when the work takes longer. */
export async function within<Value>(
  work: Promise<Value>,
  milliseconds: number,
  late: string,
): Promise<Value> {
  const settled = new AbortController();
  const limit = sleep(milliseconds, undefined, { signal: settled.signal }).then(() => {
    throw failure(late);
  });
  limit.catch(() => {});
  try {
    return await Promise.race([work, limit]);
  } finally {
    settled.abort();
  }
}

export async function openMotionPage(options: MotionPageOptions): Promise<MotionPage> {
  const { script, program, size, controlOnly = false, renderId, folder, signal } = options;
  const address = 'compositionRuntime' in program ? `${SECURE_HOST}/${renderId}/` : undefined;
  const page = await openHiddenPage({ ...size, folder, signal });
  /** What the page was asked for, unless it went elsewhere or ended. */
  const answered = <Value>(work: Promise<Value>): Promise<Value> =>
    within(Promise.race([work, page.lost]), CALL_MS, 'motion_call_late').catch((error) => {
      signal.throwIfAborted();
      if (error instanceof HiddenPageLeft) throw failure('motion_script_left');
      throw failureOf(error).code.startsWith('motion_') ? error : failure('motion_export_broken');
    });

  async function call(method: keyof MotionPageApi, given: unknown): Promise<unknown> {
    const expression = `(async () => {
      try { return { ok: true, value: await __fboMotion.${method}(${JSON.stringify(given)}) }; }
      catch (error) { return { ok: false, message: String(error?.message || error).slice(0, ${MESSAGE_LENGTH}) }; }
    })()`;
    const answer = await answered(page.call(expression));
    if (isObject(answer) && answer.ok === true) return answer.value;
    const text = isObject(answer) ? textOf(answer.message) : '';
    throw text ? failure('motion_script_said', { text }) : failure('motion_script_failed');
  }

  let geometry: unknown;
  try {
    // How long the browser took to start says nothing about the script.
    const document = createMotionScriptDocument(script, renderId, true);
    await within(page.load(document, address), LOAD_MS, 'motion_load_late');
    let payload: MotionOpenPayload = { ...size };
    if ('source' in program) payload = { ...size, source: program.source };
    else {
      const { assets: held, ...rest } = program;
      const files: string[] = [];
      const assets: Record<string, MotionAsset> = {};
      for (const [path, { mime, bytes }] of held) {
        const file = join(folder, `asset-${files.length}`);
        await writeFile(file, bytes, { flag: 'wx' });
        assets[path] = { mime, file: files.length };
        files.push(file);
      }
      if (files.length > 0) await page.lendFiles(files);
      payload = { ...size, ...rest, assets, controlOnly };
    }
    geometry = await call('open', payload);
  } catch (error) {
    await page.close();
    throw error;
  }
  return Object.freeze({
    geometry,
    resize: (width: number, height: number) => answered(page.resize(width, height)),
    controls: (request: ProControlRequest) => call('controls', request),
    seek: async (time: number) => void (await call('seek', time)),
    frame: () => answered(page.capture()),
    close: page.close,
  });
}
