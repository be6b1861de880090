// What a model wrote, as people read it: without the markup of its calls, and without what only the machinery needs.
import { FINAL_VERDICT_MEMBERS } from '../../../config/contracts/agents/final-verdict.ts';
import { redactAgentPublicText } from '../../../config/contracts/agents/public-failure-text.ts';
import type { ActionDescription } from '../../../config/contracts/agents/turn-events.ts';
import { parseWholeJsonObject } from '../../../config/contracts/agents/whole-json.ts';
import { hasOnly, isNonBlank, isText } from '../../../config/contracts/json-values.ts';

const MAX_DESCRIPTION = 24_000;
const SHOWN_DESCRIPTION = 240;
const TAGS = ['<tool_call>', '</tool_call>', '<arg_key>', '</arg_key>', '<arg_value>', '</arg_value>'];
const OPENING = /<(tool_call|arg_key|arg_value)>/gi;
export interface ShownDescription extends ActionDescription {
  readonly actionDescriptionTruncated?: true;
}

/** The model's own words for a call, if they came with the call. */
export function publicActionDescription(
  call: ActionDescription & { callId?: unknown; actionDescriptionTruncated?: unknown },
): ShownDescription {
  const {
    callId,
    actionDescription: raw,
    actionDescriptionSource: source,
    actionDescriptionTruncated,
  } = call;
  if (!isNonBlank(callId) || source !== 'model-tool-call' || !isText(raw)) return {};
  const shown = redactAgentPublicText(raw).replaceAll(/\s+/g, ' ').trim().slice(0, SHOWN_DESCRIPTION);
  if (shown === '') return {};
  const isTruncated = actionDescriptionTruncated === true || raw.length > MAX_DESCRIPTION;
  return {
    actionDescription: shown,
    actionDescriptionSource: source,
    ...(isTruncated && { actionDescriptionTruncated: true }),
  };
}

/** While it streams as well: a tag that has only begun isn't shown. */
export function finalAnswerDisplayText(raw: string): string {
  // Most answers are words, and each piece of them comes here.
  if (!raw.includes('<') && !/^\s*(?:\{|`{3})/.test(raw)) return raw;
  const text = unwrapped(raw);
  const isProtected = protectedPlaces(text);
  let shown = '';
  let at = 0;
  for (const match of text.matchAll(OPENING)) {
    if (match.index < at || isProtected(match.index)) continue;
    shown += text.slice(at, match.index);
    if (match[1]!.toLowerCase() !== 'tool_call') return shown;
    const closing = /<\/tool_call\s*>/gi;
    closing.lastIndex = match.index;
    const end = closing.exec(text);
    if (!end) return shown;
    at = end.index + end[0].length;
  }
  const rest = text.slice(at);
  const last = rest.lastIndexOf('<');
  const tail = rest.slice(last).toLowerCase();
  const isBegun = last >= 0 && !isProtected(at + last) && TAGS.some((tag) => tag.startsWith(tail));
  return shown + (isBegun ? rest.slice(0, last) : rest);
}

function unwrapped(raw: string): string {
  const envelope = parseWholeJsonObject(raw);
  if (!envelope) return raw;
  const { kind, summary, text } = envelope;
  const isReady = kind === 'ready_for_verification' && hasOnly(envelope, ['kind', 'summary']);
  if (isReady && isText(summary)) return summary;
  const isFinal = kind === 'final' && hasOnly(envelope, FINAL_VERDICT_MEMBERS);
  return isFinal && isText(text) ? text : raw;
}

/** Whether a place lies in code, where a tag is only written about. */
function protectedPlaces(text: string): (at: number) => boolean {
  const places = [
    ...text.matchAll(/^(`{3,}|~{3,})[\s\S]*?(?:^\1[ \t]*$|$(?![\s\S]))/gm),
    ...text.matchAll(/(?<!`)(`+)(?!`)[^\n]*?(?<!`)\1(?!`)/g),
  ];
  const spans = places.map((match) => [match.index, match.index + match[0].length] as const);
  return (at) => spans.some(([start, end]) => at >= start && at < end);
}
