// A request about settings or models changes nothing else by the way. Some providers are offered every tool, so that is asked
// again when a tool is called; what was looked for on purpose belongs to the request.
import { toolVisibleForRoute } from './tool-visibility.ts';

const OF_ITS_OWN: readonly string[] = [
  'model.environment-check',
  'application.configuration',
  'model.configuration',
];

export const isOutsideRoute = (method: string, mutates: boolean, artifact = 'general'): boolean =>
  mutates && OF_ITS_OWN.includes(artifact) && !toolVisibleForRoute(method, [], artifact);
