// How many media a request asks for in its user's own words. So many are made without a question, whatever its model has read: a page
// that it was to look at may say how a lighthouse looks, and he has still asked for the picture himself.
import type { ToolWish } from '../../../config/contracts/agents/agent-tools.ts';
import type { PaidOrder } from '../methods/agent-method.ts';
import { ownWordsIn, type SaidByUser } from '../methods/media/media-source.ts';
import { maskRequestQuotedContent } from './quoted-content.ts';
import { wishesOf } from './wishes.ts';
import { rule, word } from './words.ts';

type Kind = PaidOrder['kind'];

export interface WishedMedia {
  most(kind: Kind): number;
  /** The next message may only say what is to be different: "now in blue". */
  noteMade(kind: Kind): void;
}

const SPEAKS_OF: Readonly<Record<Kind, readonly ToolWish[]>> = {
  image: ['pictures'],
  video: ['films'],
  audio: ['sounds', 'voices', 'dialogue'],
  '3d': ['3D models'],
};
const SEVERAL = rule(
  '[2-9]|[两二三四五六七八九十几多各每]',
  word(
    'two|three|four|five|six|seven|eight|nine|ten|several|some|few|many|all|each|every|both',
    'pictures|images|photos|posters|drawings|illustrations|sounds|versions|variations',
  ),
);

/** Of a conversation in its window: what stands in its record may have come along with the project. */
export function createWishedMedia(): (said?: SaidByUser) => WishedMedia {
  let madeBefore: ReadonlySet<Kind> = new Set();
  return (said) => {
    const text = maskRequestQuotedContent(ownWordsIn(said));
    const wishes = text && wishesOf(text);
    const before = text ? madeBefore : new Set();
    const made = new Set<Kind>();
    if (said) madeBefore = made;
    return Object.freeze({
      most(kind: Kind) {
        if (!wishes || !SPEAKS_OF[kind].some((wish) => wishes.includes(wish)))
          return before.has(kind) ? 1 : 0;
        return text.search(SEVERAL) === -1 ? 1 : Number.POSITIVE_INFINITY;
      },
      noteMade: (kind: Kind) => void made.add(kind),
    });
  };
}
