// What a sound needs that no picture or film does: its words and its voice are looked at first, and stand on the card of the sound
// afterwards.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failure, failureOf, messageOf } from '../../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import type { MediaRoute } from '../../../../config/contracts/models/media-routes.ts';
import type { MediaGenerationResult } from '../../../media-generation/generation-request.ts';
import { nodeOwnMediaRoute } from '../../../model-routes/media-routes.ts';
import type { NodeParameterConfiguration } from '../../../model-routes/node-parameters/node-parameters.ts';
import type { MethodCall } from '../agent-method.ts';
import { openCanvas } from '../canvas/canvas-write.ts';
import { checkLocalAudioGeneration } from './local-audio-checks.ts';
import { applyAudioGenerationParams } from './sound-parameters.ts';
import { commitAudioNodeSettings } from './sound-settings.ts';

export interface PlannedSound {
  readonly node: CanvasNode;
  readonly isNew: boolean;
  readonly configuration: NodeParameterConfiguration;
}

/** Nothing was made yet: who has called may put it right. */
function refuse(error: unknown): never {
  throw 'code' in Object(error) ? error : failure('INVALID_PARAMS', { text: messageOf(error) });
}

/** As it will be with what the call says of the sound; nothing is written yet. */
export async function configuredSoundCard(
  card: CanvasNode,
  document: CanvasDocument,
  params: JsonObject,
  { place, backend }: MethodCall,
): Promise<CanvasNode> {
  const source = { operation: 'generate', sourceNodeId: card.id } as const;
  const shown = await applyAudioGenerationParams(document, source, params, place, backend, true).catch(
    refuse,
  );
  return nodesById(shown).get(card.id)!;
}

/** Fails where its model couldn't make it. What the call says of the sound is with its card then. */
export async function preparedSound(
  { node, isNew, configuration }: PlannedSound,
  params: JsonObject,
  call: MethodCall,
) {
  const { actionId, backend } = call;
  const place = { ...call.place, actionId };
  const { document } = await openCanvas(call);
  const route = nodeOwnMediaRoute(node) ?? (configuration.route as MediaRoute);
  const context = { node, operation: 'generate', sourceNodeId: node.id, route } as const;
  await checkLocalAudioGeneration(document, context, params, backend).catch(refuse);
  if (!isNew) await applyAudioGenerationParams(document, context, params, place, backend);
  return {
    /** The sound is there, whatever becomes of what its card says of it. `before` is the canvas without it. */
    describe: (before: CanvasDocument, result: MediaGenerationResult) =>
      commitAudioNodeSettings(before, context, result, place, backend).catch((error) => ({
        audioSettingsProblem: { code: failureOf(error).code, message: messageOf(error) },
      })),
  };
}
