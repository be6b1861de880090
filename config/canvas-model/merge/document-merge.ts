// Brings two changes of one document together. What neither side changed stays the same object.
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../contracts/canvas-document.ts';
import { normalizeDrawingScene } from '../../contracts/drawingAnimation.ts';
import { isNonEmptyText, listOf } from '../../contracts/json-values.ts';
import { isPlainObject } from '../../contracts/values/plain-json.ts';
import { canvasValuesEqual, sameCanvasValue, sameOrder } from '../document/canvas-values.ts';
import { ancestorsOf, groupInCircle, nodesById } from '../document/document-index.ts';
import { isMeasurement } from '../document/measured-cards.ts';
import { withoutLooseEnds, withoutParent } from '../edits/loose-ends.ts';
import { canvasModeOf, fitGroupsToChildren } from '../geometry/node-geometry.ts';
import { type BoxMerge, withAgreedBox } from './automatic-boxes.ts';
import { type GroupMoves, groupMoves, withBothMoves } from './moved-along.ts';

/** Where two changes contradict each other. Without a field the whole node or edge is concerned. */
export interface CanvasMergeConflict {
  /**
   * Absent, like the id, when the conflict lies in a member of the document itself, such as its
   * title.
   */
  collection?: 'nodes' | 'edges';
  id?: string;
  /**
   * A dotted path from the root of the entry or of the document, for instance `data.rows` or
   * `parentId`.
   */
  field?: string;
}

/**
 * What happens where both sides changed one value: report it, keep the local one, or keep the local one only where
 * the incoming value is that of a reference document.
 */
export type MergePolicy = boolean | CanvasDocument;

type Entry = CanvasNode | CanvasEdge;
type JsonRecord = Record<string, unknown>;

/**
 * Travels down the recursion with the three values, so that a conflict deep inside can still say
 * where it lies.
 */
interface Place {
  /**
   * Empty at the root of a node or edge. Besides naming the conflict, it decides which lists get a
   * merge of their own.
   */
  path: string;
  /**
   * What the reference document holds at this same place; undefined when there is no such
   * document.
   */
  reference: unknown;
  where: CanvasMergeConflict;
}

const COLLECTIONS = ['nodes', 'edges'] as const;
/**
 * The merge keeps the local viewport and works out `lastModified` anew, so a difference in these
 * is no contradiction.
 */
const OF_EACH_WINDOW = new Set(['viewport', 'lastModified']);
/**
 * The three-way merge skips these names too, because nodes and edges go through `mergeEntries`
 * there.
 */
const OUTSIDE_CHANGES_THAT_ADD: ReadonlySet<string> = new Set([...COLLECTIONS, ...OF_EACH_WINDOW]);
const SOURCE_REFERENCES = 'data.provenance.sourceReferences';
const DRAWING = 'data.drawingScene';
/**
 * Lists whose entries are matched by id instead of by position, so both sides can add, remove or
 * reorder.
 */
const LISTS_BY_ID: ReadonlySet<string> = new Set([`${DRAWING}.layers`, 'stickers']);
/**
 * Lists that are merged by position, and only while their length stays the same.
 */
const TABLE_PARTS: ReadonlySet<string> = new Set(['data.columns', 'data.rows']);

/**
 * Thrown from any depth of the value merge to leave it at once. `threeWayMergeCanvasDocument`
 * catches it and answers null.
 */
class Contradiction extends Error {
  readonly conflict: CanvasMergeConflict;
  constructor(conflict: CanvasMergeConflict) {
    super('canvas_merge_conflict');
    this.conflict = conflict;
  }
}

/** Null when the incoming document does more than add nodes and edges to the persisted one. */
export function mergeAdditiveCanvasChanges(
  persisted: CanvasDocument,
  local: CanvasDocument,
  incoming: CanvasDocument,
): CanvasDocument | null {
  const rest = (document: CanvasDocument) =>
    Object.fromEntries(Object.entries(document).filter(([name]) => !OUTSIDE_CHANGES_THAT_ADD.has(name)));
  // A changed title, for example, makes this differ, and the caller has to take another way than
  // simply appending.
  if (!canvasValuesEqual(rest(persisted), rest(incoming))) return null;
  const newNodes = addedEntries(persisted.nodes, local.nodes, incoming.nodes);
  const newEdges = addedEntries(persisted.edges, local.edges, incoming.edges);
  // The count includes additions that the local side has already. If these are all there is, the
  // local entries stay and just the time may move on.
  if (!newNodes || !newEdges || newNodes.count + newEdges.count === 0) return null;

  const merged = {
    ...local,
    nodes: [...local.nodes, ...newNodes.missing],
    edges: [...local.edges, ...newEdges.missing],
    lastModified: latest(local, incoming),
  };
  // Getting the same object back means that no loose end was found. An incoming edge to a node
  // that was deleted locally would be dropped here, so the answer is null instead of a partial
  // merge.
  return withoutLooseEnds(merged) === merged ? merged : null;
}

/** Null at the first contradiction, of which the callback is told. */
export function threeWayMergeCanvasDocument(
  base: CanvasDocument,
  local: CanvasDocument,
  incoming: CanvasDocument,
  policy: MergePolicy = false,
  onConflict?: (conflict: CanvasMergeConflict) => void,
): CanvasDocument | null {
  // With a plain true or false there is no reference, and `mergeEntries` can then take its short
  // way by position.
  const reference = typeof policy === 'object' ? policy : undefined;
  const merge = createValueMerge(policy);
  try {
    // Starting from the local document keeps its viewport, which the loops below pass over.
    const merged: JsonRecord = { ...local };
    for (const collection of COLLECTIONS) {
      merged[collection] = mergeEntries(collection, { base, local, incoming, reference }, merge);
    }
    for (const name of namesOf(base, local, incoming)) {
      if (OUTSIDE_CHANGES_THAT_ADD.has(name)) continue;
      const place = { path: name, reference: reference?.[name], where: {} };
      const value = merge(memberOf(base, name), memberOf(local, name), memberOf(incoming, name), place);
      // Undefined means that the member is gone: one side removed it and the other left it alone,
      // or the local removal was kept.
      if (value === undefined) delete merged[name];
      else setMember(merged, name, value);
    }
    merged.lastModified = latest(local, incoming);
    // One side may have deleted what the other one linked.
    const whole = withoutLooseEnds(withoutCircles(merged as CanvasDocument, local, policy));
    // Compared as objects. If just one side touched the nodes, its group frames are taken as they
    // are; only a mix of both can leave a frame that no longer fits its members.
    const isBothSides = local.nodes !== base.nodes && incoming.nodes !== base.nodes;
    return isBothSides ? fitGroupsToChildren(whole) : whole;
  } catch (error) {
    // Other errors are real failures and must not pass for a conflict.
    if (!(error instanceof Contradiction)) throw error;
    onConflict?.(error.conflict);
    return null;
  }
}

/** Each side may have put its group into that of the other one. The store refuses groups that lie in each other. */
function withoutCircles(merged: CanvasDocument, local: CanvasDocument, policy: MergePolicy): CanvasDocument {
  // If A was put into B here and B into A there, each change is one-sided and merges without
  // conflict, yet the result is a circle. That is why this looks at the merged nodes as a whole.
  const nodes = nodesById(merged);
  const group = merged.nodes === local.nodes ? undefined : groupInCircle(nodes);
  if (!group) return merged;
  // A reference document does not settle this: unless the policy is plainly true, a circle is a
  // conflict.
  if (policy !== true) throw new Contradiction({ collection: 'nodes', id: group.id, field: 'parentId' });
  // Holds the node objects of `merged.nodes` themselves, so the lookup below goes by object and
  // not by id.
  const circle = new Set([group, ...ancestorsOf(group, nodes)]);
  const asHere = (node: CanvasNode): CanvasNode => {
    // In the example of A and B, A stays in B and B loses its parent, as on the local side.
    const parentId = nodesById(local).get(node.id)?.parentId;
    return parentId ? { ...node, parentId } : withoutParent(node);
  };
  const apart = merged.nodes.map((node) => (circle.has(node) ? asHere(node) : node));
  // Another circle may remain elsewhere, so the check is repeated until none is found.
  return withoutCircles({ ...merged, nodes: apart }, local, policy);
}

/** The local side keeps whatever both changed, also what both added; the rest of the other side comes along. */
export function mergeKeepingLocal(
  base: CanvasDocument,
  local: CanvasDocument,
  incoming: CanvasDocument,
): CanvasDocument {
  // Taken from the base before it is extended, since `withAddedByBoth` needs to know what was
  // really new.
  const known = { nodes: new Set(base.nodes.map(idOf)), edges: new Set(base.edges.map(idOf)) };
  // What both added is taken as known before, so that it counts as changed here only.
  const withAdded = {
    ...base,
    nodes: withAddedByBoth(known.nodes, base.nodes, local.nodes, incoming.nodes),
    edges: withAddedByBoth(known.edges, base.edges, local.edges, incoming.edges),
  };
  // Null is still possible in the types, and then the local document stands unmerged.
  return threeWayMergeCanvasDocument(withAdded, local, incoming, true) ?? local;
}

/**
 * Adds to the base the incoming version of each entry that both sides created. If x is new on both
 * sides, the base gets the incoming x, the incoming side then counts as unchanged, and the local x
 * wins. Without this, `mergeEntries` would throw for two differing x, even under the policy true.
 */
function withAddedByBoth<T extends Entry>(
  known: ReadonlySet<string>,
  base: T[],
  local: T[],
  incoming: T[],
): T[] {
  const here = new Set(local.map(idOf));
  const added = incoming.filter(({ id }) => !known.has(id) && here.has(id));
  // Giving back the same array matters, as later steps tell by the object whether a side changed
  // its nodes.
  return added.length > 0 ? [...base, ...added] : base;
}

/**
 * Null when the incoming side changed or removed a persisted entry, or when it added an id that
 * the local side holds with other content.
 */
function addedEntries<T extends Entry>(persisted: T[], local: T[], incoming: T[]) {
  const arrived = new Map(incoming.map((entry) => [entry.id, entry]));
  const known = new Set(persisted.map(idOf));
  if (!persisted.every((entry) => sameCanvasValue(entry, arrived.get(entry.id)))) return null;
  const here = new Map(local.map((entry) => [entry.id, entry]));
  const added = incoming.filter(({ id }) => !known.has(id));
  if (added.some((entry) => here.has(entry.id) && !sameCanvasValue(here.get(entry.id), entry))) return null;
  // `count` covers whatever arrived, `missing` only what the local side still lacks.
  return { count: added.length, missing: added.filter(({ id }) => !here.has(id)) };
}

/**
 * Uses the normalizer just for its errors; its result is dropped, so the merged drawing stays as
 * it was put together.
 */
function isDrawing(value: unknown): boolean {
  try {
    normalizeDrawingScene(value);
    return true;
  } catch {
    return false;
  }
}

type ValueMerge = (base: unknown, local: unknown, incoming: unknown, place: Place) => unknown;

/**
 * Binds the policy once, so the three functions below can call each other without passing it on.
 */
function createValueMerge(policy: MergePolicy): ValueMerge {
  return merge;

  /** Null unless these are lists of things with ids. What one side added lies on top of the rest. */
  function mergeById(base: unknown, local: unknown, incoming: unknown, place: Place): unknown[] | null {
    const [before, here, there] = [entriesById(base), entriesById(local), entriesById(incoming)];
    if (!before || !here || !there) return null;
    const referred = entriesById(place.reference);
    // Looks only at ids that the base and the incoming side share, so that additions and removals
    // do not count as a new order.
    const areMovedThere = !sameIds(common(there, before), common(before, there));
    // The first ids put into the set fix the order. With a, b before, a, b, c here and b, a there,
    // the result is b, a, c.
    const ids = new Set([...(areMovedThere ? there : here).keys(), ...here.keys(), ...there.keys()]);
    return [...ids].flatMap((id) => {
      const entry = { ...place, reference: referred?.get(id) };
      // An entry that was removed merges to undefined and leaves the list.
      return merge(before.get(id), here.get(id), there.get(id), entry) ?? [];
    });
  }

  /** Null unless each side only wrote in rows or cells that stayed where they are. */
  function mergeInPlace(base: unknown, local: unknown, incoming: unknown, place: Place): unknown[] | null {
    if (!Array.isArray(base) || !Array.isArray(local) || !Array.isArray(incoming)) return null;
    const isWrittenIn = (side: unknown[]) =>
      side.length === base.length &&
      side.every((entry, at) => {
        const isSame = (old: unknown) => canvasValuesEqual(old, entry);
        // A new value may replace the old one in its place, but a value known from another place
        // means that rows moved. From a, b the list a, c passes, while b, a does not.
        return isSame(base[at]) || !base.some(isSame);
      });
    if (!isWrittenIn(local) || !isWrittenIn(incoming)) return null;
    const reference = listOf(place.reference);
    // The path stays that of the table, so a row that is itself a list comes back here and is
    // merged cell by cell.
    return base.map((old, at) => merge(old, local[at], incoming[at], { ...place, reference: reference[at] }));
  }

  function merge(base: unknown, local: unknown, incoming: unknown, place: Place): unknown {
    // The order of these checks preserves objects: the local one where both agree, otherwise that
    // of the only side that changed.
    if (local === incoming || sameCanvasValue(local, incoming)) return local;
    if (sameCanvasValue(local, base)) return incoming;
    if (sameCanvasValue(incoming, base)) return local;
    const { path, reference, where } = place;
    // An undefined base means that both sides added an object here. They are merged by member too,
    // and clash just where the same member differs.
    if ((base === undefined || isPlainObject(base)) && isPlainObject(local) && isPlainObject(incoming)) {
      const merged: JsonRecord = {};
      for (const name of namesOf(base ?? {}, local, incoming)) {
        const value = merge(memberOf(base, name), memberOf(local, name), memberOf(incoming, name), {
          path: path ? `${path}.${name}` : name,
          reference: memberOf(reference, name),
          where,
        });
        if (value !== undefined) setMember(merged, name, value);
      }
      // A drawing may be shorter on one side, and move beyond that end on the other.
      if (path !== DRAWING || isDrawing(merged)) return merged;
    }
    // A missing base counts as an empty list, so lists that both sides started are joined.
    const entries = LISTS_BY_ID.has(path) ? mergeById(base ?? [], local, incoming, place) : null;
    if (entries) return entries;
    const cells = TABLE_PARTS.has(path) ? mergeInPlace(base, local, incoming, place) : null;
    if (cells) return cells;
    const references =
      base === undefined && path === SOURCE_REFERENCES ? pairedReferences(local, incoming) : null;
    if (references) {
      // Paths begin anew inside a pair and no reference goes along. Members that only one of the
      // two has are kept, so details from both sides end up in one entry.
      const inEntry = { path: '', reference: undefined, where };
      return references.map(([own, other]) => merge(undefined, own, other, inEntry));
    }
    const isLocalKept =
      policy === true || (typeof policy === 'object' && sameCanvasValue(reference, incoming));
    if (!isLocalKept) throw new Contradiction({ ...where, ...(path && { field: path }) });
    return local;
  }
}

/**
 * Null for anything but a list in which each entry has an id and no id occurs twice, as a map
 * would silently lose entries otherwise.
 */
function entriesById(list: unknown): Map<unknown, unknown> | null {
  if (!Array.isArray(list)) return null;
  const entries = new Map(list.map((entry) => [memberOf(entry, 'id'), entry]));
  return entries.size === list.length && !entries.has(undefined) ? entries : null;
}

type Ids = ReadonlyMap<unknown, unknown>;
const common = (ids: Ids, others: Ids): unknown[] => [...ids.keys()].filter((id) => others.has(id));
/**
 * Checks no lengths, so it needs two lists with equally many ids, as the two calls of `common`
 * give.
 */
const sameIds = (ids: unknown[], others: unknown[]): boolean => ids.every((id, at) => id === others[at]);

function mergeEntries(
  collection: 'nodes' | 'edges',
  documents: Record<'base' | 'local' | 'incoming', CanvasDocument> & { reference?: CanvasDocument },
  merge: ValueMerge,
): Entry[] {
  const { base, local, incoming, reference } = documents;
  if (local[collection] === incoming[collection]) return local[collection];
  let known: PlaceMerge | undefined;
  // Worked out at the first node that both sides changed, and shared by the rest.
  const places = () => (known ??= placeMergeOf(base, local, incoming));
  const own = local[collection];
  const mergeEntry = (old: Entry | undefined, mine?: Entry, theirs?: Entry, referred?: Entry) => {
    const place = { path: '', reference: referred, where: { collection, id: (mine ?? theirs ?? old)!.id } };
    // Compared by object, which is cheap; the place only needs to be agreed on where both sides
    // have a new version.
    const isOfBoth = old && mine && theirs && mine !== old && theirs !== old;
    const [here, there] =
      isOfBoth && collection === 'nodes'
        ? withAgreedPlace(old as CanvasNode, mine as CanvasNode, theirs as CanvasNode, places())
        : [mine, theirs];
    return merge(old, here, there, place) as Entry | undefined;
  };
  const isAligned = sameOrder(own, incoming[collection]) && sameOrder(own, base[collection]);
  // With the same ids in the same order, entries pair up by index without any maps. A reference
  // needs the way by id below, since its order may differ.
  if (isAligned && !reference) {
    return own.map((entry, index) => {
      const other = incoming[collection][index]!;
      return entry === other ? entry : mergeEntry(base[collection][index], entry, other)!;
    });
  }
  const byId = (document?: CanvasDocument) =>
    new Map<string, Entry>((document?.[collection] ?? []).map((entry) => [entry.id, entry]));
  const [before, here, there, referred] = [byId(base), byId(local), byId(incoming), byId(reference)];
  const merged = new Map<string, Entry>();
  for (const id of new Set([...before.keys(), ...here.keys(), ...there.keys()])) {
    const [old, mine, theirs] = [before.get(id), here.get(id), there.get(id)];
    // Without a base version nobody can tell who changed what, so this is a conflict under any
    // policy.
    if (!old && mine && theirs && !sameCanvasValue(mine, theirs)) throw new Contradiction({ collection, id });
    // Deleted on one side, while the other only measured it anew.
    const left = mine && theirs ? undefined : ((mine ?? theirs) as CanvasNode);
    // The deletion then stands. A real change on the other side goes on to the merge and is a
    // conflict there, or is settled by the policy.
    if (collection === 'nodes' && old && left && isMeasurement(old as CanvasNode, left)) continue;
    const entry = mergeEntry(old, mine, theirs, referred.get(id));
    if (entry) merged.set(id, entry);
  }
  // The incoming order leads, and entries that only the local side has follow at the end. Ids that
  // did not survive the merge drop out in the next step.
  const order = [...there.keys(), ...[...here.keys()].filter((id) => !there.has(id))];
  return order.flatMap((id) => merged.get(id) ?? []);
}

type PlaceMerge = BoxMerge & { ofLocal: GroupMoves; ofIncoming: GroupMoves };

function placeMergeOf(base: CanvasDocument, local: CanvasDocument, incoming: CanvasDocument): PlaceMerge {
  // Ids of the groups that have at least one member on that side.
  const groupsOf = ({ nodes }: CanvasDocument) => new Set(nodes.flatMap(({ parentId }) => parentId ?? []));
  // The local mode serves for both sides, so that positions are compared in the same terms.
  const mode = canvasModeOf(local);
  return {
    mode,
    framedGroups: groupsOf(local).intersection(groupsOf(incoming)),
    ofLocal: groupMoves(base, local, mode),
    ofIncoming: groupMoves(base, incoming, mode),
  };
}

function withAgreedPlace(
  old: CanvasNode,
  mine: CanvasNode,
  theirs: CanvasNode,
  places: PlaceMerge,
): [CanvasNode, CanvasNode] {
  // Moves come first, because the boxes are then agreed on from places that already include both
  // moves.
  const [here, there] = withBothMoves(old, mine, theirs, places);
  return withAgreedBox(old, here, there, places);
}

/** Two lists that name the same assets in the same order, each once. */
function pairedReferences(local: unknown, incoming: unknown): [JsonRecord, JsonRecord][] | null {
  if (!Array.isArray(local) || !Array.isArray(incoming) || local.length !== incoming.length) return null;
  const seen = new Set<unknown>();
  const pairs: [JsonRecord, JsonRecord][] = [];
  for (const [index, own] of local.entries()) {
    const other = incoming[index];
    if (!isPlainObject(own) || !isPlainObject(other)) return null;
    // A repeated asset would make the pairing ambiguous, so the lists then count as contradicting.
    if (!isNonEmptyText(own.assetId) || own.assetId !== other.assetId || seen.has(own.assetId)) return null;
    seen.add(own.assetId);
    pairs.push([own, other]);
  }
  return pairs;
}

const idOf = ({ id }: Entry): string => id;

/**
 * Names of the earlier records come first, so merged objects keep the member order of the base.
 */
const namesOf = (...records: object[]): Set<string> => new Set(records.flatMap((each) => Object.keys(each)));

/** Own members only: a document may hold members named like those that every object has. */
function memberOf(record: unknown, name: string): unknown {
  return isPlainObject(record) && Object.hasOwn(record, name) ? record[name] : undefined;
}

function setMember(record: JsonRecord, name: string, value: unknown): void {
  // A plain assignment to a member called `__proto__` would set the prototype instead of storing
  // the value.
  Object.defineProperty(record, name, { value, writable: true, enumerable: true, configurable: true });
}

function latest(...documents: CanvasDocument[]): number {
  // A missing time counts as 0, so a side that has one wins.
  const times = documents.map(({ lastModified }) => (typeof lastModified === 'number' ? lastModified : 0));
  return Math.max(...times);
}
