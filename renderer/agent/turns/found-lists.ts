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
const MAX_DESCRIPTION = 200;
const MAX_QUERY = 200;
const INSTRUCTION = 'They can be called from the next turn on, with what they take.';

/** What was found is declared with the next turn. Only who asks for a single tool reads what it takes before. */
export function toolSearchProjection(data: unknown, mostCharacters: number): string {
  const { query, tools } = objectOf(data);
  // The cut comes before the filter, so an entry without a method uses up one of the twenty
  // places.
  const found = listOf(tools)
    .slice(0, MAX_TOOLS)
    .map(objectOf)
    .filter(({ method }) => isText(method));
  const written = (withSchema: boolean) =>
    redactReceiptSecrets(
      JSON.stringify({
        query: textOf(query).slice(0, MAX_QUERY),
        tools: found.map(({ method, description, inputSchema }) => ({
          method,
          description: textOf(description).slice(0, MAX_DESCRIPTION),
          ...(withSchema && { inputSchema }),
        })),
        instruction: INSTRUCTION,
      }),
    );
  // The schema goes along only when exactly one tool is left, and is dropped again if the text,
  // measured after redaction, is longer than mostCharacters.
  const whole = written(found.length === 1);
  return whole.length <= mostCharacters ? whole : written(false);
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
  // Reads kept anew at each call, so the length is measured with the counts that would really be
  // sent.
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
    // Only an explicit false switches a skill off; without the field it counts as enabled.
    const skill = { name, summary: told.slice(0, MAX_SUMMARY), source, enabled: enabled !== false };
    kept.push(objectOf(boundedReceiptValue(skill)));
    // The first skill that doesn't fit ends the list, even if a shorter one follows, so what is
    // shown is an unbroken start of the order. If the twelfth of 30 is too much, shown is 11,
    // matching 30 and truncated true.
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
  // With memory switched off nothing is listed, and nothing counts as cut either.
  const given = enabled === true ? listOf(entries) : [];
  const kept: JsonObject[] = [];
  const written = (isCut: boolean) =>
    JSON.stringify({ enabled: enabled === true, entries: kept, truncated: isCut });
  for (const entry of given.slice(0, MAX_ENTRIES).filter(isObject)) {
    const texts = MEMORY_TEXTS.flatMap((name) => (isText(entry[name]) ? [[name, entry[name]]] : []));
    const { updatedAt } = entry;
    kept.push({ ...Object.fromEntries(texts), ...(isFiniteNumber(updatedAt) && { updatedAt }) });
    // Unlike in the catalog, an entry that is too long is only skipped, and later, shorter ones
    // still get their chance.
    if (written(true).length > MAX_MEMORY) kept.pop();
  }
  // Compared with everything given, so entries beyond the twentieth count as cut: 25 given and 20
  // kept is truncated.
  return written(kept.length < given.length);
}

/** Each card in a line, and the files that no card shows. What the tools can do stands in their own texts. */
export function mediaStatusProjection({ routes, nodes, registeredAssets }: JsonObject): string {
  const cards = listOf(nodes)
    .map(objectOf)
    .map(({ id, type, status, assetId, effectiveRoute }) => {
      const { providerId, modelId } = objectOf(effectiveRoute);
      // With one of the two missing the other stands alone without a slash; with neither, the
      // field is left out.
      const model = [providerId, modelId].filter(Boolean).join('/') || undefined;
      return withoutAbsent({ id, type, status, assetId, model });
    });
  const files = listOf(registeredAssets)
    .map(objectOf)
    .filter(({ linkedNodeIds }) => listOf(linkedNodeIds).length === 0)
    .map(({ assetId, kind, label }) => withoutAbsent({ assetId, kind, label }));
  // Taken before anything is dropped, so the model can see from cardCount: 40 beside 35 cards that
  // five are not shown.
  const counts = { cardCount: cards.length, otherFileCount: files.length };
  const written = () => JSON.stringify({ ...counts, routes, cards, otherFiles: files });
  // Drops from the end, all files before the first card. The routes are never shortened, and the
  // loop stops when both lists are empty.
  while (written().length > MAX_RESULT && cards.length + files.length > 0)
    (files.length > 0 ? files : cards).pop();
  return written();
}
