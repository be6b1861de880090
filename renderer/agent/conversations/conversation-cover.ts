// What a conversation can be recognised by: the newest picture or film in it.
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import { isObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { resourceIdentity } from '../../media/resources/resource-address.ts';
import { mediaKindOf } from '../answers/media-links.ts';
import { assetIdOf, type MediaResultEntry, mediaResultCategory } from '../answers/media-results.ts';

export interface ConversationCover {
  readonly assetId: string;
  readonly kind: 'image' | 'video';
}

/**
 * Takes label and address from a Markdown link to a file of the app. A bracket behind a backslash
 * opens no link, and the address ends at a space, ")" or ">". The g flag must stay, as matchAll
 * throws without it.
 */
const LINK = /(?<!\\)\[((?:[^[\]\\]|\\.)*)\]\(<?((?:\/files\/id\/|asset:)[^)\s>]+)/g;
const MADE: Readonly<Record<string, ConversationCover['kind']>> = { imageGen: 'image', videoGen: 'video' };

/**
 * An empty list instead of undefined lets flatMap drop whatever is neither picture nor film.
 */
const coverOf = (assetId: string | undefined, kind: string | undefined): ConversationCover[] =>
  assetId && (kind === 'image' || kind === 'video') ? [{ assetId, kind }] : [];

/**
 * The order matters, because the caller takes the last entry: a link in the text wins over a media
 * result, and that over a reference.
 */
function seenIn({ text, data, references }: AgentChatMessage): ConversationCover[] {
  const results = listOf(data?.mediaResults).filter(isObject) as readonly MediaResultEntry[];
  return [
    ...listOf(references).flatMap((reference) => {
      const { assetId, label } = objectOf(reference);
      return coverOf(textOf(assetId), mediaKindOf(textOf(label)));
    }),
    ...results.flatMap((entry) => coverOf(assetIdOf(entry), MADE[mediaResultCategory(entry) ?? ''])),
    ...[...text.matchAll(LINK)].flatMap(([, label, href]) =>
      coverOf(resourceIdentity(href!).assetId, mediaKindOf(href!, label)),
    ),
  ];
}

export function conversationCover(messages: readonly AgentChatMessage[]): ConversationCover | undefined {
  // toReversed copies, so the caller's messages keep their order.
  for (const message of messages.toReversed()) {
    const newest = seenIn(message).at(-1);
    if (newest) return newest;
  }
  return undefined;
}
