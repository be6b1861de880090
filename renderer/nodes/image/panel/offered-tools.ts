// Which tools a picture is offered: those that this machine or the node's model can do.
import { type JsonObject, listOf, objectOf } from '../../../../config/contracts/json-values.ts';
import type { MediaRoute } from '../../../../config/contracts/models/media-routes.ts';
import type { LocalBackend } from '../../../backend/local-backend.ts';
import {
  type ActionProduct,
  resolveRegisteredActionProduct,
} from '../../../media-actions/edits/action-product.ts';
import { routeConsumesImageReferences } from '../../../media-actions/inputs/image-reference-routes.ts';
import { routeCanEdit } from '../../../media-actions/workflows/media-product-bundles.ts';
import { storyboardRouteSettings } from '../../../model-routes/capabilities/storyboard-route.ts';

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
}

/** By the tool's id. */
export type OfferedTools = ReadonlyMap<string, OfferedTool>;

/** These need no model. */
const OWN_TOOLS = ['crop', 'rotate', 'flip', 'color-adjust', 'watermark', 'grid-split', 'convert-format'];
/** Programs and models of this machine do these, where they are installed. */
const INSTALLED_TOOLS = ['erase', 'annotate', 'remove-bg', 'layers', 'panorama-repair'];
/** A model has to declare what it does with the selection, the borders or the projection. */
const DECLARED_TOOLS = ['annotate', 'outpaint', 'panorama'];
/** Any model can do these that takes a picture and words. */
const DRAWN_TOOLS = ['redraw', 'relight', 'multi-angle', 'pose'];
const SIZED_TOOLS = ['enhance', 'storyboard-grid'];

export const TOOLS_AT_ONCE: OfferedTools = new Map(OWN_TOOLS.map((tool) => [tool, {}]));

export async function offeredImageTools(
  backend: Pick<LocalBackend, 'modelCatalog'> | undefined,
  route: MediaRoute | undefined,
  data: JsonObject,
): Promise<OfferedTools> {
  const offered = new Map<string, OfferedTool>(TOOLS_AT_ONCE);
  const { imageOperations } = (await backend?.modelCatalog?.('image')) ?? {};
  const installed = listOf(imageOperations)
    .map(objectOf)
    .filter(({ available }) => available === true) as unknown as ImageBackend[];
  for (const tool of INSTALLED_TOOLS) {
    const backends = installed.filter(({ actions }) => actions.includes(`image.${tool}`));
    if (backends.length > 0) offered.set(tool, { backends });
  }
  const catalog = backend?.modelCatalog?.();
  const once = catalog && { modelCatalog: () => catalog };
  for (const tool of [...DECLARED_TOOLS, ...DRAWN_TOOLS, ...SIZED_TOOLS]) {
    const actionId = `image.${tool}`;
    const product = await resolveRegisteredActionProduct(once, 'image', actionId, route, data);
    if (product?.selection) offered.set(tool, { ...offered.get(tool), ...product });
    else if (route && isDoneByRoute(tool, actionId, route)) offered.set(tool, { route });
  }
  return offered;
}

function isDoneByRoute(tool: string, actionId: string, route: MediaRoute): boolean {
  // Its references have no nodes, from which ComfyUI would take them.
  if (tool === 'pose') return routeConsumesImageReferences(route);
  if (DRAWN_TOOLS.includes(tool)) return routeConsumesImageReferences(route) || routeCanEdit(route) === true;
  return SIZED_TOOLS.includes(tool) && storyboardRouteSettings(route, actionId) !== undefined;
}
