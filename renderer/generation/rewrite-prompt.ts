// Prompts for the maker's video model are written by the language model that is chosen in the chat. Loaded when the first is needed.
import { loadOfficialPromptGuide } from '../agent/prompts/official-guide.ts';
import { rewriteNimbraGenerationPrompt } from '../agent/prompts/rewrite-nimbra-prompt.ts';
import { createPageTransport } from '../agent/turns/page-transport.ts';
import { readChosenProvider } from '../agent-chat/provider-choice.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import type { NimbraPromptRewriter } from '../media-generation/nimbra/prompt-preparation.ts';

const transport = createPageTransport();

export const rewritePrompt: NimbraPromptRewriter = (request) =>
  rewriteNimbraGenerationPrompt(request, {
    chosen: readChosenProvider,
    guide: () => loadOfficialPromptGuide(getLocalBackend()),
    transport,
  });
