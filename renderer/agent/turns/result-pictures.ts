// What there is to see of results: as much as a turn can carry, and nothing for a model that takes no pictures.
import { validateAgentMediaContentItems } from '../../../config/contracts/agents/media-content.ts';
import type { ProviderToolResult } from '../../../config/contracts/agents/run-request.ts';
import type { ToolResultEntry } from './tool-calls.ts';

const SEEN =
  'Stored frame metadata is not visible pixels. Claim visual findings only from image blocks actually delivered to you; otherwise use measured metadata or request a fresh inspection.';

const UNSEEN =
  'You take no pictures, so you cannot see these media. This is known of them; say plainly where you would have to see them:';

/** Whoever looks at a medium may have got its measurements only. */
export function imageEvidenceOf({ tool, contentItems = [] }: ToolResultEntry) {
  if (tool !== 'media.inspect') return {};
  const attachedImageBlocks = contentItems.length;
  return attachedImageBlocks > 0
    ? {}
    : { imageEvidence: { attachedImageBlocks, basis: 'metadata-only', instruction: SEEN } };
}

/** Of calls that were written into a text: their results stand there as well, and only what there is to see goes along. */
export const picturesOf = (entries: readonly ToolResultEntry[]): ProviderToolResult[] =>
  entries.flatMap(({ callId, contentItems = [] }) => {
    if (contentItems.length === 0) return [];
    const content = JSON.stringify({ callId, receiptLocation: 'user-continuation' });
    const seen = contentItems.map((item) => ({ ...item }));
    return [{ callId, content, contentItems: seen, compatibilityContext: true }];
  });

export const hasPictures = (results: readonly ProviderToolResult[] = []): boolean =>
  results.some(({ contentItems = [] }) => contentItems.length > 0);

/** For a model that takes none. What there was only to see is left out. */
export const withoutPictures = (results: readonly ProviderToolResult[]): ProviderToolResult[] =>
  results
    .filter(({ compatibilityContext }) => !compatibilityContext)
    .map(({ contentItems: _, ...result }) => result);

/** Of what was left out with its pictures: what is known of it all the same. */
export function unseenInWords(results: readonly ProviderToolResult[]): string {
  const known = results.filter(({ compatibilityContext }) => compatibilityContext);
  return known.length === 0 ? '' : [UNSEEN, ...known.map(({ content }) => String(content))].join('\n');
}

/** A turn carries only so many pictures: what comes too late is told without them. */
export function withinPictureBounds(results: readonly ProviderToolResult[]): ProviderToolResult[] {
  let shown: unknown[] = [];
  return results.flatMap((result) => {
    if (!result.contentItems) return [result];
    try {
      shown = validateAgentMediaContentItems([...shown, ...result.contentItems]);
      return [result];
    } catch {
      return withoutPictures([result]);
    }
  });
}
