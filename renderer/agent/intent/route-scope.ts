// Which tools a request may use, by the way that it takes. A request about settings or models changes nothing else by the way.
import {
  AGENT_TOOLS,
  type AgentTool,
  agentTool,
  isOwnTask,
} from '../../../config/contracts/agents/agent-tools.ts';

type Requests = NonNullable<AgentTool['for']>;

const OF_CANVAS: Requests = ['canvas'];

/** Tools of others belong where the own ones of their family do. */
function requestsOf(method: string): Requests {
  const own = agentTool(method);
  if (own) return own.for ?? OF_CANVAS;
  const family = method.slice(0, method.indexOf('.') + 1);
  const related = AGENT_TOOLS.find((tool) => family !== '' && tool.method.startsWith(family))?.for;
  return Array.isArray(related) ? related.filter((each) => !isOwnTask(each)) : OF_CANVAS;
}

/** Whether it is there for this task among others. */
export function servesTask(method: string, artifact: string): boolean {
  const requests = requestsOf(method);
  return requests !== 'any' && requests.some((each) => each === artifact);
}

export function toolVisibleForRoute(
  method: string,
  capabilities: readonly unknown[],
  artifact: string,
): boolean {
  const requests = requestsOf(method);
  // A plan in words touches the canvas only where it has to.
  if (requests === 'any') {
    return artifact !== 'text.planning' || !method.startsWith('canvas.') || capabilities.includes('canvas');
  }
  if (isOwnTask(artifact)) return servesTask(method, artifact);
  if (artifact === 'general') return true;
  const needed = artifact === 'capability.build' ? [...capabilities, 'capability'] : capabilities;
  return requests.some((each) => each === 'all' || needed.includes(each));
}

/** Some providers are offered every tool, so it is asked again when one is called. */
export const isOutsideRoute = (method: string, mutates: boolean, artifact = 'general'): boolean =>
  mutates && isOwnTask(artifact) && !toolVisibleForRoute(method, [], artifact);
