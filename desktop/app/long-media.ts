// Films that came from a cloud provider are too long for one message to the page: it fetches their text part by part.
import { randomUUID } from 'node:crypto';
import type {
  LongMediaRequest,
  MediaProviderQueryResult,
} from '../../config/contracts/cloud-media/provider-requests.ts';
import { isObject, textOf } from '../../config/contracts/json-values.ts';

const PART_LENGTH = 8 * 1024 * 1024;
/** After this long without a request the page is taken to be gone. */
const KEPT_MS = 60_000;

export function createLongMedia() {
  const texts = new Map<string, { text: string; timer: NodeJS.Timeout }>();

  function forget(id: string): void {
    clearTimeout(texts.get(id)?.timer);
    texts.delete(id);
  }

  function keep(id: string, text: string): void {
    forget(id);
    texts.set(id, { text, timer: setTimeout(forget, KEPT_MS, id).unref() });
  }

  return Object.freeze({
    /** The answer, with a ticket in the place of a long text. */
    shortened<Answer extends MediaProviderQueryResult>(answer: Answer): Answer {
      const { _media: media } = answer.response;
      const text = isObject(media) ? textOf(media.base64) : '';
      if (text.length <= PART_LENGTH) return answer;
      const id = randomUUID();
      keep(id, text);
      const { base64: _, ...rest } = media as { base64: string };
      const ticket = { ...rest, longMedia: { id, length: text.length } };
      return { ...answer, response: { ...answer.response, _media: ticket } };
    },
    part({ id, start }: LongMediaRequest): string {
      const text = texts.get(id)?.text;
      if (text === undefined) throw new Error('media_provider_output_expired');
      if (start + PART_LENGTH < text.length) keep(id, text);
      else forget(id);
      return text.slice(start, start + PART_LENGTH);
    },
  });
}
