// What cards and editors hand to the agent before it is there. It is taken at once, as the agent would, and passed on later.
import { failureOf } from '../../../config/contracts/failure.ts';
import { ADD_TO_CHAT_EVENT } from '../../chat/add-to-chat.ts';
import { COMPOSER_REQUEST_EVENT, type ComposerRequest } from '../../chat/composer-request.ts';
import { TEXT_GENERATION_EVENT, type TextGenerationRequest } from '../../chat/text-generation.ts';
import { MODEL_AUTO_ADAPTATION_REQUEST_EVENT } from '../../model-routes/model-adaptation.ts';
import { AGENT_NODE_REQUEST_EVENT } from '../../nodes/toolbar/agent-hand-off.ts';
import { showToast } from '../../ui/notices/toasts.ts';

const REQUESTS = [
  ADD_TO_CHAT_EVENT,
  AGENT_NODE_REQUEST_EVENT,
  COMPOSER_REQUEST_EVENT,
  MODEL_AUTO_ADAPTATION_REQUEST_EVENT,
  TEXT_GENERATION_EVENT,
];

/**
 * Holds requests in the order of their arrival until `passOn`. `onFirst` runs for each held
 * request, not just for the first, so it must bear being called again.
 */
export function holdAgentRequests(page: Window, onFirst: () => void) {
  const held: { type: string; detail: unknown }[] = [];
  const listening = new AbortController();
  const hold = (event: Event) => {
    const { type, detail } = event as CustomEvent;
    if (type === COMPOSER_REQUEST_EVENT) {
      const request = detail as ComposerRequest;
      // Requests for other surfaces, and those somebody has already accepted, are left alone.
      if (request.target.surface !== 'canvas' || request.accepted) return;
      // The copy is made before the original is marked as accepted, so the request that is passed
      // on later does not arrive as already taken.
      held.push({ type, detail: { ...request } });
      request.accepted = true;
    } else {
      held.push({ type, detail });
      event.preventDefault();
      if (type === TEXT_GENERATION_EVENT) (detail as TextGenerationRequest).onAccepted();
    }
    onFirst();
  };
  for (const type of REQUESTS) page.addEventListener(type, hold, { signal: listening.signal });
  return {
    stop: () => listening.abort(),
    /** To whoever listens by now. */
    passOn() {
      // Listening ends before anything is sent again, or `hold` would catch its own events.
      // `splice(0)` empties the list, so a second call sends nothing twice.
      listening.abort();
      for (const { type, detail } of held.splice(0)) {
        page.dispatchEvent(new CustomEvent(type, { detail, cancelable: true }));
        // The sender was told long ago that its request was accepted, and the copy is out of its
        // reach, so a late refusal is shown to the user instead.
        const { deliveryError } = detail as Partial<ComposerRequest>;
        if (deliveryError) showToast(failureOf(deliveryError), { tone: 'error' });
      }
    },
  };
}
