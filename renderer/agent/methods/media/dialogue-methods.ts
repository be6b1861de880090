// The agent writes dialogues for several voices, has them spoken, and puts single words right.
import { failure } from '../../../../config/contracts/failure.ts';
import {
  dialogueScript,
  validAudioDialogueDraft,
} from '../../../../config/contracts/media/dialogue-draft.ts';
import {
  between,
  closed,
  flag,
  list,
  type Members,
  optional,
  type RecordOf,
  textLike,
  textUpTo,
} from '../../../../config/contracts/schema.ts';
import type { AgentMethod, MethodCall, MethodResult } from '../agent-method.ts';
import { goneCard } from '../canvas/canvas-edit.ts';
import { ownMethod } from '../method-rows.ts';
import type { DialogueOrder, DialogueWork } from './dialogue-work.ts';
import { refuse } from './planned-card.ts';

/**
 * Ids of dialogue lines have the same bounds whether one is repaired or several are spoken.
 */
const LINE = textUpTo(80, 1);
/**
 * The schema holds start and end to 0 to 600 each on its own. That end lies after start is checked
 * in the repair method below.
 */
const SECONDS = between(0, 600);
/**
 * Spread into the closed parameters before a method's own, so all three methods name their card
 * and its basis alike.
 */
const TARGET = {
  sourceNodeId: textUpTo(120, 1),
  expectedBasis: textLike(/^[0-9a-f]{64}$/),
  validateOnly: optional(flag),
};
/**
 * Added to each description, because expectedBasis is required even for a trial, which never hands
 * it on.
 */
const BASIS =
  'expectedBasis is the basis that the last answer about this card has named. With validateOnly any 64 hexadecimal digits do: nothing is written, and the answer names the basis and the script that stands there.';

/**
 * Throws where there is no dialogue work, so the callers need no check of their own. A question to
 * the user is then skipped, while preview and execute fail with this code.
 */
function workOf({ media }: MethodCall): DialogueWork {
  if (!media?.dialogue) throw failure('MEDIA_GENERATION_AUTHORITY_UNAVAILABLE');
  return media.dialogue;
}

/** Each tells what stands at the card, or works on that. */
const dialogue = <const Taken extends Members>(
  name: 'save' | 'generate' | 'repair',
  description: string,
  own: Taken,
  orderOf: (params: RecordOf<Taken>, isTrial: boolean) => Partial<DialogueOrder>,
): AgentMethod => {
  type Params = RecordOf<Taken> & RecordOf<typeof TARGET>;
  // Only an order with a script can cost cards, so generate and repair give an empty list, as does
  // a trial. Being async, it turns a throw of orderOf or workOf into a rejection, which the catch
  // in isAskedHere needs to make "nothing to ask" of it.
  async function lostTo(params: Params, call: MethodCall) {
    const { script } = orderOf(params, params.validateOnly === true);
    return script && !params.validateOnly ? workOf(call).lostTo(params.sourceNodeId, script) : [];
  }
  return ownMethod<Params>({
    method: `audio.dialogue.${name}`,
    description: `${description} ${BASIS}`,
    parameters: closed({ ...TARGET, ...own }) as never,
    // What is wrong with it is told by the call itself.
    isAskedHere: async (params, call) => (await lostTo(params as Params, call).catch(() => [])).length > 0,
    // Unlike isAskedHere it catches nothing: parameters that orderOf refuses make the preview fail
    // too.
    async preview(params, call) {
      const targets = (await lostTo(params, call)).map(goneCard);
      return { data: { status: 'validation_only' }, targets, deletes: true };
    },
    async execute(params, call): Promise<MethodResult> {
      const work = workOf(call);
      const { sourceNodeId, expectedBasis, validateOnly = false } = params;
      // Built before the branch, so a trial is refused for bad parameters as well: a repair from 5
      // to 3 seconds fails even with validateOnly.
      const order = orderOf(params, validateOnly);
      if (validateOnly) {
        // The script in the answer is the stored one, not the one that came with the trial.
        const { basis, script } = await work.read(sourceNodeId);
        return { data: { status: 'validation_only', validateOnly, sourceNodeId, basis, script } };
      }
      const { actionId, signal } = call;
      // The basis, action id and signal come after the order, so nothing that orderOf returns can
      // replace them.
      return { data: await work.write(sourceNodeId, { ...order, expectedBasis, actionId, signal }) };
    },
  });
};

export const DIALOGUE_METHODS = [
  dialogue(
    'save',
    'Write the script of a dialogue onto an audio card, or change the one of a dubbing group: roles with their voices, and lines in their order. The card becomes a group with a clip for each line; clips of unchanged lines stay. The voiceId of a role is model:<id> or library:<id>, with an id of model.voice_catalog, or connected: the recording that is linked to the card.',
    { document: optional(dialogueScript(closed)) },
    ({ document: script }, isTrial) => {
      // A trial may leave the document out, as it only wants to read the card; a real save without
      // one would have nothing to write.
      if (!script && !isTrial) throw refuse('document is required');
      // The schema sees the shape only; this check also runs in a trial, so a faulty script can be
      // found before anything is written.
      if (script && !validAudioDialogueDraft(script)) {
        throw refuse(
          'document is no valid dialogue. Ids of roles, lines and tracks have to differ, and each line has to name a role and a track that exist.',
        );
      }
      return script ? { script } : {};
    },
  ),
  dialogue(
    'generate',
    'Have lines of a dialogue spoken by the model of its script, and the whole mixed. Without lineIds it is all that have no sound yet.',
    { lineIds: optional(list(LINE, 1, 80)) },
    ({ lineIds }) => ({ speak: lineIds ?? 'missing' }),
  ),
  dialogue(
    'repair',
    'Speak other words into a stretch of a line that was spoken, from start to end in seconds. Its length and all around the stretch stay.',
    { lineId: LINE, text: textUpTo(2000, 1), start: SECONDS, end: SECONDS },
    (repair) => {
      // At run time the parameters also hold sourceNodeId, expectedBasis and validateOnly; picking
      // four fields keeps those out of the repair.
      const { lineId, text, start, end } = repair;
      // An empty stretch is refused too: start 2 and end 2 leave no time for the words.
      if (end <= start) throw refuse('end has to come after start');
      return { repair: { lineId, text, start, end } };
    },
  ),
];
