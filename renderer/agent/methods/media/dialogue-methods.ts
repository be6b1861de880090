// The agent writes dialogues for several voices, has them spoken, and puts single words right.
import { failure } from '../../../../config/contracts/failure.ts';
import { isNonEmptyText, type JsonObject, listOf } from '../../../../config/contracts/json-values.ts';
import {
  type AudioDialogueDraft,
  validAudioDialogueDraft,
} from '../../../../config/contracts/media/dialogue-draft.ts';
import type { MethodCall, MethodResult } from '../agent-method.ts';
import { type OwnMethod, ownMethod } from '../method-rows.ts';
import { closed, list, numberIn, type Schema, text } from '../parameter-schemas.ts';
import type { DialogueOrder, DialogueWork } from './dialogue-work.ts';
import { AUDIO_DIALOGUE_DOCUMENT_SCHEMA, AUDIO_DIALOGUE_TARGET_PARAMS } from './media-schemas.ts';

const LINE = text(80, 1);
const MAX_SECONDS = 600;
const BASIS =
  'expectedBasis is the basis that the last answer about this card has named. With validateOnly any 64 hexadecimal digits do: nothing is written, and the answer names the basis and the script that stands there.';

function workOf({ media }: MethodCall): DialogueWork {
  if (!media?.dialogue) throw failure('MEDIA_GENERATION_AUTHORITY_UNAVAILABLE');
  return media.dialogue;
}

const dialogue = (
  name: 'save' | 'generate' | 'repair',
  description: string,
  properties: Schema,
  required: readonly string[],
  orderOf: (params: JsonObject) => Partial<DialogueOrder>,
): OwnMethod => ({
  method: `audio.dialogue.${name}`,
  description: `${description} ${BASIS}`,
  inputSchema: closed({ ...AUDIO_DIALOGUE_TARGET_PARAMS.properties, ...properties }, [
    ...AUDIO_DIALOGUE_TARGET_PARAMS.required,
    ...required,
  ]),
  async execute(params, call): Promise<MethodResult> {
    const work = workOf(call);
    const nodeId = String(params.sourceNodeId);
    const order = orderOf(params);
    if (params.validateOnly === true) {
      const { basis, script } = await work.read(nodeId);
      return { data: { status: 'validation_only', validateOnly: true, sourceNodeId: nodeId, basis, script } };
    }
    const { actionId, signal } = call;
    const expectedBasis = String(params.expectedBasis);
    return { data: await work.write(nodeId, { ...order, expectedBasis, actionId, signal }) };
  },
});

function scriptOf({ document }: JsonObject): AudioDialogueDraft | undefined {
  if (document === undefined) return undefined;
  if (!validAudioDialogueDraft(document)) {
    throw failure('INVALID_PARAMS', {
      text: 'INVALID_PARAMS: document is no valid dialogue. Ids of roles, lines and tracks have to differ, and each line has to name a role and a track that exist.',
    });
  }
  return document;
}

export const DIALOGUE_METHODS = [
  dialogue(
    'save',
    'Write the script of a dialogue onto an audio card, or change the one of a dubbing group: roles with their voices, and lines in their order. The card becomes a group with a clip for each line; clips of unchanged lines stay. The voiceId of a role is model:<id> or library:<id>, with an id of model.voice_catalog, or connected: the recording that is linked to the card.',
    { document: AUDIO_DIALOGUE_DOCUMENT_SCHEMA },
    [],
    (params) => {
      const script = scriptOf(params);
      if (!script && params.validateOnly !== true) {
        throw failure('INVALID_PARAMS', { text: 'INVALID_PARAMS: document is required' });
      }
      return script ? { script } : {};
    },
  ),
  dialogue(
    'generate',
    'Have lines of a dialogue spoken by the model of its script, and the whole mixed. Without lineIds it is all that have no sound yet.',
    { lineIds: list(LINE, 80) },
    [],
    ({ lineIds }) => ({ speak: lineIds === undefined ? 'missing' : listOf(lineIds).map(String) }),
  ),
  dialogue(
    'repair',
    'Speak other words into a stretch of a line that was spoken, from start to end in seconds. Its length and all around the stretch stay.',
    { lineId: LINE, text: text(2000, 1), start: numberIn(0, MAX_SECONDS), end: numberIn(0, MAX_SECONDS) },
    ['lineId', 'text', 'start', 'end'],
    ({ lineId, text: words, start, end }) => {
      if (!isNonEmptyText(words) || Number(end) <= Number(start)) {
        throw failure('INVALID_PARAMS', { text: 'INVALID_PARAMS: end has to come after start' });
      }
      return { repair: { lineId: String(lineId), text: words, start: Number(start), end: Number(end) } };
    },
  ),
].map(ownMethod);
