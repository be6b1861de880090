// The files that a prompt of ComfyUI has written, as its history tells them.
import { listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';

export interface ComfyOutputFile {
  readonly filename: string;
  readonly subfolder: string;
  readonly type: string;
}

export interface ComfyOutputAsset extends ComfyOutputFile {
  /** Where the page can show it. */
  readonly url: string;
}

const LISTS = ['videos', 'gifs', 'images'];

export function historyOutputs(entry: unknown): ComfyOutputFile[] {
  return Object.values(objectOf(objectOf(entry).outputs))
    .flatMap((output) => LISTS.flatMap((list) => listOf(objectOf(output)[list])))
    .map(objectOf)
    .filter(({ filename }) => typeof filename === 'string')
    .map(({ filename, subfolder, type }) => ({
      filename: filename as string,
      subfolder: textOf(subfolder),
      type: textOf(type) || 'output',
    }));
}

/** Names one file of a history; it is also the query with which ComfyUI hands it out. */
export function comfyOutputKey({
  filename,
  subfolder = '',
  type = 'output',
}: Partial<ComfyOutputFile>): string {
  return String(new URLSearchParams({ filename: filename ?? '', subfolder, type }));
}
