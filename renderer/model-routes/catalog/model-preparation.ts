// Has ready what a generation will ask for: the voices of speech models, and what picture and film models can be told.
import type { CanvasNode, CanvasSettings } from '../../../config/contracts/canvas-document.ts';
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { GenerationModelOption } from '../../media-actions/generation-model-option.ts';
import { catalogModelOptions } from '../generation-model-options.ts';
import { mediaKindOfNode, resolveNodeMediaRoute } from '../media-routes.ts';
import type { ModelCatalogState } from './catalog-sources.ts';
import type { LocalModelRecord } from './local-model-scanner.ts';

export type CapabilityModel = Pick<GenerationModelOption, 'id' | 'providerId' | 'workflowId'>;

/** Each answer stays with whoever loaded it, so that the generation finds it there. */
export interface ModelPreparation {
  loadCapabilities?(
    backend: LocalBackend,
    kind: CloudMediaKind,
    model: CapabilityModel,
    models: readonly LocalModelRecord[],
  ): Promise<unknown>;
  /** Never fails: voices that can't be read are kept as such. */
  loadVoices?(backend: LocalBackend, modelId: string, voicePath?: string): Promise<unknown>;
  warmVoiceLibrary?(): Promise<unknown> | undefined;
  /** What was loaded before the models changed. */
  forget?(backend: LocalBackend): void;
}

type Load = () => Promise<unknown> | undefined;

const VOICE_CONVERSION = 'local:rvc';
/** Looking at a local model may start its program, and what the user does meanwhile needs the server too. */
const AT_ONCE = 3;

export async function prepareOfferedModels(
  backend: LocalBackend,
  state: ModelCatalogState,
  preparation: ModelPreparation,
): Promise<void> {
  if (state.localStatus !== 'ready') return;
  const loads = catalogModelOptions(state)
    .filter(({ product }) => !product)
    .map(
      (option): Load =>
        () => {
          const { id, category, origin, voiceCatalog, audioGenerationModes } = option;
          if (category !== 'audio') {
            return hasOwnCapabilities(option)
              ? preparation.loadCapabilities?.(backend, category, option, state.models)
              : undefined;
          }
          const hasVoices = origin === 'local' || audioGenerationModes !== undefined;
          return backend.offers('audioVoiceCatalog') && voiceCatalog?.status !== 'ready' && hasVoices
            ? preparation.loadVoices?.(backend, id)
            : undefined;
        },
    );
  if (backend.offers('audioVoiceCatalog'))
    loads.push(() => preparation.loadVoices?.(backend, VOICE_CONVERSION));
  await fewAtOnce([...loads, () => preparation.warmVoiceLibrary?.()]);
}

/** Only for models of this machine: a cloud model says what it takes, and a product brings it along. */
export async function prepareCanvasModelCatalogs(
  backend: LocalBackend,
  state: ModelCatalogState,
  nodes: readonly CanvasNode[],
  settings: CanvasSettings,
  preparation: ModelPreparation,
): Promise<void> {
  const options = catalogModelOptions(state);
  await fewAtOnce(
    nodes.map((node) => () => {
      const kind = mediaKindOfNode(node);
      const route = kind && resolveNodeMediaRoute(node, settings, kind);
      if (!route || route.productId || route.source !== 'local') return undefined;
      const { modelId, providerId } = route;
      const option = options.find(
        (each) => each.id === modelId && each.category === kind && each.providerId === providerId,
      );
      if (option?.product) return undefined;
      if (kind !== 'audio') {
        const model = { id: modelId, providerId, workflowId: route.workflowId ?? option?.workflowId };
        return hasOwnCapabilities(model)
          ? preparation.loadCapabilities?.(backend, kind, model, state.models)
          : undefined;
      }
      const voicePath = selectedVoiceFile(node, modelId);
      return backend.offers('audioVoiceCatalog') && (voicePath || option?.voiceCatalog?.status !== 'ready')
        ? preparation.loadVoices?.(backend, modelId, voicePath)
        : undefined;
    }),
  );
}

/** A load that fails leaves the others alone. */
async function fewAtOnce(loads: readonly Load[]): Promise<void> {
  const waiting = loads.values();
  const work = async () => {
    for (const load of waiting) await load()?.catch(() => undefined);
  };
  await Promise.all(Array.from({ length: AT_ONCE }, work));
}

const hasOwnCapabilities = ({ providerId, workflowId }: CapabilityModel): boolean =>
  providerId === 'local-adapter' || (providerId === 'comfyui' && Boolean(workflowId));

function selectedVoiceFile(node: CanvasNode, modelId: string): string | undefined {
  const { speakerVoicePath: path = '' } = dataOf(node);
  const isVoice = /\.pth$/i.test(path) || (modelId === 'local:cosyvoice' && /\.pt$/i.test(path));
  return isVoice ? path : undefined;
}
