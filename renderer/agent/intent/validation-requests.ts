// A request to check an edit of a film and to leave the edit itself for later. "Check it, then apply it" is none.
import { affirmedClauseMatch } from './clauses.ts';
import { maskRequestQuotedContent } from './quoted-content.ts';
import { requestedMediaMethod } from './route-decision.ts';
import { rule } from './words.ts';

const CHECK = '(?:校验|预检|验证)';
const ONLY = `(?:[仅只](?:做|执行|进行)?${CHECK}|\\b(?:validation[- ]only|dry[- ]run)\\b)`;
const ASKS = rule(ONLY);

const WORK = '(?:正式处理|采样|推理|生成(?:视频|图像|音频|媒体)?)';
const DEFERRED = new RegExp(
  `${WORK}(?:\\s*[、和与及]\\s*${WORK})*\\s*(?:留待|留到|放到)(?:以后|后续|之后)`,
  'giu',
);
const EDIT = '(?:视频|短片)(?:的)?(?:编辑|剪辑)的?';
/** What is checked is named, not asked for. */
const CHECKED = new RegExp(`(${ONLY}[^\\n，,。；;]{0,16}?)${EDIT}|${EDIT}(?=${ONLY})`, 'iu');

const WORKS = /生成|采样|推理|正式处理|\b(?:generate|render|sample|inference)\b/iu;
const GOES_ON = new RegExp(
  `(?:${CHECK}?(?:通过|成功|完成)之?后|随后|然后|接着|再|并)(?:正式|实际|直接|立即|继续|就|请|先|再|\\s)*(?:编辑|应用|修补|保存|处理)|\\bthen\\s+(?:edit|apply|save|process)\\b`,
  'iu',
);

export function asksOnlyToValidate(request: string): boolean {
  const text = maskRequestQuotedContent(request);
  if (!affirmedClauseMatch(text, ASKS)) return false;
  const rest = text
    .replaceAll(DEFERRED, '[deferred media operation]')
    .replace(CHECKED, (_, before = '') => `${before}[validation tool]`);
  // What is left for later is only named, too.
  const isNamed = text.search(DEFERRED) !== -1 || !requestedMediaMethod(rest);
  return isNamed && !WORKS.test(rest) && !GOES_ON.test(rest);
}
