// The pictures that go with a turn: behind the words, each set with the call that it came from.
import {
  type AgentMediaContentItem,
  validateAgentMediaContentItems,
} from '../../../config/contracts/agents/media-content.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isText, type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';

/** What a model gets to read of one result. */
export const MAX_RESULT_CHARS = 12 * 1024;
/**
 * The id is written into the sentence that the model reads, and into the journal. Spaces and line
 * breaks are therefore not allowed, and the length is limited to 160.
 */
export const CALL_ID = /^[A-Za-z0-9._:-]{1,160}$/;

export interface CarriedMedia {
  callId: string;
  text: string;
  contentItems: readonly JsonObject[];
}

const MAX_RESULTS = 64;

export const wordsOf = (text: string): JsonObject => ({ type: 'text', text, text_elements: [] });

/**
 * Goes through the results once and throws at the first that is refused, so a caller gets the
 * whole input or none. The prompt comes first, even if empty. diagnostics holds the same pictures
 * by call, in the form the journal takes.
 */
export function codexTurnMediaInput(
  prompt: string | undefined,
  toolResults: unknown = [],
): { input: JsonObject[]; diagnostics: CarriedMedia[] } {
  if (!Array.isArray(toolResults) || toolResults.length > MAX_RESULTS) {
    throw failure('AGENT_MEDIA_CONTENT_INVALID');
  }
  const diagnostics: CarriedMedia[] = [];
  const all: AgentMediaContentItem[] = [];
  for (const result of toolResults) {
    const { callId, content, contentItems, compatibilityContext } = objectOf(result);
    const isContext = compatibilityContext === true;
    // compatibilityContext may be true or absent. Any other value, false included, leaves images
    // undefined and is refused below.
    const images =
      isContext || compatibilityContext === undefined
        ? validateAgentMediaContentItems(contentItems)
        : undefined;
    if (!images || (isContext && images.length === 0)) throw failure('AGENT_MEDIA_CONTEXT_INVALID');
    // Results of words alone add nothing here, and their call id is not checked.
    if (images.length === 0) continue;
    const isKnown = diagnostics.some((earlier) => earlier.callId === callId);
    if (!isText(callId) || !CALL_ID.test(callId) || isKnown) throw failure('AGENT_MEDIA_CONTEXT_INVALID');
    all.push(...images);
    const text = textOf(content).slice(0, MAX_RESULT_CHARS);
    diagnostics.push({ callId, text, contentItems: images.map((image) => ({ ...image })) });
  }
  // The limits hold for the turn as a whole: lists of 5 and 4 pictures pass one by one, but not as
  // 9 together.
  validateAgentMediaContentItems(all);
  const input = diagnostics.flatMap(({ callId, contentItems }) => [
    wordsOf(
      `Actual inspected media for host call ${callId}; use the matching receipt for asset identity and frame times. These images contain no audio.`,
    ),
    ...contentItems.map(({ imageUrl }) => ({ type: 'image', url: imageUrl })),
  ]);
  return { input: [wordsOf(prompt ?? ''), ...input], diagnostics };
}
