// Serves requests in the form of the server's routes from the backend of a window, so that a caller knows one form only.
import { computeCanvasAuthorityHash } from '../../../config/canvas-model/document/authority-hash.ts';
import {
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { readApplicationSettings } from '../../settings/stored-settings.ts';
import { hasNativeSpeech, lacksComfy } from '../catalog/catalog-sources.ts';
import type { LocalModelRecord } from '../catalog/local-model-scanner.ts';
import { buildGenerationModelOptions } from '../generation-model-options.ts';

export interface RouteRequest {
  readonly method?: string;
  readonly body?: string;
}

/** Answers the parsed JSON. The base is where the server is; a window needs none. */
export type AskRoute = (base: string, path: string, request?: RouteRequest) => Promise<unknown>;

/**
 * Calls one backend method by name. That the answer is a JSON object is only asserted here, not
 * checked.
 */
type Ask = (method: string, ...values: unknown[]) => Promise<JsonObject>;
type Serve = (
  ask: Ask,
  request: { name: string; query: URLSearchParams; body: JsonObject },
) => Promise<unknown>;

/**
 * For routes that hand their whole parsed body to one backend method; path and query play no part
 * in them.
 */
const withBody =
  (method: string): Serve =>
  (ask, { body }) =>
    ask(method, body);

/**
 * Tried from top to bottom: the first entry whose HTTP method and pattern both fit serves the
 * request. The patterns are anchored at both ends, so that /api/canvas does not also take
 * /api/canvas/update-node. What the group in a pattern captures reaches the entry as `name`. The
 * id of a project ends at the next slash, while that of a workflow may hold slashes itself.
 */
const ROUTES: readonly (readonly [method: string, path: RegExp, serve: Serve])[] = [
  ['GET', /^\/api\/projects$/, (ask) => ask('projectList')],
  [
    'GET',
    /^\/api\/projects\/([^/]+)\/canvases$/,
    (ask, { name: projectId }) => ask('projectCanvasList', { projectId }),
  ],
  ['GET', /^\/api\/canvas$/, openCanvas],
  ['GET', /^\/api\/models$/, readModels],
  ['GET', /^\/api\/media\/voice-library$/, (ask) => ask('voiceLibraryList')],
  ['POST', /^\/api\/media\/voices$/, withBody('audioVoiceCatalog')],
  ['POST', /^\/api\/model-adapters\/inspect$/, withBody('modelAdapterInspect')],
  [
    'GET',
    /^\/api\/comfyui\/workflows\/(.+)$/,
    (ask, { name: id, query }) =>
      ask('workflowDetail', { id, includeGraph: query.get('include_graph') === 'true' }),
  ],
  ['GET', /^\/api\/comfyui\/connection$/, (ask) => ask('comfyConnectionRead')],
  ['POST', /^\/api\/comfyui\/proxy$/, withBody('comfyProxyRequest')],
  ['POST', /^\/api\/canvas\/update-node$/, withBody('canvasUpdateNode')],
];

/**
 * Methods are looked up at each request and not when this is built, so a backend that lacks one
 * fails only on the routes that need it, with the name of the method in the error.
 */
export function createNodeParameterPlatformRequest(backend: object): AskRoute {
  const methods = backend as Record<string, unknown>;
  const ask: Ask = async (name, ...values) => {
    const method = methods[name];
    if (typeof method !== 'function') throw new Error(`NODE_CONFIGURATION_PLATFORM_UNAVAILABLE:${name}`);
    // Called on the backend object, because a method taken out of it would lose its `this`.
    return (await method.call(backend, ...values)) as JsonObject;
  };
  return async (_base, address, { method = 'GET', body } = {}) => {
    const [path = '', query = ''] = address.split('?', 2);
    // A path outside /api/ is matched against no routes and ends in the same error as an unknown
    // one.
    for (const [ofRoute, pattern, serve] of path.startsWith('/api/') ? ROUTES : []) {
      const match = ofRoute === method ? pattern.exec(path) : null;
      if (!match) continue;
      // Decoded after matching, so an encoded slash (%2F) in the id of a project does not split
      // the path. Patterns without a group give an empty name.
      const name = decodeURIComponent(match[1] ?? '');
      // A missing or empty body counts as an empty object; a body that is no JSON rejects the
      // request before the backend is asked.
      const given = body ? objectOf(JSON.parse(body)) : {};
      return serve(ask, { name, query: new URLSearchParams(query), body: given });
    }
    throw new Error('NODE_CONFIGURATION_ROUTE_UNSUPPORTED');
  };
}

async function openCanvas(ask: Ask, { query }: { query: URLSearchParams }): Promise<unknown> {
  const projectId = query.get('projectId') ?? '';
  const canvasId = query.get('canvasId');
  // `canvasId` is left out altogether when the query has none, rather than sent as null.
  const answer = await ask('projectOpen', { projectId, ...(canvasId !== null && { canvasId }) });
  const { document } = answer;
  if (!isObject(document)) return answer;
  // The hash is taken from the document as the backend gave it. Taken after the settings are
  // exchanged below, it would cover those instead of the stored ones.
  const canonicalDocumentHash = await computeCanvasAuthorityHash(document, projectId);
  const settings = readApplicationSettings(objectOf(document.settings));
  return { ...answer, canonicalDocumentHash, document: { ...document, settings } };
}

/**
 * Only the catalog itself must be readable: if it fails, so does the request. The other sources
 * count as empty when they fail, so one that is down does not hide the remaining models.
 */
async function readModels(ask: Ask): Promise<unknown> {
  const catalog = await ask('modelCatalog');
  // A method that the backend lacks ends here too, since `ask` is async and turns its throw into a
  // rejection.
  const orEmpty = (method: string) => ask(method).catch((): JsonObject => ({}));
  const [providers, workflows, pictures, comfy] = await Promise.all([
    orEmpty('mediaProviderSettings'),
    orEmpty('workflowCatalog'),
    orEmpty('codexImageCatalog'),
    orEmpty('comfyConnectionRead').then(({ inferenceServiceMode }) =>
      // One in the network may be silent for long.
      inferenceServiceMode === 'remote-comfyui' ? undefined : orEmpty('comfyState'),
    ),
  ]);
  const configured = listOf(providers.configuredProviderIds).map(textOf);
  // Pictures are passed as undefined when their list could not be read, which stays distinct from
  // a list that was read and is empty.
  const generationModelOptions = buildGenerationModelOptions(
    listOf(catalog.models) as unknown as LocalModelRecord[],
    '',
    configured,
    listOf(workflows.workflows) as never,
    Array.isArray(pictures.models) ? (pictures as never) : undefined,
    catalog.productRegistry as never,
    { allowLegacyBundles: true, hasNativeSpeech: hasNativeSpeech(catalog), lacksComfy: lacksComfy(comfy) },
  );
  return { ...catalog, generationModelOptions };
}
