// Changes of a configuration as their user can judge them: in words, as the settings have them. By its number alone nobody knows what
// stands at a place in a list, and a name that goes from one may have a program started.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { applyConfigurationChanges } from '../../../../config/contracts/configuration/configuration-changes.ts';
import { pointerSegments } from '../../../../config/contracts/configuration/json-pointer.ts';
import {
  equalJson,
  isNonBlank,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { COLLECTIONS } from '../../../../config/contracts/models/registry/check.ts';
import { modelProductRecordFieldPatches } from '../../../../config/contracts/models/registry/record-patches.ts';
import type { LocalBackend } from '../../../backend/local-backend.ts';
import { translateHere } from '../../../i18n/translate.ts';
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

/** What the settings call them. */
const SETTINGS: Readonly<Record<string, string>> = {
  baseUrl: '接口地址',
  contextLength: '上下文长度',
  maxOutputTokens: '最大输出长度',
  reasoningEffort: '推理强度',
  thinkingEnabled: '思考',
  imageInputEnabled: '图片输入',
  runOnStartup: '开机自启动',
  proxyMode: '代理',
};

/** A name that only programs use is read as its words: "modelDirectory" as "model directory". */
const inWords = (name: string): string =>
  /^[a-z]+(?:[A-Z][a-z]+)+$/.test(name)
    ? name.replace(/[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`)
    : name;

const nameOf = (given: unknown): string | undefined => {
  const { label, name, id } = objectOf(given);
  return [label, name, id, given].find(isNonBlank);
};

/** What is new in a list has no name there yet; and others may have called theirs as its user has called his. */
function nameAmong(listed: readonly unknown[], place: string): string {
  const given = listed[Number(place)];
  const name = nameOf(given);
  if (!name) return place === '-' ? '+' : place;
  const isAlone = listed.filter((other) => nameOf(other) === name).length === 1;
  return isAlone ? name : `${name} (${textOf(objectOf(given).id) || place})`;
}

/** Of a workflow, in either of its forms. Its number alone says nothing. */
const kindOfNode = (found: unknown, list: string | undefined): string =>
  textOf(objectOf(found).class_type) || (list === 'nodes' ? textOf(objectOf(found).type) : '');

function nodesOf(workflow: unknown): string[] {
  const { nodes, definitions, ...named } = objectOf(workflow);
  const own = Array.isArray(nodes)
    ? nodes.map((node) => String(objectOf(node).id))
    : Object.keys(named).filter((id) => objectOf(named[id]).class_type !== undefined);
  return [...own, ...listOf(objectOf(definitions).subgraphs).flatMap(nodesOf)];
}

/** Whether a workflow lacks nodes that it had. */
export const losesNodes = (before: unknown, after: unknown): boolean =>
  new Set(nodesOf(before)).difference(new Set(nodesOf(after))).size > 0;

/** `schema` may have titles for what is set. */
export function toldChange(value: unknown, { op, path, value: given }: JsonObject, schema?: unknown): string {
  const { properties } = objectOf(schema);
  const place: string[] = [];
  let found = value;
  for (const segment of pointerSegments(path)) {
    const around = found;
    found = Object(found)[segment];
    const { title } = objectOf(objectOf(properties)[segment]);
    const told = [title, Object.hasOwn(SETTINGS, segment) && SETTINGS[segment]].find(isNonBlank);
    const kind = kindOfNode(found, place.at(-1));
    if (kind) place.push(`${kind} (${objectOf(found).id ?? segment})`);
    else if (Array.isArray(around)) place.push(nameAmong(around, segment));
    else place.push(told ? translateHere(told) : inWords(segment));
  }
  const set = typeof given === 'boolean' ? translateHere(given ? '开' : '关') : JSON.stringify(given);
  const said = op === 'remove' ? '✕' : set;
  const told = [place.join(' › '), said].filter(isNonBlank).join(': ');
  const { baseUrl } = objectOf(given);
  if (!isNonBlank(baseUrl)) return told;
  // Its user will give his key to a new service, and finds the address nowhere among the rest.
  const address = `${translateHere(SETTINGS.baseUrl!)}: ${JSON.stringify(baseUrl)}`;
  return `${[nameOf(given), address].filter(isNonBlank).join(' › ')}\n${told}`;
}

/** The models that another state of the registry would change, and how. */
export function toldRegistryChanges(before: JsonObject, after: JsonObject): ApprovalTarget[] {
  const changedIds = new Set<unknown>();
  const changes = COLLECTIONS.flatMap((collection): JsonObject[] => {
    const [were, will] = [before, after].map((state) => listOf(state[collection]).map(objectOf)) as Records;
    const brought = will.filter(({ id }) => !were.some((record) => record.id === id));
    const changed = were.flatMap((record, at) => {
      const next = will.find(({ id }) => id === record.id);
      const place = `/${collection}/${at}`;
      if (!next) return [{ op: 'remove', path: place }];
      const fields = modelProductRecordFieldPatches(collection, { ...record, id: String(record.id) }, next);
      if (fields.length > 0) changedIds.add(record.id);
      return fields.map((field) => ({ ...field, path: place + field.path }));
    });
    return [...changed, ...brought.map((value) => ({ op: 'set', path: `/${collection}/-`, value }))];
  });
  const { disabledProductIds: value } = after;
  if (!equalJson(before.disabledProductIds, value)) {
    changes.push({ op: 'set', path: '/disabledProductIds', value });
  }
  // A model is made of records that have no names which people know.
  const models = listOf(before.products).filter((product) =>
    Object.values(objectOf(product)).some((part) => changedIds.has(part)),
  );
  const told = [...models.map(nameOf), ...changes.map((change) => toldChange(before, change))];
  return told.map((title, at) => ({ id: String(at), title: textOf(title) }));
}

type Records = [JsonObject[], JsonObject[]];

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
