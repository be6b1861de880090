// What a model reads of lists that were looked through, as much as there is room for: tools, skills and memories.
import {
  isFiniteNumber,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';
import { boundedReceiptValue, MAX_RESULT } from '../answers/bounded-value.ts';
import { redactReceiptSecrets } from '../answers/receipt-secrets.ts';

const MAX_TOOLS = 20;
const MAX_DESCRIPTION = 400;
const MAX_QUERY = 200;
const INSTRUCTION =
  'Exact returned live methods are added to the next native tool declarations; use their complete native schemas. Schemas omitted here are not read. For compatibility discovery, narrow tool.search to the exact method with maxResults:1; an oversized single schema remains unavailable in this bounded result.';
const TOO_LONG =
  'Search metadata exceeds the bounded result. Call tool.search with the exact method and maxResults:1; this response contains no complete contract.';

const encoder = new TextEncoder();

/** Schemas and descriptions as far as they fit: a method without its schema is named as such. */
export function toolSearchProjection(data: unknown, byteBudget: number): string {
  const { query, tools } = objectOf(data);
  const found = listOf(tools)
    .slice(0, MAX_TOOLS)
    .filter(isObject)
    .filter(({ method }) => isText(method));
  const shown: JsonObject[] = found.map(({ method, nature, source }) =>
    withoutAbsent({ method, nature, source }),
  );
  const projection = {
    projection: 'agent-tool-search',
    query: textOf(query).slice(0, MAX_QUERY),
    total: found.length,
    methods: found.map(({ method }) => method),
    tools: shown,
    omittedSchemaMethods: found.map(({ method }) => method),
    instruction: INSTRUCTION,
  };
  const written = () => redactReceiptSecrets(JSON.stringify(projection));
  const fits = () => encoder.encode(written()).length <= byteBudget;
  if (!fits())
    return JSON.stringify({ projection: 'agent-tool-search', truncated: true, instruction: TOO_LONG });
  for (const [index, { method, inputSchema }] of found.entries()) {
    if (!isObject(inputSchema)) continue;
    const omitted = projection.omittedSchemaMethods;
    shown[index]!.inputSchema = inputSchema;
    projection.omittedSchemaMethods = omitted.filter((each) => each !== method);
    if (fits()) continue;
    delete shown[index]!.inputSchema;
    projection.omittedSchemaMethods = omitted;
  }
  for (const [index, { description }] of found.entries()) {
    if (!isText(description)) continue;
    shown[index]!.description = description.slice(0, MAX_DESCRIPTION);
    if (!fits()) delete shown[index]!.description;
  }
  return written();
}

const MAX_SUMMARY = 180;
const NEXT =
  'For a narrower result call skill.catalog with a query of task keywords. Read an exact returned name with skill.read_file and path "SKILL.md".';

/** The user's own come first; as many as there is room for. */
export function skillCatalogProjection(data: JsonObject): string {
  const skills = listOf(data.skills).filter(isObject);
  const isOwn = ({ source }: JsonObject) => source === 'user';
  const ordered = [...skills.filter(isOwn), ...skills.filter((skill) => !isOwn(skill))];
  const kept: JsonObject[] = [];
  const written = () =>
    JSON.stringify({
      projection: 'skill-catalog',
      query: data.query ?? null,
      totalAvailable: isFiniteNumber(data.totalAvailable) ? data.totalAvailable : skills.length,
      matching: skills.length,
      shown: kept.length,
      truncated: kept.length < skills.length,
      next: NEXT,
      skills: kept,
    });
  for (const { name, summary, description, source, enabled } of ordered) {
    const told = textOf(summary) || textOf(description);
    const skill = { name, summary: told.slice(0, MAX_SUMMARY), source, enabled: enabled !== false };
    kept.push(objectOf(boundedReceiptValue(skill)));
    if (written().length <= MAX_RESULT) continue;
    kept.pop();
    break;
  }
  return written();
}

const MAX_MEMORY = 12_000;
const MAX_ENTRIES = 20;
const MEMORY_TEXTS = ['id', 'scope', 'kind', 'name', 'description', 'body'];

export function memorySearchProjection(data: unknown): string {
  const { enabled, entries } = objectOf(data);
  const given = enabled === true ? listOf(entries) : [];
  const kept: JsonObject[] = [];
  const written = (isCut: boolean) =>
    JSON.stringify({ enabled: enabled === true, entries: kept, truncated: isCut });
  for (const entry of given.slice(0, MAX_ENTRIES).filter(isObject)) {
    const texts = MEMORY_TEXTS.flatMap((name) => (isText(entry[name]) ? [[name, entry[name]]] : []));
    const { updatedAt } = entry;
    kept.push({ ...Object.fromEntries(texts), ...(isFiniteNumber(updatedAt) && { updatedAt }) });
    if (written(true).length > MAX_MEMORY) kept.pop();
  }
  return written(kept.length < given.length);
}

/** Each card in a line, and the files that no card shows. What the tools can do stands in their own texts. */
export function mediaStatusProjection({ routes, nodes, registeredAssets }: JsonObject): string {
  const cards = listOf(nodes)
    .map(objectOf)
    .map(({ id, type, status, assetId, effectiveRoute }) => {
      const { providerId, modelId } = objectOf(effectiveRoute);
      const model = [providerId, modelId].filter(Boolean).join('/') || undefined;
      return withoutAbsent({ id, type, status, assetId, model });
    });
  const files = listOf(registeredAssets)
    .map(objectOf)
    .filter(({ linkedNodeIds }) => listOf(linkedNodeIds).length === 0)
    .map(({ assetId, kind, label }) => withoutAbsent({ assetId, kind, label }));
  const counts = { cardCount: cards.length, otherFileCount: files.length };
  const written = () => JSON.stringify({ ...counts, routes, cards, otherFiles: files });
  while (written().length > MAX_RESULT && cards.length + files.length > 0)
    (files.length > 0 ? files : cards).pop();
  return written();
}
