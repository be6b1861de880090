// The tools that a model is offered with a request: those that always are, those of all that its user speaks of or works with,
// and the everyday ones. What it misses it can look for, and gets with the next request.

import { AGENT_TOOLS, agentTool, type ToolWish } from '../../../config/contracts/agents/agent-tools.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  parsedJson,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { wishesOf, wishesOfCards } from './wishes.ts';
import { word } from './words.ts';

export interface CatalogTool {
  readonly method: string;
  readonly pluginId: string;
  readonly description: string;
  readonly nature: 'read' | 'write';
  readonly inputSchema: unknown;
}

/** The kinds of the cards that its user sees; those that he has chosen come first. */
export interface CardsInSight {
  readonly chosen: readonly string[];
  readonly others: readonly string[];
}

export interface ToolQuery {
  readonly text: string;
  /** What was said before: "go on" asks for the same tools again. */
  readonly earlierText?: string;
  readonly cards?: CardsInSight;
  /** Found or used in this conversation, the newest last. */
  readonly known?: readonly string[];
}

/** So many wishes are many things to speak of. */
const MANY = 3;
/** As many as a model looks through with ease, and how many there may be where somebody speaks of many things. */
const USUAL = 20;
const MOST = 26;
const MAX_QUERY = 200;
const MAX_TERMS = 64;
const IDENTIFIER = /[a-z0-9_][a-z0-9_.-]*/gu;
const FILLER = new RegExp(
  `^${word(
    'the|and|for|with|from|into|onto|this|that|these|those|there|then|than|them|they|its|his|her|our|your|you|can|could|would|should|will',
    'please|want|need|have|has|had|was|were|are|not|but|all|any|some|one|two|new|now|how|what|which|who|why|when|where|back|out|off|just|like|more|make|get|put|use|let',
  )}$`,
  'u',
);
const LEAST_SCORE = 10;

const wordsIn = (text: string): ReadonlySet<string> => new Set(text.toLowerCase().match(/[a-z0-9]+/gu));

/** For many tools at once: the query is read only once. */
function scorer(query: string): (tool: CatalogTool) => number {
  const lower = query.toLowerCase();
  const names = new Set(lower.match(IDENTIFIER));
  const terms = [...names].filter((term) => term.length > 2 && !FILLER.test(term)).slice(0, MAX_TERMS);
  const wishes = wishesOf(query);
  return ({ method, description, inputSchema }) => {
    const own = method.toLowerCase();
    const parts = own.split(/[._-]/u);
    const told = wordsIn(description);
    // What one tool does in many ways is told with them.
    const ways = wordsIn(JSON.stringify(inputSchema) ?? '');
    let score = names.has(own) ? 1000 : lower.length > 2 && own.includes(lower) ? 100 : 0;
    const { offered = [] } = agentTool(method) ?? {};
    if (offered !== 'always') score += 12 * offered.filter((wish) => wishes.includes(wish)).length;
    for (const term of terms) {
      if (parts.includes(term)) score += 16;
      if (told.has(term)) score += 4;
      else if (ways.has(term)) score += 2;
    }
    return score;
  };
}

/** What fits far worse than the best would only be in the way. */
const CLOSE = 0.3;

function byScore(tools: readonly CatalogTool[], query: string, least: number): CatalogTool[] {
  const scoreOf = scorer(query);
  const scored = tools.map((tool) => ({ tool, score: scoreOf(tool) }));
  const best = Math.max(0, ...scored.map(({ score }) => score));
  return scored
    .filter(({ score }) => score >= Math.max(least, best * CLOSE))
    .sort((one, other) => other.score - one.score || (one.tool.method < other.tool.method ? -1 : 1))
    .map(({ tool }) => tool);
}

export function searchTools({ query, maxResults }: JsonObject, catalog: readonly CatalogTool[]) {
  const sought = isText(query) ? query.trim() : '';
  if (sought === '' || sought.length > MAX_QUERY) {
    throw failure('INVALID_PARAMS', { text: 'INVALID_PARAMS:query' });
  }
  const asked = isText(maxResults) && maxResults.trim() !== '' ? Number(maxResults) : maxResults;
  const most = isFiniteNumber(asked) ? Math.min(Math.max(Math.floor(asked), 1), 20) : 12;
  const tools = byScore(catalog, sought, 1)
    .slice(0, most)
    .map(({ method, description, nature, pluginId: source, inputSchema }) => ({
      method,
      description,
      nature,
      source,
      inputSchema,
    }));
  return { query: sought, total: tools.length, tools };
}

/** The methods that an answer of the search for tools has named. */
export function toolSearchResultMethods(result: unknown, catalog: readonly CatalogTool[]): string[] {
  const methods = catalog.map(({ method }) => method);
  if (isText(result)) {
    const parsed = parsedJson(result);
    if (isObject(parsed)) return toolSearchResultMethods(parsed, catalog);
    return methods.filter((method) => result.includes(JSON.stringify(method)));
  }
  if (!isObject(result)) return [];
  const found = new Set(listOf(result.tools).flatMap((tool) => (isObject(tool) ? [tool.method] : [])));
  return methods.filter((method) => found.has(method));
}

/** An editor that was put on the canvas is what is worked with next. */
const EDITED_BY: Readonly<Record<string, string>> = {
  'clip-studio': 'project.edit',
  '3d-director-stage': 'scene.edit',
};

/** Those that a result leads to; the first of them is what was called. */
export function toolsAfter(method: string, result: unknown, catalog: readonly CatalogTool[]): string[] {
  if (method === 'tool.search') return toolSearchResultMethods(result, catalog);
  const editor = method === 'plugin.instantiate' ? EDITED_BY[textOf(objectOf(result).pluginId)] : undefined;
  return [method, ...(editor ? [editor] : [])];
}

const ALWAYS = AGENT_TOOLS.filter(({ offered }) => offered === 'always').map(({ method }) => method);

const offeredWith = (wish: ToolWish): string[] =>
  AGENT_TOOLS.filter(({ offered = [] }) => offered !== 'always' && offered.includes(wish)).map(
    ({ method }) => method,
  );

/** The first of each, then the second of each. */
function inTurn(wishes: readonly ToolWish[]): string[] {
  const lists = wishes.map(offeredWith);
  const longest = Math.max(0, ...lists.map(({ length }) => length));
  return Array.from({ length: longest }, (_, at) => lists.flatMap((list) => list[at] ?? [])).flat();
}

/** With what it can't be used without. */
const whole = (method: string): readonly string[] => [method, ...(agentTool(method)?.needs ?? [])];

/** Those come first that it can least do without: a small model has no room for all. */
export function selectTools(query: ToolQuery, catalog: readonly CatalogTool[]): CatalogTool[] {
  const { text, earlierText = '', cards, known = [] } = query;
  const available = new Set(catalog.map(({ method }) => method));
  const chosen = new Set(ALWAYS);
  const take = (methods: readonly string[], most: number) => {
    for (const method of methods.filter((each) => available.has(each))) {
      if (chosen.size >= most) return;
      for (const each of whole(method)) chosen.add(each);
    }
  };
  const named = catalog.filter(({ method }) => text.includes(method));
  take(
    named.map(({ method }) => method),
    MOST,
  );
  const wishes = wishesOf(text);
  take(inTurn(wishes), wishes.length > MANY ? MOST : USUAL);
  // Those of connected servers and installed programs are known by their own words only.
  const foreign = catalog.filter(({ method }) => !agentTool(method));
  take(
    byScore(foreign, text, LEAST_SCORE).map(({ method }) => method),
    MOST,
  );
  // However much was found before, what is new has had its place.
  take(known.toReversed(), Number.POSITIVE_INFINITY);
  // "Make it night" may mean the picture beside the chosen file: of each kind in sight the first tools go before all of one.
  const inSight = wishesOfCards([...(cards?.chosen ?? []), ...(cards?.others ?? [])]);
  take(inTurn(inSight).slice(0, 2 * inSight.length), USUAL);
  take(inTurn(wishesOfCards(cards?.chosen ?? [])), USUAL);
  take(inTurn(wishesOf(earlierText)), USUAL);
  take(inTurn(wishesOfCards(cards?.others ?? [])), USUAL);
  take(offeredWith('everyday'), USUAL);
  return [...chosen].flatMap((method) => catalog.find((tool) => tool.method === method) ?? []);
}
