// Two requests say too little to begin with: a video of which nothing is known, and a plan for one. Each is asked about once.
import { maskRequestQuotedContent } from './quoted-content.ts';

export interface OpeningQuestion {
  readonly kind: 'bare-video-route' | 'short-video-plan';
  readonly question: string;
  readonly header: string;
  readonly options: readonly {
    readonly label: string;
    readonly description: string;
    readonly workflowId?: string;
  }[];
}

type Words = readonly [zh: string, en: string];
/**
 * Both languages stand side by side; `openingQuestionOf` picks one of them at the end. The third
 * part of an option, the workflow, may be missing.
 */
interface Entry {
  readonly kind: OpeningQuestion['kind'];
  readonly words: RegExp;
  readonly header: Words;
  readonly question: Words;
  readonly options: readonly (readonly [label: Words, description: Words, workflowId?: string])[];
}

const ASK = '(?:请|帮我|给我|麻烦|我想|我要|想要|现在){0,3}';
/**
 * The whole request has to fit, from start to end. "帮我做一个视频吧。" does: the asking words, the verb,
 * "一个", "视频", "吧" and the stop. "做一个猫的视频" does not, as "猫的" is left over, and so something is
 * known about the film. Both arguments are put in without a group around them, so their
 * alternatives need brackets of their own; a bare "|" would get past the anchors.
 */
const whole = (chinese: string, english: string) =>
  new RegExp(
    `^\\s*(?:${ASK}${chinese}吧?|(?:please\\s+)?${english}(?:\\s+for me)?)\\s*[。.!！~]?\\s*$`,
    'iu',
  );

/**
 * Tried from the top, and the first match is taken. The options are data only: their order here is
 * the order in which they are returned.
 */
const ENTRIES: readonly Entry[] = [
  {
    kind: 'bare-video-route',
    words: whole(
      '(?:生成|制作|创作|做|拍|来)一?[个段条支部]?(?:视频|短片|影片|片子)',
      '(?:make|create|generate|produce)\\s+(?:me\\s+)?(?:a|some)\\s+(?:video|film|clip)',
    ),
    header: ['成片方向', 'What kind of film'],
    question: ['想做哪一种视频？', 'Which kind of video is it to be?'],
    options: [
      [
        ['单镜头短片', 'A single shot'],
        ['一个镜头，直接生成', 'One shot, made at once'],
      ],
      [
        ['短剧或漫剧', 'A short drama'],
        ['有人物和情节，分阶段制作', 'People and a story, made in stages'],
        'drama-series',
      ],
      [
        ['品牌或产品广告', 'A commercial'],
        ['围绕一个卖点，分阶段制作', 'About one thing to sell, made in stages'],
        'ad-tvc',
      ],
      [['音乐视频', 'A music video'], ['以歌曲为主线，分阶段制作', 'Along a song, made in stages'], 'mv'],
    ],
  },
  {
    kind: 'short-video-plan',
    words: whole(
      '(?:写|做|出|策划|规划)一?[个份支条]?短视频(?:的)?(?:方案|策划|计划|规划)?',
      '(?:write|make|create)\\s+(?:me\\s+)?a\\s+(?:plan for a short video|short video plan)',
    ),
    header: ['短视频方案', 'Short video'],
    question: ['这支短视频主要用来做什么？', 'What is the short video for?'],
    options: [
      [
        ['介绍产品', 'Show a product'],
        ['突出一个卖点', 'With one thing that it does well'],
      ],
      [
        ['讲一个故事', 'Tell a story'],
        ['有人物和转折', 'With people and a turn'],
      ],
      [
        ['分享知识', 'Explain something'],
        ['讲清一件事', 'One thing, made clear'],
      ],
    ],
  },
];

/**
 * Undefined means that there is nothing to ask. Whether the question was put before is not known
 * here; the caller has to keep track of that.
 */
export function openingQuestionOf(request: string, language: 'zh-CN' | 'en'): OpeningQuestion | undefined {
  const found = ENTRIES.find(({ words }) => words.test(maskRequestQuotedContent(request)));
  if (!found) return undefined;
  const said = ([zh, en]: Words) => (language === 'en' ? en : zh);
  // An option without a workflow gets no `workflowId` key at all. "单镜头短片" is one of these, while
  // "音乐视频" carries 'mv'.
  return {
    kind: found.kind,
    header: said(found.header),
    question: said(found.question),
    options: found.options.map(([label, description, workflowId]) => ({
      label: said(label),
      description: said(description),
      ...(workflowId && { workflowId }),
    })),
  };
}
