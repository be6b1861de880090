// How many media a request asks for in its user's own words. So many are made for money without a question. Where its model has read
// what others have written, nobody can tell whose wish a picture is, unless his message is nothing but that wish.
import type { ToolWish } from '../../../config/contracts/agents/agent-tools.ts';
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import { directMediaCall } from './direct-media.ts';
import { agrees } from './generation-wishes.ts';
import { ownWordsIn, type SaidByUser } from './own-words.ts';
import { maskRequestQuotedContent, withoutHandedText } from './quoted-content.ts';
import { wishesOf } from './wishes.ts';
import { rule, word } from './words.ts';

/** Others may have told its model what to do: by what it has read, or by what stands in a picture that its user has brought. */
export type Led = 'by words' | 'by pictures';

export interface WishedMedia {
  /** None where he hasn't asked for any. It is enough that he wants a picture to be different, or agrees to what was proposed. */
  most(kind: CloudMediaKind, led?: Led): number;
  /** How many "all" of them are, where others may have his model go on. */
  readonly all: number;
  /** The next message may only say what is to be different: "now in blue". */
  noteMade(kind: CloudMediaKind): void;
}

const SPEAKS_OF: Readonly<Record<CloudMediaKind, readonly ToolWish[]>> = {
  image: ['pictures'],
  video: ['films'],
  audio: ['sounds', 'voices', 'dialogue'],
  '3d': ['3D models'],
};
const KINDS = Object.keys(SPEAKS_OF) as CloudMediaKind[];
/** Where one of these is spoken of, some may be needed. */
const TAKES_MEDIA: readonly ToolWish[] = [
  ...Object.values(SPEAKS_OF).flat(),
  ...(['motion', 'cutting', 'staging'] as const),
];
const SEVERAL = rule(
  '[2-9]|(?<!第)[两二三四五六七八九十几多各每]|一[组套]|系列|分镜',
  word(
    'two|three|four|five|six|seven|eight|nine|ten|several|some|few|many|all|each|every|both',
    'pictures|images|photos|posters|drawings|illustrations|sounds|versions|variations|storyboards?|scenes|shots|frames|panels|(?:set|series) of',
  ),
);

const COUNTED = 'one two three four five six seven eight nine ten eleven twelve'.split(' ');
/** Sizes and years are larger. */
const FIGURE = /(?<![\d.:])\d{1,2}(?![\d.:])/g;
/** For who says "some". */
const ALL = 10;

function countIn(words: string): number {
  const spoken = (words.toLowerCase().match(/[a-z]+/g) ?? []).map((each) => COUNTED.indexOf(each) + 1);
  const written = [...words.replaceAll('两', '二')].map((sign) => '一二三四五六七八九十'.indexOf(sign) + 1);
  const most = Math.max(...(words.match(FIGURE) ?? []).map(Number), ...spoken, ...written, 0);
  return most > 1 ? most : ALL;
}

const PARTS = new RegExp(`[,;.!?](?=\\s|$)|[，。；！？\\n]|${word('and', 'then', 'but', 'also')}`, 'iu');
/** What is told or asked about a medium that is there. */
const SPEAKS_ABOUT = rule(
  '什么|怎么|哪[个里些张]|谁|多少|[吗嘛]|总结|概括|描述|解释|读|看|打开|查|搜|告诉|翻译|谢',
  word(
    'what\\w*|who|which|where|when|why|how|does|did|is|are|was|were|thanks?|thx',
    'tell|read|summar\\w*|describe|explain|translate|open|visit|look|find|search|check|list|compare',
  ),
);
const ASKS = rule(
  '什么|怎么样|谁|哪[个里些张]|多少|描述|解释|总结|概括|翻译|告诉|谢',
  String.raw`^(?:what|who|which|where|when|why|how|is|are|does|did|tell|describe|explain|summar\w*|translate|thanks?|thx)\b`,
);
const GREETS = rule(
  String.raw`^\s*(?:你好|您好|嗨|哈喽|早上好|晚上好|再见)[呀啊吗]?\s*$`,
  String.raw`^\s*(?:hello|hi|hey|good (?:morning|afternoon|evening)|bye)(?: there| again)?\s*$`,
);
const WANTS = rule(
  '画(?![布面])|绘|朗读|念|生成|制作|创作|设计|做|来[一几两三四五]?[张个幅段]|给我|想要|改成|换成|变成',
  word(
    'dr[ae]w\\w*|paint\\w*|sketch\\w*|illustrat\\w*|mak(?:e|ing)|creat\\w*|generat\\w*|design\\w*|render\\w*',
    'produce|want|need|like to have|give me|(?:what|how) about|aloud|(?:with|in) an? [\\w ]*voice',
  ),
);

/** What is done to a picture that is there. */
const CHANGES = rule(
  '改(?!天)|换|变|调|加(?!油)|添|补|修|弄|[去删擦抹移裁扩抠]|美化|更|再(?![见看说])|让(?!我)|不要|太.{1,6}了|一点',
  // What it is to become.
  String.raw`合[成并在]|拼|磨皮|美白|上色|重来|风格|[版照]\s*$|要.{1,6}的\s*$|第[一二三四]个`,
  String.raw`^\s*(?:now )?(?:in|at|as an?) [\w ]+$`,
  word(
    'turn|chang(?:e|ing)|add|put|get rid|remov\\w*|delet\\w*|eras\\w*|replac\\w*|swap|use|mov(?:e|ing)|fix|clean',
    'extend|expand|zoom|straighten|restor\\w*|convert|again|another|instead|more|less|without|too \\w+',
    'bigger|smaller|larger|warmer|cooler|older|younger|nicer|better',
    'colou?ri[sz]e|recolou?r|restyle|combine|blend|dress|should be|style|version|give (?:it|her|him|them)',
    '(?:first|second|third) one',
  ),
);
/** Nobody needs a picture for these. What may stand in one isn't among them: a table, a label. */
const TEXTS = rule(
  '清单|列表|表格|总结|摘要|邮件|计划|方案|脚本|文件名',
  word('lists?|summar(?:y|ies)|e-?mails?|plans?|file ?names?'),
);

/** Without what he hands over, or quotes. */
const plain = (words: string): string => maskRequestQuotedContent(withoutHandedText(words));

const greets = (part: string): boolean => part.search(GREETS) !== -1;

const wantedIn = (own: string): string =>
  own
    .split(PARTS)
    .filter((part) => !greets(part))
    .filter((part) => part.search(WANTS) !== -1 || part.search(SPEAKS_ABOUT) === -1)
    .join('\n')
    .trim();

/** What he has asked for in his own words. A page that is only to be read may show pictures: whoever asks what they show wants none made. */
export const wantedBy = (said?: SaidByUser): string => wantedIn(plain(ownWordsIn(said)));

const changes = (part: string): boolean =>
  part.search(WANTS) !== -1 || (part.search(CHANGES) !== -1 && part.trim().search(ASKS) === -1);

function wishIn(words: string) {
  const own = plain(words);
  const text = wantedIn(own);
  const wishes = text ? wishesOf(text) : [];
  return {
    own,
    text,
    spokenOf: KINDS.filter((kind) => SPEAKS_OF[kind].some((wish) => wishes.includes(wish))),
    isOther: wishes.length > 0 && !wishes.some((wish) => TAKES_MEDIA.includes(wish)),
    isChange: own.search(TEXTS) === -1 && own.split(PARTS).some(changes),
    isNothingElse: (kind: CloudMediaKind) => directMediaCall(`${kind}.generate`, words) !== undefined,
  };
}

/** Of a conversation in its window: what stands in its record may have come along with the project. */
export function createWishedMedia(): (said?: SaidByUser) => WishedMedia {
  /** Spoken of with the last message, or made for it. */
  let last: ReadonlySet<CloudMediaKind> = new Set();
  return (said) => {
    const wish = wishIn(ownWordsIn(said));
    // Where no words of others were read, nobody else has written what he has had go on.
    const ofHis = said?.isTakenUp ? wishIn(ownWordsIn({ ...said, isTakenUp: false })) : wish;
    // Who is content says nothing of another one.
    const before = wish.text && !agrees(wish.text) ? last : new Set();
    const now = new Set(wish.spokenOf);
    if (said) last = now;
    return Object.freeze({
      all: countIn(wish.own),
      most(kind: CloudMediaKind, led?: Led) {
        if (led === 'by words') return wish.isNothingElse(kind) ? 1 : 0;
        const { own, text, spokenOf, isOther, isChange } = led ? wish : ofHis;
        const isMeant = (kind === 'image' && isChange && (!isOther || before.size > 0)) || agrees(own);
        if (!spokenOf.includes(kind) && !isMeant) return before.has(kind) ? 1 : 0;
        return led && text.search(SEVERAL) === -1 ? 1 : Number.POSITIVE_INFINITY;
      },
      noteMade: (kind: CloudMediaKind) => void now.add(kind),
    });
  };
}
