// What a clip is made with: the model, the LoRAs and the stage that are wired into it.
import {
  readCanvasNodeText,
  resolveConnectedInputSources,
} from '../../../config/canvas-model/links/connected-inputs.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure, finding } from '../../../config/contracts/failure.ts';
import { textOf } from '../../../config/contracts/json-values.ts';
import type { ModelProductConfiguration } from '../../../config/contracts/models/model-product.ts';
import type { ModelProductSelection } from '../../../config/contracts/models/product-selection.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import {
  type ConnectedMediaReference,
  collectConnectedMediaInputs,
} from '../../media/connected-media-inputs.ts';
import { productModeInputs } from '../inputs/product-mode-inputs.ts';
import { productPromptText } from '../inputs/transcripts.ts';

/**
 * Node types that the walk goes through to whatever feeds them. A stage is taken too, but nothing
 * behind it is.
 */
const FOLLOWED = ['model', 'lora'];
const STAGE = 'director_stage';
/**
 * Tells a weight file by its ending in either case, so a node's other texts are passed over.
 */
const WEIGHT = /\.(?:safetensors|ckpt)$/i;

/** In the order in which everything behind them is known. */
export function clipConfigurationNodes(document: CanvasDocument, clip: CanvasNode): CanvasNode[] {
  const found: CanvasNode[] = [];
  // Two sets, because they answer different questions. What is in seen stays there, so a node that
  // is reached by two ways is listed once. What is in onWay is only the path being walked now, so
  // two ways to one node are no cycle.
  const seen = new Set<string>();
  const onWay = new Set<string>();
  function collect(target: CanvasNode): void {
    for (const { node } of resolveConnectedInputSources(document, target.id)) {
      const isFollowed = FOLLOWED.includes(node.type);
      if (!isFollowed && node.type !== STAGE) continue;
      // This has to come before the check of seen: a node on the way is in both sets, and the
      // other order would skip a cycle in silence.
      if (onWay.has(node.id)) throw failure('MODEL_CLIP_CONFIGURATION_CYCLE');
      if (seen.has(node.id)) continue;
      seen.add(node.id);
      if (isFollowed) {
        onWay.add(node.id);
        collect(node);
        onWay.delete(node.id);
      }
      // Added only after everything behind it, which puts a LoRA ahead of the model that it feeds.
      found.push(node);
    }
  }
  collect(clip);
  return found;
}

/**
 * 'C:\models\film.safetensors' and 'models/film.safetensors' both give 'film.safetensors'.
 * Splitting a string by '/' yields at least one part, so the last one exists.
 */
const fileName = (path: string): string => path.replaceAll('\\', '/').split('/').at(-1)!;

/**
 * Looks at every top-level value of the node's data, whatever its field is called, and keeps those
 * that end like a weight file.
 */
const weightNames = (node: CanvasNode): string[] =>
  Object.values(dataOf(node))
    .map(textOf)
    .filter((text) => WEIGHT.test(text))
    .map(fileName);

/**
 * A file goes by its runtimeName where it has one, and by the last part of its path only where it
 * has none. Names have to match exactly, including case. An artifact that the configuration
 * doesn't list holds no file.
 */
export function holdsFile(
  { artifacts }: ModelProductConfiguration,
  artifactId: string,
  names: readonly string[],
) {
  const files = artifacts.find(({ id }) => id === artifactId)?.files ?? [];
  return files.some(({ runtimeName, relativePath = '' }) =>
    names.includes(runtimeName ?? fileName(relativePath)),
  );
}

/** The clip's own choice comes first, then its route, then the weights that are wired into it. */
function clipProductId(
  clip: CanvasNode,
  nodes: readonly CanvasNode[],
  configuration: ModelProductConfiguration,
): string {
  const { products, aliases } = configuration;
  const { mediaProductSelection, mediaRoute } = dataOf(clip);
  const named = [mediaProductSelection?.productId, mediaRoute?.productId, mediaRoute?.modelId].map(textOf);
  // Aliases are resolved before the products are searched. A name that leads to no product is
  // passed over, so an outdated choice still lets the route or the wired weights decide.
  const known = named
    .map((name) => aliases.find(({ id }) => id === name)?.productId ?? name)
    .find((name) => products.some(({ id }) => id === name));
  // Only model nodes count here: the file of a LoRA must not pick the product.
  const names = nodes.filter(({ type }) => type === 'model').flatMap(weightNames);
  const wired = products.find(
    (product) => product.nodeKind === 'video' && holdsFile(configuration, product.primaryArtifactId, names),
  );
  const found = known ?? wired?.id;
  if (!found) {
    throw failure('MODEL_PRODUCT_PREPARATION_REQUIRED', { reason: finding('clip_model_required') });
  }
  return found;
}

/** A clip that goes on from the one before it starts with its last frame; words of the run take the place of its own. */
export function clipProductSelection(
  document: CanvasDocument,
  clip: CanvasNode,
  configuration: ModelProductConfiguration,
  previousTailFrame?: ConnectedMediaReference,
  prompt?: string,
): ModelProductSelection {
  const nodes = clipConfigurationNodes(document, clip);
  const productId = clipProductId(clip, nodes, configuration);
  // Present for certain, since clipProductId returns only ids that it found among the products.
  const product = configuration.products.find(({ id }) => id === productId)!;
  const profile = configuration.capabilityProfiles.find(({ id }) => id === product.capabilityProfileId)!;
  const data = dataOf(clip);
  const { mediaProductSelection: stored } = data;
  // What was stored for another product is dropped as a whole: its mode, its LoRAs and its
  // parameters.
  const own = stored?.productId === productId ? stored : undefined;

  const names = nodes.filter(({ type }) => type === 'lora').flatMap(weightNames);
  const wired = configuration.loras.filter(({ artifactId }) => holdsFile(configuration, artifactId, names));
  // Wired LoRAs replace the stored list, but each keeps its stored entry if it has one. If none
  // are wired, or none of their files are known, the stored list holds, even an empty one; the
  // product's defaults come last.
  const loras =
    wired.length > 0
      ? wired.map(({ id }) => own?.loras?.find((lora) => lora.id === id) ?? { id })
      : (own?.loras ?? product.defaultLoras.map((id) => ({ id })));
  const staged = nodes.filter(({ type }) => type === STAGE).map(readCanvasNodeText);
  // Only an undefined prompt falls back to the clip's words. An empty one counts as given and is
  // then filtered out of the joined text, so it leaves no blank line.
  const words = prompt ?? productPromptText(data);
  const firstMode = profile.modes.find(({ operation }) => operation === 'generate');
  const selection: ModelProductSelection = {
    productId,
    modeId: own?.modeId ?? firstMode?.id ?? '',
    loras,
    parameters: { ...own?.parameters, prompt: [words, ...staged].filter(Boolean).join('\n') },
  };

  const connected = collectConnectedMediaInputs(document, clip.id).references;
  // The last frame of the clip before takes the place of a connected first frame; the other
  // references stay behind it.
  const references = previousTailFrame
    ? [previousTailFrame, ...connected.filter(({ role }) => role !== 'first-frame')]
    : connected;
  // What goes on from another clip needs its last frame, whatever was chosen.
  const choice = previousTailFrame ? undefined : data.videoInputMode;
  const placed = productModeInputs(profile, selection, references, choice);
  const inputs = placed.active.map(({ nodeId: sourceNodeId, kind, role = 'reference' }) => ({
    sourceNodeId,
    kind,
    role,
  }));
  // Taken from the placed result and not from the selection above, because placing the inputs can
  // change the mode.
  return { ...placed.selection, inputs };
}
