// What of all that ComfyUI is given was run on this computer.
import { ownMarks } from '../../files/own-marks.ts';

/** By the digests of their code: what comes along with a project may have been written by anybody. */
const ranHere = ownMarks('comfy-code');

export interface Marked {
  readonly digest: string;
}

export const wasRunHere = ({ digest }: Marked): boolean => ranHere.has(digest);

export function noteRunHere(codes: readonly Marked[]): void {
  for (const { digest } of codes) ranHere.add(digest);
}
