// Changes of a configuration as their user can judge them: by its number alone nobody knows what stands at a place in a list, and
// a name that goes from one may have a program started.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { changeOf } from '../../../../config/contracts/agents/trust-changes.ts';
import { applyConfigurationChanges } from '../../../../config/contracts/configuration/configuration-changes.ts';
import { pointerSegments } from '../../../../config/contracts/configuration/json-pointer.ts';
import {
  equalJson,
  isNonBlank,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../backend/local-backend.ts';
import type { ApprovalTarget } from '../agent-method.ts';
import { tellingTitle } from '../canvas/card-in-brief.ts';

/** The card, service, workflow or program that is changed. */
export async function subjectOf(
  { projectId, canvasId, nodeId, providerId, id, adapterId }: JsonObject,
  backend: LocalBackend,
): Promise<ApprovalTarget[]> {
  const named = [providerId, id, adapterId].find(isNonBlank);
  if (named) return [{ id: named, title: named }];
  if (!isNonBlank(nodeId)) return [];
  const { document } = await backend.projectOpen({
    projectId: String(projectId),
    canvasId: String(canvasId),
  });
  const node = nodesById(document).get(nodeId);
  return node ? [{ id: nodeId, title: tellingTitle(node) }] : [];
}

export function toldChange(value: unknown, change: JsonObject, index: number): ApprovalTarget {
  const { id, title } = changeOf(change, index);
  const named: string[] = [];
  let found = value;
  for (const segment of pointerSegments(change.path)) {
    const isListed = Array.isArray(found);
    found = Object(found)[segment];
    const { label, name, id: ownId } = objectOf(found);
    const called = [label, name, ownId, found].find(isNonBlank);
    if (isListed && called) named.push(called);
  }
  return { id, title: named.length > 0 ? `${title} (${named.join(', ')})` : title };
}

const inUse = ({ connectors, disabled }: JsonObject): JsonObject[] =>
  listOf(connectors)
    .filter(isObject)
    .filter(({ id }) => !listOf(disabled).includes(id));

const startOf = ({ command, args, url }: JsonObject): string =>
  [command, ...listOf(args), url].filter(isNonBlank).join(' ');

/** Those that are used from then on, unless the changes themselves tell of them. */
function connectedBy(value: JsonObject, after: JsonObject, changes: readonly JsonObject[]) {
  const before = inUse(value).map(startOf);
  const added = inUse(after).filter((connector) => !before.includes(startOf(connector)));
  const isTold = (connector: JsonObject) => changes.some(({ value: told }) => equalJson(told, connector));
  const own = added.filter((connector) => !isTold(connector));
  if (own.length === 0) return undefined;
  return {
    label: own.map(({ label, id }) => label ?? id).join(', '),
    command: own.map(startOf).join('\n'),
    headers: Object.fromEntries(
      own.flatMap(({ id, headers }) =>
        Object.entries(objectOf(headers)).map(([name, value]) => [`${id} ${name}`, value]),
      ),
    ),
  };
}

/**
 * What is started or reached from then on. Whoever agrees to a change of what names a program has agreed to the program, too: it may
 * have come along with somebody's projects.
 */
export function programAfter(
  resource: string,
  value: unknown,
  changes: readonly JsonObject[],
): JsonObject | undefined {
  if (!['mcp', 'adapter', 'cosy'].includes(resource)) return undefined;
  const after = objectOf(applyConfigurationChanges(value, changes));
  if (resource === 'mcp') return connectedBy(objectOf(value), after, changes);
  const { label, runtime, python, root } = after;
  return resource === 'cosy'
    ? { label: 'CosyVoice', command: python, cwd: root }
    : { label, ...objectOf(runtime) };
}
