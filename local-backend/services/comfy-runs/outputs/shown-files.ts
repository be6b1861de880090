/*
 * ComfyUI empties the folder of what it only shows at each start and end. Where such a picture is all that a workflow
 * makes, the server fetches it as soon as the run has ended: its node may get it days later.
 */
import { createWriteStream, existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import {
  awaitsItsNode,
  type ComfyRunOutput,
  type ComfyRunReceipt,
} from '../../../../config/contracts/comfy/comfy-run.ts';
import { comfyFetch } from '../../../comfy/comfy-endpoint.ts';
import type { RunEndpoints } from '../run-endpoints.ts';
import type { ComfyRunRepository } from '../run-repository.ts';

const FETCH_MS = 30_000;

export function viewPath({ filename, type, subfolder }: ComfyRunOutput): string {
  const query = new URLSearchParams({ filename, type: type || 'output', ...(subfolder && { subfolder }) });
  return `/view?${query}`;
}

type Files = Pick<ComfyRunRepository, 'fileOfOutput'>;

const isShown = ({ type }: ComfyRunOutput) => type === 'temp';

/** Nothing for a result that ComfyUI still has. */
export function keptShownFile(
  files: Files,
  run: ComfyRunReceipt,
  output: ComfyRunOutput,
): string | undefined {
  const file = isShown(output) ? files.fileOfOutput(run, output) : undefined;
  return file !== undefined && existsSync(file) ? file : undefined;
}

export async function forgetShownFiles(files: Files, run: ComfyRunReceipt): Promise<void> {
  await Promise.all(
    run.outputs.filter(isShown).map((output) => rm(files.fileOfOutput(run, output), { force: true })),
  );
}

export async function keepShownFiles(
  files: Files,
  endpoints: Pick<RunEndpoints, 'runEndpoint'>,
  fetchImpl: typeof fetch,
  run: ComfyRunReceipt,
): Promise<void> {
  if (!awaitsItsNode(run)) return;
  for (const output of run.outputs.filter(isShown)) {
    const signal = AbortSignal.timeout(FETCH_MS);
    const response = await comfyFetch(fetchImpl, endpoints.runEndpoint(run), viewPath(output), { signal });
    if (!response.ok || !response.body) continue;
    const file = files.fileOfOutput(run, output);
    await pipeline(response.body, createWriteStream(file), { signal }).catch(async (error) => {
      await rm(file, { force: true });
      throw error;
    });
  }
}
