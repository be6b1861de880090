// Which methods a route may use.
import {
  isApplicationConfigurationMethod,
  isEnvironmentCheckMethod,
  isModelConfigurationMethod,
  isRouteIndependentAgentMethod,
} from './method-sets.ts';
import type { RouteCapability } from './route-decision.ts';

/**
 * Made once for each question and handed to both halves of a rule: the first says whether the rule
 * applies, the second what it answers.
 */
interface Asked {
  readonly method: string;
  readonly artifact: string;
  /** One of these capabilities. */
  has(...capabilities: readonly RouteCapability[]): boolean;
  /** Tools of one's own are built. */
  readonly isBuilding: boolean;
  readonly isModelAdapter: boolean;
}

/**
 * The starts carry their dot, so "model." matches "model.catalog" but not "models.list".
 */
const begins =
  (...starts: readonly string[]) =>
  ({ method }: Asked) =>
    starts.some((start) => method.startsWith(start));
/**
 * Whole names only. Such a rule has to stand before the prefix rule that would also match:
 * "skill.catalog" is open to a canvas route, while "skill." asks for building.
 */
const named =
  (...methods: readonly string[]) =>
  ({ method }: Asked) =>
    methods.includes(method);
/**
 * Looks at the artifact and not at the method, so a rule with it decides about every method that
 * gets that far.
 */
const under = (artifact: string) => (asked: Asked) => asked.artifact === artifact;

/** The first that knows the method answers; nothing leaves it to the next. */
const RULES: readonly (readonly [(asked: Asked) => boolean, (asked: Asked) => boolean | undefined])[] = [
  [
    ({ method }) => isRouteIndependentAgentMethod(method),
    ({ method, artifact, has }) =>
      artifact !== 'text.planning' || !method.startsWith('canvas.') || has('canvas'),
  ],
  [under('model.environment-check'), ({ method }) => isEnvironmentCheckMethod(method)],
  [under('application.configuration'), ({ method }) => isApplicationConfigurationMethod(method)],
  [under('model.configuration'), ({ method }) => isModelConfigurationMethod(method)],
  [under('general'), () => true],
  [named('skill.catalog', 'skill.read_file'), ({ has, isBuilding }) => has('canvas') || isBuilding],
  [
    named('workflow.get', 'workflow.edit', 'backend.connection', 'project.get', 'project.snapshot'),
    ({ isBuilding }) => isBuilding || undefined,
  ],
  [begins('connector.', 'skill.', 'plugin.install_cli'), ({ isBuilding }) => isBuilding],
  [named('tool.search', 'web.search', 'web.fetch'), () => true],
  [named('media.inspect', 'media.analyze_video'), ({ has }) => has('canvas', 'media', 'clip', 'director')],
  [({ isModelAdapter }) => isModelAdapter, ({ has, isBuilding }) => has('media', 'comfyui') || isBuilding],
  [begins('scene.', 'model.', 'motion.', 'campath.'), ({ has }) => has('director')],
  [begins('project.'), ({ has }) => has('clip')],
  [named('video.edit', 'audio.edit', 'media.status'), ({ has }) => has('clip') || undefined],
  [begins('image.', 'video.', 'audio.', '3d.', 'media.'), ({ has }) => has('media', 'comfyui')],
  [begins('workflow.', 'backend.status'), ({ has }) => has('comfyui')],
  [named('backend.connection', 'backend.configure'), ({ has }) => has('comfyui', 'media')],
  [() => true, ({ has }) => has('canvas')],
];

/**
 * The order of the rules decides. For "project.get" with only the clip capability, the rule for
 * building answers undefined, and the later one for "project." then says true. While tools are
 * built, the first of the two already says true.
 */
export function toolVisibleForRoute(
  method: string,
  capabilities: readonly unknown[],
  artifact: string,
  pluginId = '',
): boolean {
  // One match is enough. Values that are no known capability simply match nothing.
  const has = (...wanted: readonly RouteCapability[]) => wanted.some((each) => capabilities.includes(each));
  const asked: Asked = {
    method,
    artifact,
    has,
    isBuilding: artifact === 'capability.build' || has('capability'),
    isModelAdapter: pluginId.replace(/^plugin:/, '') === 'model-adapters',
  };
  for (const [applies, answer] of RULES) {
    // False is an answer and ends the search just as true does; only undefined goes on to the next
    // rule. What no earlier rule settles comes to the last one, which applies to everything and
    // asks for the canvas.
    const isVisible = applies(asked) ? answer(asked) : undefined;
    if (isVisible !== undefined) return isVisible;
  }
  return false;
}
