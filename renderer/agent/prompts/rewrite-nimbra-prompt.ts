// Has a language model put a request for a film into the form that the maker's video model takes. It works apart from all
// conversations, and gets two tries.
import { failure, failureOf, finding } from '../../../config/contracts/failure.ts';
import { NIMBRA_MESSAGES } from '../../../config/contracts/messages/nimbra.ts';
import { type NimbraPromptMode, nimbraPromptFault } from '../../../config/contracts/nimbra/prompt-format.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import type { NimbraPromptRequest } from '../../media-generation/nimbra/prompt-preparation.ts';
import type { AgentTransport, ChosenProvider } from '../turns/agent-transport.ts';
import type { GuideEntry } from './official-guide.ts';

export interface RewritingHost {
  /** Nobody where no language model is ready. */
  chosen(): Promise<ChosenProvider | undefined>;
  guide(): Promise<readonly GuideEntry[]>;
  readonly transport: Pick<AgentTransport, 'background'>;
}

/**
 * One free try, and one that is told what was wrong with the first.
 */
const ATTEMPTS = 2;
/**
 * Matches only if the fence is the whole reply, with no language or with text or plaintext. A
 * fence with words before it, or one marked json, stays as it is and is left to the format check.
 */
const FENCED = /^```(?:text|plaintext)?[^\S\n]*\r?\n([\s\S]*?)\r?\n?```$/i;
/**
 * Has to stand before the guide in the system prompt, since it speaks of the form "that follows".
 */
const INSTRUCTION = [
  'Rewrite the brief into the official prompt form that follows, and answer with the prompt alone.',
  'When the supplied inputs are keyframes, begin with the alignment line of the guide; then write the fields in their order, as plain text.',
  'Write all descriptions in English, whatever language the brief is in.',
  'Keep counts, timing, camera, sound, and instructions of silence or no speech as they are. Copy dialogue and visible text word for word, in the language they were written in.',
  'Use sourceText only as background, and only the inputs that are supplied. Without a brief, describe that the references are kept, and never guess what they show.',
  'Do not act, call tools or invent references.',
].join(' ');

/**
 * Asks the model, removes a fence, checks the form and asks once more with the fault named.
 * Whatever goes wrong comes out as NIMBRA_PROMPT_REWRITE_FAILED with its reason, except a cancel,
 * which keeps its own.
 */
export async function rewriteNimbraGenerationPrompt(
  { text, mode, projectId, signal, context }: NimbraPromptRequest,
  host: RewritingHost,
): Promise<string> {
  try {
    // In "ref" mode an empty brief is enough, because the references can still be described.
    if (text.trim() === '' && mode !== 'ref') throw failure('NIMBRA_PROMPT_BRIEF_REQUIRED');
    signal?.throwIfAborted();
    const chosen = await host.chosen();
    if (!chosen) {
      // What has the form can be sent without anybody's help.
      if (nimbraPromptFault(text, mode) === undefined) return text;
      throw failure('NIMBRA_PROMPT_AGENT_MISSING');
    }
    const systemPrompt = `${INSTRUCTION}\n\n${await guideFor(mode, host)}`;
    let fault: string | undefined;
    for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
      signal?.throwIfAborted();
      // Each try gets a thread of its own, so the second doesn't continue the first. The rejected
      // reply isn't sent along; the model gets the same brief and the message about the fault.
      const reply = await host.transport.background({
        ...chosen,
        prompt: JSON.stringify({
          brief: text,
          inputsAndTiming: context,
          formatIssue: fault && NIMBRA_MESSAGES[fault]?.[0],
        }),
        systemPrompt,
        projectId,
        threadKey: `nimbra-prompt-${randomUUID()}`,
        ...(signal && { signal }),
      });
      // A reply that arrives after a cancel is dropped, even if it has the form.
      signal?.throwIfAborted();
      const written = withoutFence(reply);
      fault = nimbraPromptFault(written, mode);
      if (fault === undefined) return written;
    }
    // fault is set here: the loop runs at least once, and a round that doesn't return leaves one
    // behind.
    throw failure('NIMBRA_PROMPT_FORM_FAILED', { reason: finding(fault!) });
  } catch (error) {
    // Comes before the wrapping, so that a cancel is thrown with the signal's own reason and can
    // be told from a failure.
    signal?.throwIfAborted();
    throw failure('NIMBRA_PROMPT_REWRITE_FAILED', { reason: failureOf(error) }, { cause: error });
  }
}

async function guideFor(mode: NimbraPromptMode, { guide }: RewritingHost): Promise<string> {
  const entries = await guide();
  // The slash makes the whole file name count: "base" finds "/base-en.txt" and nothing that merely
  // ends alike.
  const own = entries.find(({ entry }) => entry.endsWith(`/${mode}-en.txt`));
  if (!own) throw failure('NIMBRA_PROMPT_GUIDE_MISSING');
  return own.content;
}

function withoutFence(reply: string): string {
  const whole = reply.trim();
  return (FENCED.exec(whole)?.[1] ?? whole).trim();
}
