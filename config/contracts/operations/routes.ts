// The way of an operation over HTTP: the request that a client makes of a call, and the operation that a path means.
import { DEFAULT_PROJECT_ID } from '../identifiers.ts';
import { isObject, type JsonObject, objectOf } from '../json-values.ts';
import { nothing } from './inputs.ts';
import type { Operation, Route, Verb } from './operation.ts';

export interface OperationRequest {
  method: Verb;
  path: string;
  /** Absent on a GET. */
  body?: unknown;
}

export interface FoundOperation<Found extends Operation = Operation> {
  operation: Found;
  /** What the path names, as it is written there. */
  named: Readonly<Record<string, string>>;
  /** Names in the query, with the member that each becomes. */
  query: readonly QueryName[];
}

type QueryName = readonly [name: string, member: string];

interface ParsedRoute {
  verb: Verb;
  path: string;
  query: readonly QueryName[];
}

const VERBS: readonly Verb[] = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE'];
const PLACE = /([:*])(\w+)/g;
const ID = '[A-Za-z0-9][A-Za-z0-9_-]{0,63}';
/** What another segment may not stand for. */
const PATTERNS: Readonly<Record<string, string>> = {
  projectId: ID,
  canvasId: ID,
  runId: '[0-9a-fA-F-]{36}',
  dependencyId: '\\d+',
  key: '[0-9a-f]{64}',
};

const routesOf = ({ route = [] }: Operation): readonly Route[] => [route].flat() as Route[];

export function parseRoute(route: Route): ParsedRoute {
  const [verb, address = ''] = route.split(' ');
  const [path = '', search] = address.split('?');
  const query = (search?.split('&') ?? []).map((entry): QueryName => {
    const [name = '', member = name] = entry.split('=');
    return [name, member];
  });
  return { verb: verb as Verb, path, query };
}

/** The request that carries a call to the server. */
export function requestFor(operation: Operation, given?: unknown): OperationRequest {
  const [route] = routesOf(operation);
  if (!route) throw new Error('operation_route_missing');
  const { argument, input } = operation;
  const payload =
    input === nothing ? {} : argument && !isObject(given) ? { [argument]: given } : (given ?? {});
  const fields = objectOf(payload);
  const { verb, path, query } = parseRoute(route);
  const filled = path.replace(PLACE, (_, _kind, name: string) =>
    segment(fields[name] ?? (name === 'projectId' ? DEFAULT_PROJECT_ID : undefined)),
  );
  const search = queryOf(Object.fromEntries(query.map(([name, member]) => [name, fields[member]])));
  return { method: verb, path: filled + search, ...(verb !== 'GET' && { body: payload }) };
}

/** A query string of the values that are present, or nothing. */
export function queryOf(values: Readonly<Record<string, unknown>>): string {
  const search = new URLSearchParams();
  for (const [name, value] of Object.entries(values)) {
    if (value === undefined || value === null) continue;
    search.set(name, typeof value === 'object' ? JSON.stringify(value) : String(value));
  }
  return search.size ? `?${search}` : '';
}

/** One path segment. Dots alone would climb when the address is parsed, so such an id never leaves its sender. */
function segment(value: unknown): string {
  const text = encodeURIComponent(String(value ?? ''));
  if (!text || /^\.+$/.test(text)) throw new Error('local_backend_path_invalid');
  return text;
}

/** Finds operations by verb and path. A path without a place in it goes before the others, and these in their order. */
export function createRouteTable<Found extends Operation>(operations: Iterable<Found>) {
  const fixed = new Map<string, FoundOperation<Found>>();
  const refused: string[] = [];
  const patterns: (ParsedRoute & { operation: Found; pattern: RegExp })[] = [];
  for (const operation of operations) {
    if (operation.refusesOthersUnder) refused.push(operation.refusesOthersUnder);
    for (const route of routesOf(operation)) {
      const parsed = parseRoute(route);
      const { verb, path, query } = parsed;
      if (path.search(PLACE) >= 0) patterns.push({ ...parsed, operation, pattern: patternOf(path) });
      else if (fixed.has(`${verb} ${path}`)) throw new Error(`Two operations have the route ${verb} ${path}`);
      else fixed.set(`${verb} ${path}`, { operation, named: {}, query });
    }
  }

  const find = (verb: string, path: string): FoundOperation<Found> | undefined => {
    const exact = fixed.get(`${verb} ${path}`);
    if (exact) return exact;
    for (const { verb: wanted, pattern, operation, query } of patterns) {
      const match = wanted === verb ? pattern.exec(path) : null;
      if (match) return { operation, named: { ...match.groups }, query };
    }
    return undefined;
  };

  return Object.freeze({
    find,
    /** For a path of which no operation has the verb. */
    refusesOtherVerbs: (path: string) =>
      refused.some((folder) => path.startsWith(folder)) ||
      VERBS.some((verb) => find(verb, path)?.operation.refusesOtherVerbs === true),
  });
}

function patternOf(path: string): RegExp {
  const places = path.replace(PLACE, (_, kind: string, name: string) => {
    const text = PATTERNS[name] ?? (kind === '*' ? '.+' : '[^/]+');
    return `(?<${name}>${text})`;
  });
  return new RegExp(`^${places}$`);
}

/** The one record that an operation takes, out of a request. What is no record is refused here, for every operation. */
export function payloadOf(
  { operation, named, query }: FoundOperation,
  search: URLSearchParams,
  body: unknown = {},
): JsonObject {
  if (!isObject(body)) throw new Error(operation.invalidBody ?? 'project_authority_payload_invalid');
  const asked = query
    .filter(([name]) => search.has(name))
    .map(([name, member]) => [member, search.get(name)]);
  const decoded = Object.entries(named).map(([name, text]) => [name, unescaped(text)]);
  return { ...body, ...Object.fromEntries(asked), ...Object.fromEntries(decoded) };
}

function unescaped(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    throw new Error('local_backend_path_invalid');
  }
}
