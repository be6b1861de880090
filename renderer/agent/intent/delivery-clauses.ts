// What of a request is about handing something over.
const CLAUSE = /[\n。；;，,]|(?=(?:然后|之后|并且|同时|以及|且|并)(?:把|将|给|请|交付|旧|保留|保持))/u;
const DELIVERS =
  '(?:交付|给我|发给|发到|展示|打开|预览|播放|下载|链接|\\b(?:deliver|send|show|open|preview|play|download)\\b)';
const NAMES_DELIVERY = new RegExp(DELIVERS, 'iu');
/**
 * Up to 24 characters may stand between refusal and verb, so "don't ever play it" is refused too.
 * A sentence end between them breaks the link.
 */
const REFUSED = new RegExp(
  `(?:不要|无需|不用|不必|不再|do not|don't|never)[^。！？.!?]{0,24}${DELIVERS}|不(?:交付|展示|预览|播放|下载)`,
  'iu',
);

export const deliveryClauses = (text: string): string =>
  text
    .split(CLAUSE)
    .filter((clause) => NAMES_DELIVERY.test(clause) && !REFUSED.test(clause))
    .join('\n');
