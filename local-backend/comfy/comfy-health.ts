// What a ComfyUI on a port of this machine is doing, by its own word. Nothing here starts or loads anything.
import { type ClientRequest, request } from 'node:http';
import { failure, messageOf } from '../../config/contracts/failure.ts';
import { isFiniteNumber, isObject, listOf, objectOf, textOf } from '../../config/contracts/json-values.ts';
import type { ComfyAccelerator, ComfyHealth } from './comfy-access.ts';

const SILENT = 'HEALTH_TIMEOUT';
const SILENCE_MS = 1500;
/**
 * With 1500 ms of allowed silence a step lasts 150 ms, and the tenth step without data ends the
 * request.
 */
const SILENCE_STEPS = 10;
const RELEASE_MS = 5000;
/** A queue holds the whole graph of each run that waits in it. */
const MAX_CHARACTERS = 20 * 1024 * 1024;

interface LocalAnswer {
  status: number;
  text: string;
}

/**
 * Resolves for whatever status comes back; judging it is left to the callers. Without `silenceMs`
 * nothing watches for silence, so such a caller has to bring a `signal` to bound the wait.
 */
function ask(
  port: number,
  path: string,
  { body, silenceMs, signal }: { body?: object; silenceMs?: number; signal?: AbortSignal },
): Promise<LocalAnswer> {
  return new Promise((resolve, reject) => {
    const headers = body && { 'Content-Type': 'application/json' };
    const method = body ? 'POST' : 'GET';
    const sent = request({ host: '127.0.0.1', port, path, method, headers, signal }, (response) => {
      let text = '';
      response.setEncoding('utf8');
      response.on('data', (chunk: string) => {
        // What is cut off is no JSON any more.
        if (text.length < MAX_CHARACTERS) text += chunk;
      });
      response.on('end', () => resolve({ status: response.statusCode ?? 0, text }));
      response.on('error', reject);
    });
    if (silenceMs !== undefined) endWhenSilent(sent, silenceMs);
    sent.on('error', reject);
    sent.end(body && JSON.stringify(body));
  });
}

/** In steps: of the time for which the computer stands still, no more than one of them counts. */
function endWhenSilent(sent: ClientRequest, silenceMs: number): void {
  let steps = 0;
  const timer = setInterval(() => {
    steps += 1;
    // The error given to `destroy` comes out through the error handlers in `ask`, so the promise
    // rejects with exactly this message, by which `probeComfy` recognises silence.
    if (steps === SILENCE_STEPS) sent.destroy(new Error(SILENT));
  }, silenceMs / SILENCE_STEPS);
  sent.on('response', (response) =>
    response.on('data', () => {
      // Each chunk starts the count anew, so a long answer may take longer than the limit as long
      // as it keeps flowing. Headers alone don't reset it.
      steps = 0;
    }),
  );
  // Fires after success and failure alike; without it the interval would go on and keep the
  // process alive.
  sent.on('close', () => clearInterval(timer));
}

export async function requestJson(port: number, pathname: string, timeoutMs = SILENCE_MS): Promise<unknown> {
  const { status, text } = await ask(port, pathname, { silenceMs: timeoutMs });
  if (status !== 200) throw new Error(`HTTP_${status}`);
  return JSON.parse(text);
}

/**
 * Asks for the queue first and for the version and device only if that answer is usable. Failed
 * requests become part of the verdict instead of being thrown.
 */
export async function probeComfy(port: number): Promise<ComfyHealth> {
  let isSilent = false;
  const queue = await requestJson(port, '/queue').then(objectOf, (error) => {
    isSilent = messageOf(error) === SILENT;
    return undefined;
  });
  // Only a silent queue is reported as silence; a refused connection or a bad status ends in a
  // plain `ready: false` below.
  if (isSilent) return { ready: false, isSilent };
  const { queue_running: running, queue_pending: pending } = queue ?? {};
  if (!Array.isArray(running) || !Array.isArray(pending)) return { ready: false };
  const busy = running.length + pending.length > 0;
  const stats = await requestJson(port, '/system_stats').then(
    objectOf,
    () => ({}) as Record<string, unknown>,
  );
  const version = objectOf(stats.system).comfyui_version;
  if (typeof version !== 'string') {
    // Too old means that it described its system but gave no version as text. If the stats request
    // failed, `stats` is empty and the flag stays away.
    return { ready: false, busy, ...(isObject(stats.system) && { isTooOld: true }) };
  }
  return { ready: true, version, busy, accelerator: classifyComfyStats(stats) };
}

export function classifyComfyStats(stats: unknown): ComfyAccelerator {
  const { system, devices } = objectOf(stats);
  const first = objectOf(listOf(devices)[0]);
  const device = textOf(first.name);
  const type = textOf(first.type).toLowerCase();
  const pytorchVersion = textOf(objectOf(system).pytorch_version);
  const bytes = (value: unknown) => (isFiniteNumber(value) ? value : 0);
  return {
    backend: backendOf(device, type, pytorchVersion.toLowerCase()),
    device,
    type,
    pytorchVersion,
    vramTotal: bytes(first.vram_total),
    vramFree: bytes(first.vram_free),
  };
}

/**
 * The order decides. A type of `privateuseone` on an AMD Radeon is DirectML, although the device
 * name alone would match the ROCm test below it. A build such as `2.4.0+cu121` counts as CUDA
 * through `+cu` and a digit.
 */
function backendOf(device: string, type: string, pytorch: string): ComfyAccelerator['backend'] {
  const isDirectml = (text: string) => /directml|privateuseone/.test(text);
  if (type === 'cpu' || device.toLowerCase() === 'cpu') return 'cpu';
  if (isDirectml(type)) return 'directml';
  if (/rocm|\+hip/.test(pytorch) || /\bAMD\s+Radeon\b/i.test(device)) return 'amd-rocm';
  if (/\+cu\d|cuda/.test(pytorch) || /nvidia/i.test(device)) return 'nvidia-cuda';
  if (isDirectml(`${pytorch} ${type} ${device}`)) return 'directml';
  return `${type} ${device}`.includes('cpu') ? 'cpu' : 'unknown';
}

/** Asks it to unload its models and to free their memory. */
export async function releaseComfyModels(port: number): Promise<void> {
  const body = { unload_models: true, free_memory: true };
  // This limit covers the whole request, unlike the silence limit, which each chunk renews.
  const { status } = await ask(port, '/free', { body, signal: AbortSignal.timeout(RELEASE_MS) });
  if (status < 200 || status > 299) throw failure('COMFY_IDLE_RELEASE_FAILED', { status });
}
