// Answers that are meant for a program, or come from one.

const RETURNED = '返回：';

/** What such a text is called while it is folded away; nothing for words. What has only begun may still end as one. */
export function payloadSummary(text: string, isGrowing = false): string | undefined {
  const trimmed = text.trim();
  if (trimmed.startsWith('{')) return isGrowing || trimmed.endsWith('}') ? '结构化指令' : undefined;
  if (!trimmed.includes(`${RETURNED} {`)) return undefined;
  return trimmed.slice(0, trimmed.indexOf(RETURNED) + RETURNED.length);
}
