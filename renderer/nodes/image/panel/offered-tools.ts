// Which tools a picture is offered: those that this machine or the node's model can do.
import { type Failure, isFailure } from '../../../../config/contracts/failure.ts';
import { type JsonObject, listOf, objectOf } from '../../../../config/contracts/json-values.ts';
import { MEDIA_ACTIONS, type MediaActionSpec } from '../../../../config/contracts/media/media-actions.ts';
import {
  operationCapabilityIssue,
  operationRequestOf,
} from '../../../../config/contracts/media/operation-backends.ts';
import { hasMessage } from '../../../../config/contracts/messages/message-for.ts';
import type { MediaRoute } from '../../../../config/contracts/models/media-routes.ts';
import type { NodeData } from '../../../../config/contracts/node-data/node-data.ts';
import type { LocalBackend } from '../../../backend/local-backend.ts';
import {
  type ActionProduct,
  resolveRegisteredActionProduct,
} from '../../../media-actions/edits/action-product.ts';
import type { GenerationModelOption } from '../../../media-actions/generation-model-option.ts';
import { routeConsumesImageReferences } from '../../../media-actions/inputs/image-reference-routes.ts';
import { isDoneByRoute, modelsForEdit } from '../../../model-routes/edit-models.ts';

/** One of the programs and models of this machine that work on pictures. */
export interface ImageBackend {
  readonly id: string;
  readonly label: string;
  /** What its user should know before. */
  readonly notice?: string;
  readonly actions: readonly string[];
  /** One mask, or a layer for each thing in the picture. */
  readonly output?: 'source-mask' | 'source-layers';
  /** What a picture may show for it; "general" is anything. */
  readonly domains?: readonly string[];
  /** It paints nothing anew. */
  readonly preservesSourceRgb?: boolean;
  readonly refinesExistingMask?: boolean;
  /** Finds a subject by a few marks on it. */
  readonly sparseObjectSelection?: boolean;
}

/** One that would work if this were solved. */
export interface LackingBackend extends ImageBackend {
  readonly problem: Failure;
}

/** Specialists are never chosen unasked: where there are no others, the first has to be named. */
export function requiredBackend(backends: readonly ImageBackend[]): string | undefined {
  const takesAnything = ({ domains, preservesSourceRgb }: ImageBackend) =>
    preservesSourceRgb === true && domains?.includes('general');
  return backends.some(takesAnything) ? undefined : backends[0]?.id;
}

/** The model that does a tool, where one is needed. */
export interface OfferedTool extends ActionProduct {
  /** Of this machine. */
  readonly backends?: readonly ImageBackend[];
  /** Those of this machine that still need something. */
  readonly lacking?: readonly LackingBackend[];
  /** The node's own model doesn't do it: one of these has to be chosen first. */
  readonly models?: readonly GenerationModelOption[];
}

/** By the tool's id. */
export type OfferedTools = ReadonlyMap<string, OfferedTool>;

const EDITS = MEDIA_ACTIONS.filter(({ kind }) => kind === 'image');
const toolOf = ({ id }: MediaActionSpec): string => id.slice('image.'.length);
/** It makes a new picture in place of changing this one. */
export const REFERENCE_TOOL_ID = 'pose';

const TOOLS_AT_ONCE: OfferedTools = new Map(
  EDITS.filter(({ here, installed }) => here === true && !installed).map((edit) => [toolOf(edit), {}]),
);

/** What needs no question to this machine. */
export const toolsAtOnce = (route: MediaRoute | undefined): OfferedTools =>
  route && routeConsumesImageReferences(route)
    ? new Map([...TOOLS_AT_ONCE, [REFERENCE_TOOL_ID, { route }]])
    : TOOLS_AT_ONCE;

export async function offeredImageTools(
  backend: Pick<LocalBackend, 'modelCatalog'>,
  route: MediaRoute | undefined,
  data: NodeData,
): Promise<OfferedTools> {
  // The references of the last one have no nodes, from which ComfyUI would take them.
  const offered = new Map<string, OfferedTool>(toolsAtOnce(route));
  const { imageOperations } = (await backend.modelCatalog('image')) ?? {};
  const known = listOf(imageOperations).map(objectOf);
  const installed = known.filter(({ available }) => available === true) as unknown as ImageBackend[];
  const unready = known.filter(
    ({ available, problem }) => available !== true && isFailure(problem) && hasMessage(problem),
  ) as unknown as LackingBackend[];
  for (const edit of EDITS.filter((each) => each.installed)) {
    const doesIt = ({ actions }: ImageBackend) => actions.includes(edit.id);
    const [backends, lacking] = [installed.filter(doesIt), unready.filter(doesIt)];
    if (backends.length + lacking.length === 0) continue;
    offered.set(toolOf(edit), {
      ...(backends.length > 0 && { backends }),
      ...(lacking.length > 0 && { lacking }),
    });
  }
  const catalog = backend.modelCatalog();
  const once = { offers: () => true, modelCatalog: () => catalog };
  for (const edit of EDITS.filter((each) => each.product)) {
    const tool = toolOf(edit);
    const product = await resolveRegisteredActionProduct(once, 'image', edit.id, route, data);
    if (product?.selection) offered.set(tool, { ...offered.get(tool), ...product });
    else if (route && isDoneByRoute(edit, route)) offered.set(tool, { ...offered.get(tool), route });
  }
  return offered;
}

/** Whoever has brought a photo has chosen no model yet, or one that only makes new pictures or can't do anything without ComfyUI. */
export function withOtherModels(
  offered: OfferedTools,
  options: readonly GenerationModelOption[],
): OfferedTools {
  const lacking = options.filter(({ lacksComfy }) => lacksComfy).map(({ id }) => id);
  const tools = new Map(offered);
  for (const edit of EDITS) {
    const tool = toolOf(edit);
    const known = tools.get(tool);
    // This machine may do a part of what the tool offers, and a model the rest.
    const isDone = known && (known.route || edit.product === undefined);
    if (isDone && !lacking.includes(known.route?.modelId ?? '')) continue;
    const { backends, lacking: unready } = known ?? {};
    const models = modelsForEdit(edit, options);
    const others = { ...(backends && { backends }), ...(unready && { lacking: unready }) };
    if (models.length > 0) tools.set(tool, { ...others, models });
    else if (backends || unready) tools.set(tool, others);
    else tools.delete(tool);
  }
  return tools;
}

/** Or could be, once one is chosen. */
export const isDoneByModel = ({ capabilities, route, models }: OfferedTool): boolean =>
  capabilities !== undefined || route !== undefined || models !== undefined;

/** What has to be solved before the tool can do this: nothing where somebody can do it already. */
export function lackOf(
  tool: string,
  { backends = [], lacking = [], product, route }: OfferedTool,
  settings: JsonObject,
): Failure | undefined {
  if (lacking.length === 0 || product || route) return undefined;
  const actionId = `image.${tool}`;
  const findsSubject = lacking.some(({ output }) => output !== undefined);
  const request = operationRequestOf(actionId, settings, false);
  const suits = (backend: ImageBackend) =>
    !findsSubject ||
    operationCapabilityIssue({ domains: [], output: '', ...backend, available: true }, request) === undefined;
  return backends.some(suits) ? undefined : lacking.find(suits)?.problem;
}
