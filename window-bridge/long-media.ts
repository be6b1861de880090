// Puts the media of a generation together, which the host sends in parts.
import type {
  LongMediaRequest,
  MediaProviderQueryResult,
} from '../config/contracts/cloud-media/provider-requests.ts';
import { CHANNELS } from '../config/contracts/ipc-channels.ts';
import type { Messaging } from './messaging.ts';

export async function withWholeMedia(
  { invoke }: Pick<Messaging, 'invoke'>,
  given: unknown,
): Promise<unknown> {
  const answer = given as MediaProviderQueryResult;
  const media = answer.response._media as { longMedia?: { id: string; length: number } } | undefined;
  // Media that came whole are returned as they are, without a further call.
  if (!media?.longMedia) return answer;
  const { longMedia, ...rest } = media;
  const parts: string[] = [];
  // The next start follows from what has arrived, not from a fixed size: a length of 10 in parts
  // of 4, 4 and 2 asks for 0, 4 and 8.
  for (let start = 0; start < longMedia.length; ) {
    const request: LongMediaRequest = { id: longMedia.id, start };
    const part = (await invoke(CHANNELS.longMediaPart, request)) as string;
    parts.push(part);
    start += part.length;
  }
  // Copies are made, so the given answer stays unchanged; the result has `base64` in place of
  // `longMedia`.
  return { ...answer, response: { ...answer.response, _media: { ...rest, base64: parts.join('') } } };
}
