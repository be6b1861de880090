// Which methods belong together, whatever a request is about.

const set = (...names: readonly string[]): ReadonlySet<string> => new Set(names);

/** Offered with every request, besides those that are chosen for it. */
export const ALWAYS_ON = set(
  'canvas.get',
  'canvas.edit',
  'canvas.read_text',
  'tool.search',
  'agent.question',
);

/**
 * Takes in `ALWAYS_ON` by spreading it, so a method added there is independent of routes without
 * being listed again.
 */
const ROUTE_INDEPENDENT = set(
  ...ALWAYS_ON,
  'canvas.snapshot',
  'canvas.apply_text_edits',
  'canvas.diagnostics',
  'memory.search',
  'goal.list',
  'goal.get',
  'time.current',
  'wait.sleep',
);
const ENVIRONMENT_CHECK = set(
  'model.catalog',
  'model.product_inspect',
  'model.product_configuration',
  'model.preflight',
  'model.enable_components',
  'backend.status',
  'backend.connection',
  'settings.read',
  'configuration.list',
  'configuration.read',
);
/**
 * The sets are not disjoint: 'model.catalog' and 'backend.status' stand in the environment check
 * as well. More than one of the questions below can therefore be answered with yes for the same
 * method.
 */
const MODEL_CONFIGURATION = set(
  'model.catalog',
  'model.read_text',
  'model.product_inspect',
  'model.product_configuration',
  'model.product_configure',
  'model.product_restore',
  'model.product_compile',
  'model.enable_components',
  'model.source_search',
  'model.source_download',
  'model.preflight',
  'model.adapter_register',
  'model.configure_roots',
  'backend.status',
  'backend.connection',
  'backend.configure',
  'web.search',
  'web.fetch',
);
const APPLICATION_CONFIGURATION = set(
  'configuration.list',
  'configuration.read',
  'configuration.update',
  'settings.read',
  'settings.update',
);

/**
 * Like its neighbours it compares whole names, case included; an unknown method gets false, not an
 * error.
 */
export const isRouteIndependentAgentMethod = (method: string): boolean => ROUTE_INDEPENDENT.has(method);
export const isEnvironmentCheckMethod = (method: string): boolean => ENVIRONMENT_CHECK.has(method);
export const isModelConfigurationMethod = (method: string): boolean => MODEL_CONFIGURATION.has(method);
export const isApplicationConfigurationMethod = (method: string): boolean =>
  APPLICATION_CONFIGURATION.has(method);

/**
 * Anchored at both ends, so 'image.generate' fits, but neither 'media.inspect' nor a longer name
 * that begins the same way. Medium and action combine freely: the pattern does not check whether a
 * method of that name exists.
 */
const MEDIA_METHOD = /^(?:image|video|audio|3d)\.(?:generate|edit|voice_change)$/u;
export const isMediaMethod = (method: string): boolean => MEDIA_METHOD.test(method);
