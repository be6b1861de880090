// Pictures that an agent gets to see travel within its messages: few, small, and of two kinds only.
import { failure } from '../failure.ts';
import { isTextUpTo, objectOf } from '../json-values.ts';

export interface AgentMediaContentItem {
  readonly type: 'inputImage';
  readonly imageUrl: string;
}

const base64Length = (bytes: number) => Math.ceil((bytes * 4) / 3);

export const AGENT_MEDIA_CONTENT_LIMITS = Object.freeze({
  maxItems: 8,
  /** With the beginning of the address. */
  maxItemChars: base64Length(1024 ** 2) + 100,
  maxTotalChars: base64Length(4 * 1024 ** 2) + 800,
});

const PICTURE = /^data:image\/(?:jpeg|png);base64,[A-Za-z0-9+/]+={0,2}$/;

export function validateAgentMediaContentItems(value: unknown): AgentMediaContentItem[] {
  if (value === undefined) return [];
  const { maxItems, maxItemChars, maxTotalChars } = AGENT_MEDIA_CONTENT_LIMITS;
  if (!Array.isArray(value) || value.length > maxItems) throw failure('AGENT_MEDIA_CONTENT_INVALID');
  let total = 0;
  return value.map((item: unknown) => {
    const { type, imageUrl } = objectOf(item);
    if (type !== 'inputImage' || !isTextUpTo(imageUrl, maxItemChars) || !PICTURE.test(imageUrl)) {
      throw failure('AGENT_MEDIA_CONTENT_INVALID');
    }
    total += imageUrl.length;
    if (total > maxTotalChars) throw failure('AGENT_MEDIA_CONTENT_TOO_LARGE');
    return { type, imageUrl };
  });
}

/** As many of the pictures as may travel: a sheet of many large views is too much to look at, and stays a file. */
export function agentPictures(addresses: readonly string[]): AgentMediaContentItem[] {
  const { maxItems, maxItemChars, maxTotalChars } = AGENT_MEDIA_CONTENT_LIMITS;
  let total = 0;
  return addresses
    .filter((address) => {
      const fits = address.length <= maxItemChars && total + address.length <= maxTotalChars;
      if (fits) total += address.length;
      return fits;
    })
    .slice(0, maxItems)
    .map((imageUrl) => ({ type: 'inputImage', imageUrl }));
}
