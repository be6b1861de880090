// Tells a workflow editor which of the states that come in from its card are its own saves, which are older than what it shows,
// and which are the work of others and have to be shown.
import {
  equalJson,
  isFiniteNumber,
  isObject,
  type JsonObject,
  listOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import {
  type ComfyWorkflowGraph,
  parseComfyWorkflowGraph,
} from '../../model-routes/workflow-graph/workflow-graph.ts';

export interface ComfyWorkflowSource {
  /** Project, card and editing session. */
  readonly owner: string;
  /**
   * For a save that is still pending, the revision it was built on; its own comes with the answer.
   */
  readonly revision: number;
  readonly format: 'litegraph' | 'api';
  readonly workflowId: string;
  readonly workflowName: string;
  readonly value: unknown;
  /** Where the nodes of a workflow lie that has no places of its own. */
  readonly graphNodes?: unknown;
}

const EMPTY = Object.freeze({});

/**
 * Any format but 'litegraph' is read as 'api', where apiPrompt goes before workflow. The lengths
 * in the owner keep a colon within an id from making two different pairs look alike.
 */
export function createComfyWorkflowSource(
  projectId: string,
  nodeId: string,
  data: JsonObject,
  revision = 0,
  editSessionId = '',
): ComfyWorkflowSource {
  const isEditorForm = data.workflowFormat === 'litegraph';
  const { workflow, apiPrompt, workflowId, workflowPath, workflowName, graphNodes } = data;
  return {
    owner: `${projectId.length}:${projectId}:${nodeId.length}:${nodeId}:${editSessionId}`,
    revision,
    format: isEditorForm ? 'litegraph' : 'api',
    workflowId: textOf(workflowId) || textOf(workflowPath),
    workflowName: textOf(workflowName),
    value: (isEditorForm ? workflow : (apiPrompt ?? workflow)) ?? EMPTY,
    ...(!isEditorForm && { graphNodes }),
  };
}

/**
 * Keeps two things apart: source is the last state known from the card, current the graph on show,
 * which may be ahead of it. Revisions are compared only within one owner.
 */
export function createComfyEditorGraphState(first: ComfyWorkflowSource) {
  let source = first;
  let latestRevision = first.revision;
  let acknowledgedRevision: number | null = null;
  let current = shownGraph(first);
  const pendingSaves = new Set<ComfyWorkflowSource>();

  // The latest revision itself may come again until a save is acknowledged at it. With latest 10
  // and nothing acknowledged, 9 is stale and 10 is not; after an acknowledgement at 12, 12 is
  // stale and 13 is not.
  const isStale = ({ owner, revision }: ComfyWorkflowSource): boolean =>
    owner === source.owner &&
    (revision < latestRevision || (acknowledgedRevision !== null && revision <= acknowledgedRevision));

  return Object.freeze({
    // These are getters because the variables behind them change; plain fields of the frozen
    // object would keep their first values.
    get source() {
      return source;
    },
    get latestRevision() {
      return latestRevision;
    },
    get acknowledgedRevision() {
      return acknowledgedRevision;
    },
    get current() {
      return current;
    },
    get workflowId() {
      return source.workflowId;
    },
    get workflowName() {
      return source.workflowName;
    },
    isStale,

    /** Call it before the save is sent: it may come back before its answer. */
    rememberSave(saved: ComfyWorkflowSource): ComfyWorkflowSource {
      // The set goes by identity, so forgetSave and acknowledgeSave need this very object and not
      // an equal one.
      pendingSaves.add(saved);
      return saved;
    },
    // For a save that failed. If it stayed pending, the same content coming later from somebody
    // else would pass for the user's own and not be shown.
    forgetSave: (saved: ComfyWorkflowSource): void => void pendingSaves.delete(saved),

    acknowledgeSave(saved: ComfyWorkflowSource, revision: number): void {
      pendingSaves.delete(saved);
      if (saved.owner !== source.owner) return;
      // Answers may come out of order, so the mark only rises; -1 stands in while there is none.
      acknowledgedRevision = Math.max(acknowledgedRevision ?? -1, revision);
      // A newer state has come in meanwhile, so the source stays with that one.
      if (revision < latestRevision) return;
      source = { ...saved, revision };
      latestRevision = revision;
    },

    /** Answers whether another graph has to be shown. */
    restore(incoming: ComfyWorkflowSource): boolean {
      // Another project, card or session starts anew, even at a lower revision: 1 is taken after
      // 15. Saves of the old owner no longer matter.
      if (incoming.owner !== source.owner) {
        source = incoming;
        latestRevision = incoming.revision;
        acknowledgedRevision = null;
        pendingSaves.clear();
        current = shownGraph(incoming);
        return true;
      }
      if (isStale(incoming)) return false;
      latestRevision = incoming.revision;
      // A save can only come back above the revision it was built on. It stays pending here until
      // its answer comes.
      const isOwnSave = [...pendingSaves].some(
        (saved) => incoming.revision > saved.revision && isSameSource(saved, incoming),
      );
      const isKnown = isOwnSave || isSameSource(source, incoming);
      // Known content leaves current alone, so that what show has put there since isn't
      // overwritten. The source still moves on to the incoming state.
      if (!isKnown) current = shownGraph(incoming);
      source = incoming;
      return !isKnown;
    },

    /** What the user or an agent has made of it. */
    show(graph: ComfyWorkflowGraph): void {
      // Source and revisions stay as they are, since nothing has been saved by this.
      current = graph;
    },
  });
}

function shownGraph({ value, format, graphNodes }: ComfyWorkflowSource): ComfyWorkflowGraph {
  const graph = parseComfyWorkflowGraph(value);
  const places = format === 'api' ? placesOf(graphNodes) : new Map<string, readonly [number, number]>();
  if (places.size === 0) return graph;
  return {
    ...graph,
    nodes: graph.nodes.map((node) => {
      // A node without a stored place keeps the one from parsing.
      const [x, y] = places.get(node.id) ?? [node.x, node.y];
      return { ...node, x, y };
    }),
  };
}

/**
 * Ids become text, so a stored 1 is found for node '1'. Entries without two finite coordinates are
 * dropped, and of two with one id the later wins.
 */
function placesOf(graphNodes: unknown): Map<string, readonly [number, number]> {
  return new Map(
    listOf(graphNodes)
      .filter(isObject)
      .flatMap(({ id, x, y }) =>
        isFiniteNumber(x) && isFiniteNumber(y) ? [[String(id), [x, y] as const] as const] : [],
      ),
  );
}

/**
 * Revision and name don't count. Of graphNodes only the places do, so a changed title there is no
 * difference while a moved node is one.
 */
function isSameSource(one: ComfyWorkflowSource, other: ComfyWorkflowSource): boolean {
  const same = (left: unknown, right: unknown) => left === right || equalJson(left, right);
  return (
    one.owner === other.owner &&
    one.format === other.format &&
    one.workflowId === other.workflowId &&
    same(one.value, other.value) &&
    (one.graphNodes === other.graphNodes ||
      same(Object.fromEntries(placesOf(one.graphNodes)), Object.fromEntries(placesOf(other.graphNodes))))
  );
}
