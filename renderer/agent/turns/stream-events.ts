// A burst of small pieces is handled as one: the screen can't follow each of them.
import { isObject, isText, parsedJson } from '../../../config/contracts/json-values.ts';
import { readEventFrame } from '../../../config/contracts/values/event-frames.ts';

interface Mergeable {
  signature: string;
  event: string;
  data: Record<string, unknown>;
  text: string;
}

/**
 * Gives undefined for a frame that has to stand alone: another event, data that is no object, text
 * that is missing, or a mark that it replaces or completes something.
 */
function mergeable(frame: string): Mergeable | undefined {
  const { event, data: json } = readEventFrame(frame);
  const data = parsedJson(json);
  if ((event !== 'reasoning' && event !== 'chunk') || !isObject(data)) return undefined;
  const { text, ...rest } = data;
  if (!isText(text) || data.replace === true || data.completed === true || 'itemText' in data)
    return undefined;
  // All members but the text make the signature. They are sorted, so a different order of the same
  // members doesn't part two pieces.
  const members = Object.entries(rest).sort(([one], [other]) => (one < other ? -1 : 1));
  return { signature: JSON.stringify([event, members]), event, data, text };
}

/**
 * Only neighbours are joined, so the order stays: chunks 'a' and 'b', a notice and chunk 'c'
 * become 'ab', the notice and 'c'.
 */
export function coalesceStreamEvents(frames: readonly string[]): string[] {
  const merged: string[] = [];
  let run: (Mergeable & { texts: string[] }) | undefined;
  for (const frame of frames) {
    const next = mergeable(frame);
    if (run && next?.signature === run.signature) {
      run.texts.push(next.text);
      const data = { ...run.data, text: run.texts.join('') };
      merged[merged.length - 1] = `event: ${run.event}\ndata: ${JSON.stringify(data)}`;
      continue;
    }
    merged.push(frame);
    // A frame that can't be merged sets run to undefined and so ends the burst.
    run = next && { ...next, texts: [next.text] };
  }
  return merged;
}
