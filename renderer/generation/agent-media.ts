// Media that the agent asks for are made as if a person had asked for them at the card, also while nobody looks at its canvas.
import type { CanvasDocument, CanvasNode } from '../../config/contracts/canvas-document.ts';
import { failure } from '../../config/contracts/failure.ts';
import { isFiniteNumber, isSameText, objectOf } from '../../config/contracts/json-values.ts';
import { NATIVE_SPEECH } from '../../config/contracts/media/audio-voice-catalog.ts';
import { isFarRoute, type MediaRoute } from '../../config/contracts/models/media-routes.ts';
import { dataOf } from '../../config/contracts/node-data/node-data.ts';
import type { MediaRun, MediaWork } from '../agent/methods/media/media-work.ts';
import type { CanvasScope } from '../backend/canvas-scope.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import type { CardHostOperations } from '../canvas-view/cards/canvas-cards.ts';
import { mediaActionNodePatch } from '../media-actions/registry/media-action-patches.ts';
import type { MediaGenerationResult } from '../media-generation/generation-request.ts';
import type { StoredPlace } from '../model/saving/edit-stored-canvas.ts';
import { bringsWorkflow } from '../model-routes/brought-workflow.ts';
import { loadAudioVoiceCatalog } from '../model-routes/catalog/voice-catalogs.ts';
import { mediaKindOfNode, nodeOwnMediaRoute, resolveNodeMediaRoute } from '../model-routes/media-routes.ts';
import {
  buildVoiceChangeRequest,
  conversionCatalogForNode,
  converterOf,
} from '../nodes/audio/voice-change.ts';
import { runImageToolAction } from '../nodes/media/run-image-tool.ts';
import { saveToolRecipe } from '../nodes/media/save-tool-recipe.ts';
import { videoActionData } from '../nodes/video/tools/use-video-tool-action.ts';
import { currentMediaModelRoutes } from '../settings/chosen-media-routes.ts';
import { createAgentDialogues } from './agent-dialogues.ts';

type Generate = (nodeId: string, node?: CanvasNode) => Promise<MediaGenerationResult>;

/**
 * Gives undefined when the host offers no generation, so there is nothing to call in that case.
 * Otherwise each generation goes to onGenerateMedia with a document that was just read from the
 * project.
 */
export function createAgentMedia(
  { onGenerateMedia }: Pick<CardHostOperations, 'onGenerateMedia'>,
  scope: Required<CanvasScope>,
  storing: StoredPlace['storing'],
): MediaWork | undefined {
  if (!onGenerateMedia) return undefined;
  const backend = () => getLocalBackend(scope);

  // The node is taken from the very document it is returned with, so what goes to the generation
  // belongs together. Voice changes come through here too, by way of voiced.
  async function stored(nodeId: string): Promise<{ document: CanvasDocument; node: CanvasNode }> {
    const { document } = (await backend().projectOpen(scope)) ?? {};
    const node = document?.nodes.find(({ id }) => id === nodeId);
    if (!document || !node) throw failure('MEDIA_SOURCE_NODE_NOT_FOUND');
    return { document, node };
  }

  // Makes a copy of the card whose data ask for a voice change, and stores nothing. Both
  // changeVoice and voicedCard use it, so the card that is shown is built the same way as the one
  // that is run.
  async function voiced(nodeId: string, voiceId: string | undefined) {
    const { document, node } = await stored(nodeId);
    const open = backend();
    const { entries = [] } = (await open.voiceLibraryList({})) ?? {};
    const voice = entries.find(({ id }) => id === voiceId);
    // Leaving out voiceId keeps the voice that the card has. An id that the library doesn't list
    // fails, so the card's former voice isn't used in its place unnoticed.
    if (!open || (voiceId !== undefined && !voice)) throw failure('AUDIO_CONVERSION_VOICE_NOT_REGISTERED');
    // The three fields change together, so that no reference text or name of the former voice
    // stays beside the new path. Without a chosen voice this is undefined, and spreading it
    // changes nothing.
    const chosen = voice && {
      speakerVoice: '',
      speakerVoicePath: voice.filePath,
      speakerVoiceText: voice.referenceText || undefined,
    };
    const wanted = { ...dataOf(node), ...chosen };
    const length = isFiniteNumber(wanted.duration) ? wanted.duration : undefined;
    const modelId = resolveNodeMediaRoute(node, objectOf(document.settings), 'audio')?.modelId;
    const local = await loadAudioVoiceCatalog(open, NATIVE_SPEECH);
    // Without a model id from the card's route, the local catalog serves as the card's own and
    // isn't loaded twice.
    const own = modelId ? await loadAudioVoiceCatalog(open, modelId) : local;
    const catalog = await converterOf(open, wanted, conversionCatalogForNode(wanted, own, local));
    // The request is laid over the card's stored data and not over wanted, so the chosen voice
    // reaches the card only through what buildVoiceChangeRequest returns.
    const data = { ...node.data, ...buildVoiceChangeRequest(wanted, catalog, length) };
    return { document, node: { ...node, data } };
  }

  // Ties one run to one document. The node is passed only where the card is to be made with other
  // data than it has stored.
  const generateOn =
    (document: CanvasDocument, { requestId, paidTo, signal }: MediaRun): Generate =>
    (nodeId, node) => {
      const options = { scope, signal, agentRequestId: requestId, ...(paidTo && { paidTo }) };
      return onGenerateMedia(nodeId, node, document, options) as Promise<MediaGenerationResult>;
    };

  // For each media kind, the last far route that generate used, beside the route the user had used
  // last at that time. It lives as long as this object and is stored nowhere.
  const paid = new Map<string, { readonly route: MediaRoute; readonly ofUser: MediaRoute | undefined }>();
  const ofUser = (kind: string) => currentMediaModelRoutes()?.lastUsed[kind];
  // Leaves the earlier note in place when the route isn't far or brings its own workflow.
  function noteFar(node: CanvasNode): void {
    const [kind, route] = [mediaKindOfNode(node), nodeOwnMediaRoute(node)];
    if (kind && route && isFarRoute(route) && !bringsWorkflow(kind, route)) {
      paid.set(kind, { route, ofUser: ofUser(kind) });
    }
  }

  return Object.freeze<MediaWork>({
    dialogue: createAgentDialogues(scope),
    paidModel(kind) {
      // The note holds only while the user's last route is still the same. Noted while the user
      // was on A, it is given back as long as that is A; once the user has moved to B, the answer
      // is undefined.
      const last = paid.get(kind);
      return last && isSameText(last.ofUser, ofUser(kind)) ? last.route : undefined;
    },
    async generate(nodeId, run) {
      const { document, node } = await stored(nodeId);
      // A tool that was used on the card before is no part of what is wished for now.
      const { operation } = dataOf(node);
      // Only a card left in 'edit' is replaced by this copy; for any other, undefined is passed as
      // the node. The stored card isn't changed here.
      const plain = { ...node, data: { ...node.data, operation: 'generate', mediaActionId: undefined } };
      const result = await generateOn(document, run)(nodeId, operation === 'edit' ? plain : undefined);
      // Reached only when the generation succeeded, so a failed one leaves no route behind.
      noteFar(node);
      return result;
    },
    async changeVoice(nodeId, voiceId, run) {
      const { document, node } = await voiced(nodeId, voiceId);
      return generateOn(document, run)(nodeId, node);
    },
    voicedCard: async (nodeId, voiceId) => (await voiced(nodeId, voiceId)).node,
    // Goes by card type first and by action id after that: audio cards take their patch whatever
    // the action is, and what is neither audio nor a video action ends at the image tools.
    async edit(nodeId, actionId, settings, run) {
      const { document, node } = await stored(nodeId);
      const generate = generateOn(document, run);
      const place = { ...scope, storing };
      if (node.type === 'audio') {
        return generate(nodeId, {
          ...node,
          data: { ...node.data, ...mediaActionNodePatch(actionId, settings) },
        });
      }
      // Must be asked before the prefix below, which 'video.draw-animation' would match as well.
      if (actionId === 'video.draw-animation') {
        const drawn = { ...mediaActionNodePatch(actionId), editorSettings: settings };
        return generate(nodeId, { ...node, data: { ...node.data, ...drawn } });
      }
      if (actionId.startsWith('video.')) {
        // The recipe is saved after the generation, so a failed run doesn't change the stored
        // settings. If saving fails, that is only logged and the finished video is still returned.
        const result = await generate(nodeId, { ...node, data: videoActionData(node, actionId, settings) });
        const recipe = { editorSettings: settings, editorTool: undefined, editorRecipeActionId: actionId };
        await saveToolRecipe(place, node, recipe, dataOf(node)).catch((reason) =>
          console.warn('[agent] the settings of the tool are not kept', reason),
        );
        return result;
      }
      // runImageToolAction answers with a text and not with the media, so noted collects each
      // result on its way through.
      const made: MediaGenerationResult[] = [];
      const route = resolveNodeMediaRoute(node, objectOf(document.settings), 'image');
      const noted: Generate = async (...asked) => {
        const result = await generate(...asked);
        made.push(result);
        return result;
      };
      const told = await runImageToolAction({
        node,
        actionId,
        settings,
        route,
        place,
        generate: noted,
      }).catch((error) => {
        // Its settings couldn't be kept, and the picture is there.
        if (made.length === 0) throw error;
        return '';
      });
      // Of several results the first is returned. None at all is a failure even though nothing was
      // thrown, and it carries the tool's text if there is one.
      const [result] = made;
      if (!result) throw failure('MEDIA_RESULT_UNCONFIRMED', told ? { text: told } : {});
      return result;
    },
  });
}
