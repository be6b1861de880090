// The workflow editor without its looks: what it shows, what each of its buttons does, and how every edit gets into its card.
import { createStore, type StoreApi } from 'zustand/vanilla';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { resolveConnectedInputSources } from '../../../config/canvas-model/links/connected-inputs.ts';
import {
  defaultPluginNodeData,
  readPluginNodeState,
} from '../../../config/canvas-model/plugins/plugin-node-state.ts';
import type { WorkflowCatalogEntry } from '../../../config/contracts/agents/workflow-catalog.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { ComfyRunReceipt } from '../../../config/contracts/comfy/comfy-run.ts';
import type { ComfyRunPreflight } from '../../../config/contracts/comfy/run-requests.ts';
import { type Failure, failure, failureOf, thrown } from '../../../config/contracts/failure.ts';
import { isObject, type JsonObject, textOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { canvasLockedMessage, isCanvasLocked } from '../../canvas-engine/edits/canvas-lock.ts';
import { blockingIssues, refusedRun } from '../../media-generation/failures/comfy-refusals.ts';
import { comfyOperationId } from '../../media-generation/operations/cancel-operation.ts';
import {
  clearMediaOperation,
  publishMediaOperation,
} from '../../media-generation/operations/media-operations.ts';
import { comfyRunUpdate } from '../../media-generation/roads/comfy-run.ts';
import { queueComfyRun } from '../../media-generation/roads/queue-comfy-run.ts';
import { readComfyNodes } from '../../model-routes/comfy-nodes.ts';
import { updateWorkflowNode } from '../../model-routes/workflow-graph/graph-edits.ts';
import {
  type ComfyWorkflowGraph,
  parseComfyWorkflowGraph,
} from '../../model-routes/workflow-graph/workflow-graph.ts';
import { withExitGuard } from '../../persistence/persistence-registry.ts';
import { showToast } from '../../ui/notices/toasts.ts';
import { commitPluginSurfaceState, type PluginStateCommitted } from '../editing/commit-plugin-state.ts';
import type { EditorCanvas } from '../editing/editor-canvas.ts';
import type { HalfWritten } from '../editing/half-written.ts';
import { createQueue } from '../editing/queue.ts';
import {
  awaitComfyRunAndPromote,
  type ComfyEditorRunStatus,
  type ComfyRunIdentity,
  cancelComfyRunAndWait,
  NO_RUN,
  RUNNING,
  statusOfFoundRun,
  terminalPhase,
} from './comfy-run-status.ts';
import { createComfyEditorGraphState, createComfyWorkflowSource } from './editor-graph-state.ts';
import {
  bindingsOf,
  type ComfyInputBinding,
  comfyGraphApiProjection,
  comfyUploadInputCandidates,
  comfyWorkflowNodeState,
  type InputKind,
} from './workflow-node-state.ts';
import { createWrittenParameters, type WrittenParameters } from './written-parameters.ts';

/**
 * What the panels render from. Graph, workflow and bindings follow the card; selection,
 * confirmation, catalog and busy marks live in this store alone and are gone with the editor.
 */
export interface ComfyEditorState {
  readonly graph: ComfyWorkflowGraph;
  readonly workflowId: string;
  readonly workflowName: string;
  readonly bindings: readonly ComfyInputBinding[];
  readonly selectedId: string | null;
  /** The user has looked at the parameters: the workflow may run as it is. */
  readonly isConfirmed: boolean;
  /**
   * The error stands beside the list, so a failed reload leaves the earlier workflows in view.
   */
  readonly catalog: {
    readonly workflows: readonly WorkflowCatalogEntry[];
    isLoading: boolean;
    error?: Failure;
  };
  /**
   * Undefined before the first reading, during a new one and after a failed one.
   */
  readonly objectInfo: JsonObject | undefined;
  readonly preflight: ComfyRunPreflight | undefined;
  readonly run: ComfyEditorRunStatus;
  readonly promoted: readonly unknown[];
  /** What is under way, by the buttons that began it. */
  readonly busy: ReadonlySet<string>;
  readonly error: Failure | null;
}

/** An agent's edit holds for what it was allowed on. */
export interface AgentAuthority {
  readonly actionId: string;
  readonly expectedRevision: number;
}

/**
 * A card that is linked into this one, with the kind of input it can fill, or undefined when its
 * type is none of the known kinds.
 */
export interface UpstreamNode {
  readonly node: CanvasNode;
  readonly kind: InputKind | undefined;
}

export type ComfyEditor = ReturnType<typeof createComfyEditor>;

interface ComfyEditorHost {
  canvas: EditorCanvas;
  backend: LocalBackend;
  nodeId: string;
  /**
   * Marks the saves of one opening and is part of the identity of its runs.
   */
  editSessionId: string;
  /** Parameters that no workflow can hold yet. */
  halfWritten: HalfWritten<WrittenParameters>;
}

const PLUGIN = 'comfyui';
const BUSY = 'plugin_editor_busy';
/**
 * With a card at x 100 that is 300 wide, results are placed from x 480 on.
 */
const RESULT_GAP = 80;
const EMPTY_GRAPH = parseComfyWorkflowGraph({});
/**
 * Typed as plain strings so that `includes` accepts the type of a card, while `satisfies` still
 * has the compiler check the entries.
 */
const INPUT_KINDS: readonly string[] = ['image', 'audio', 'video', 'text'] satisfies InputKind[];

/**
 * Joins three things: the card on the canvas, the store that the panels read, and the runs in
 * ComfyUI. Edits go through `saveComfyWorkflow`, which changes the card first and the store
 * afterwards; changes from elsewhere come in through `follow`. A run is queued or recovered,
 * becomes `shownRun`, and reports into the store for as long as it stays that. Work may outlast
 * the editor, so writes to the store that follow a wait mostly ask first whether it is disposed.
 */
export function createComfyEditor(host: ComfyEditorHost) {
  const { canvas, backend, nodeId, editSessionId, halfWritten } = host;
  const { projectId, canvasId } = canvas;
  // Looked up at each call, as the document is replaced with each edit; undefined once the card is
  // gone.
  const node = () => nodesById(canvas.getDocument()).get(nodeId);
  const nodeState = () => readPluginNodeState(node(), PLUGIN) ?? defaultPluginNodeData(PLUGIN);
  // Takes the canvas revision at the moment of the call, so a source should be made right before
  // it is used.
  const source = (data: JsonObject) =>
    createComfyWorkflowSource(projectId, nodeId, data, canvas.getRevision(), editSessionId);

  const first = nodeState();
  const opened = openGraph(source(first));
  const { graphState } = opened;
  const state: StoreApi<ComfyEditorState> = createStore<ComfyEditorState>(() => ({
    graph: graphState.current,
    workflowId: graphState.workflowId,
    workflowName: graphState.workflowName,
    bindings: bindingsOf(first),
    selectedId: null,
    isConfirmed: false,
    catalog: { workflows: [], isLoading: false },
    objectInfo: undefined,
    preflight: undefined,
    run: NO_RUN,
    promoted: [],
    busy: new Set(),
    error: opened.error,
  }));
  const queue = createQueue();
  // Work that is under way goes on after disposal; this keeps it from writing into the store.
  let isDisposed = false;
  /** The run that is shown. An older one tells nothing any more. */
  let shownRun: ComfyRunIdentity | null = null;

  // Throws while the canvas is locked, so it must stand before anything is saved or queued.
  const requireUnlocked = (action: string) => {
    if (isCanvasLocked(canvas.getDocument().canvasLocked)) throw thrown(canvasLockedMessage(action));
  };

  // Keeps the selection if its node is still in the new graph and drops it otherwise. `more` is
  // spread last and has the final word.
  function show(graph: ComfyWorkflowGraph, more: Partial<ComfyEditorState> = {}): void {
    const { selectedId } = state.getState();
    const isThere = graph.nodes.some(({ id }) => id === selectedId);
    state.setState({ graph, ...(!isThere && { selectedId: null }), ...more });
  }

  /** The card has changed: by this editor, or by somebody else. */
  function follow(): void {
    // When the card has been deleted, what was shown last stays.
    if (isDisposed || !node()) return;
    const data = nodeState();
    try {
      const isOthers = graphState.restore(source(data));
      const { workflowId, workflowName } = graphState;
      const shown = { workflowId, workflowName, bindings: bindingsOf(data) };
      // A graph from elsewhere has not been looked at by the user, so confirmation and preflight
      // fall. For the editor's own save the name and the bindings are enough, as the save itself
      // shows the graph.
      if (isOthers) show(graphState.current, { ...shown, isConfirmed: false, preflight: undefined });
      else state.setState(shown);
    } catch (error) {
      // A card that can't be read leaves the shown graph as it was and sets the error.
      state.setState({ error: failureOf(error) });
    }
  }

  /** In turn: each edit is made on what the one before it left. */
  const saveComfyWorkflow = withExitGuard(
    (
      change: (graph: ComfyWorkflowGraph) => ComfyWorkflowGraph,
      patch: (based: JsonObject) => JsonObject = () => ({}),
      authority?: AgentAuthority,
    ): Promise<Extract<PluginStateCommitted, { ok: true }> & { graph: ComfyWorkflowGraph }> =>
      queue.enqueue(async () => {
        // Asked when the edit's turn comes, since the canvas may have been locked while it waited.
        requireUnlocked('apply-workflow');
        // `change` is given the graph as the edit before has left it, not the one that was shown
        // when it was called.
        const graph = change(state.getState().graph);
        const based = nodeState();
        // The patch is spread last, so a new workflow id or new bindings win over those in the
        // derived state.
        const next = { ...comfyWorkflowNodeState(based, graph), ...patch(based) };
        // Remembered before the commit: the card can change, and `follow` can run, before the
        // commit returns.
        const saved = graphState.rememberSave(source(next));
        // `based` is read without the default, so a card that has no state yet isn't passed off as
        // having one. For an agent, the last spread replaces the session's payload and adds the
        // revision its permission was given for.
        const committed = await commitPluginSurfaceState({
          canvas,
          backend,
          nodeId,
          pluginId: PLUGIN,
          based: readPluginNodeState(node(), PLUGIN),
          state: next,
          // All that is done in one opening is one step back on the canvas; an agent's is proved by its own.
          payload: { editSession: editSessionId },
          ...(authority && {
            expectedRevision: authority.expectedRevision,
            summary: '编辑工作流',
            payload: { actionId: authority.actionId, pluginId: `plugin:${PLUGIN}`, method: 'workflow.edit' },
          }),
        });
        // The store has not been touched yet, so the next edit in the queue builds on the last
        // graph that was really saved.
        if (!committed.ok) {
          graphState.forgetSave(saved);
          throw thrown(committed.failure);
        }
        graphState.acknowledgeSave(saved, committed.revision);
        graphState.show(graph);
        // An edit that ends after the editor was closed is in the card all the same; there is just
        // no store to update.
        if (!isDisposed) {
          const { workflowId, workflowName } = graphState;
          show(graph, { workflowId, workflowName, bindings: bindingsOf(committed.data) });
        }
        return { ...committed, graph };
      }),
    BUSY,
  );

  // Parameters are saved through the same queue as the other edits, so neither overwrites the
  // other.
  const written = createWrittenParameters({
    waiting: halfWritten,
    save: (id, patch) => saveComfyWorkflow((graph) => updateWorkflowNode(graph, id, patch)),
    onFailure: tellFailure,
    // Selects the node in question, which brings its inspector into view.
    onUnreadable: (selectedId) => state.setState({ selectedId }),
  });

  function tellFailure(error: unknown): void {
    if (!isDisposed) state.setState({ error: failureOf(error) });
  }

  function setBusy(name: string, isBusy: boolean): void {
    // A new set, because subscribers compare by reference and would miss a change within the old
    // one.
    const busy = new Set(state.getState().busy);
    if (isBusy) busy.add(name);
    else busy.delete(name);
    state.setState({ busy });
  }

  /** What a button does. Its failure is shown where it stands. No button waits for what another has begun. */
  async function act<Result>(name: string, work: () => Promise<Result>): Promise<Result | undefined> {
    // A second press under the same name does nothing. It returns undefined, as a failure does, so
    // callers can't tell the two apart.
    if (state.getState().busy.has(name)) return undefined;
    setBusy(name, true);
    state.setState({ error: null });
    try {
      // The `await` is needed: without it a rejection would pass by the `catch`, and the busy mark
      // would fall at once.
      return await work();
    } catch (error) {
      tellFailure(error);
      return undefined;
    } finally {
      if (!isDisposed) setBusy(name, false);
    }
  }

  function upstream(): UpstreamNode[] {
    return resolveConnectedInputSources(canvas.getDocument(), nodeId).map((connected) => ({
      node: connected.node,
      kind: inputKindOf(connected.node),
    }));
  }

  // Compared by reference, so a copy with the same ids counts as another run.
  // `interruptComfyWorkflow` relies on this.
  const isShown = (identity: ComfyRunIdentity) => !isDisposed && shownRun === identity;
  // Merges part of a status into the shown one, and drops it once another run has taken its place.
  const teller = (identity: ComfyRunIdentity) => (status: Partial<ComfyEditorRunStatus>) => {
    if (isShown(identity)) state.setState(({ run }) => ({ run: { ...run, ...status } }));
  };
  const identityOf = ({
    runId,
    promptId,
  }: Pick<ComfyRunReceipt, 'runId' | 'promptId'>): ComfyRunIdentity => ({
    projectId,
    canvasId,
    nodeId,
    editSessionId,
    runId,
    promptId,
  });

  const awaitRun = withExitGuard(async (identity: ComfyRunIdentity) => {
    const tell = teller(identity);
    const unfollowRun = backend.onProjectChanged(({ kind, runId, status }) => {
      const isBegun = kind === 'comfy.run.status' && runId === identity.runId && status === 'running';
      // Lifts a queued run to running and does nothing in other phases, so a late message can't
      // set back a run that has ended.
      if (isBegun && state.getState().run.phase === 'queued') tell(RUNNING);
    }, projectId);
    // Its card shows the run too, also while the editor is closed.
    publishMediaOperation(nodeId, projectId, { ...comfyRunUpdate(identity.runId), canvasId });
    try {
      // The place of the results is given as a function, since the card may be moved while the run
      // lasts.
      const result = await awaitComfyRunAndPromote(identity, backend, tell, () => {
        // If the card is gone, position and size count as 0 and the results go to x 80, y 0.
        const { position = { x: 0, y: 0 }, size } = node() ?? {};
        return { x: position.x + (size?.width ?? 0) + RESULT_GAP, y: position.y };
      });
      if (isShown(identity)) state.setState({ promoted: result.promoted });
      return result;
    } finally {
      // Happens on success and failure alike. The operation is cleared by its own id and not by
      // the card alone.
      unfollowRun();
      clearMediaOperation(nodeId, comfyOperationId(identity.runId));
    }
  }, BUSY);

  // Its promise doesn't reject, so it can be left unawaited. A failure of the shown run goes into
  // the store, and after disposal into a toast; a run that another has replaced stays silent while
  // the editor is open.
  const followRun = (identity: ComfyRunIdentity) =>
    awaitRun(identity).catch((error) => {
      if (isShown(identity)) state.setState({ error: failureOf(error) });
      else if (isDisposed) showToast(failureOf(error), { tone: 'error' });
    });

  const preflightComfyWorkflow = withExitGuard(async (): Promise<ComfyRunPreflight> => {
    state.setState({ error: null, preflight: undefined });
    // Has to come before the state is read: settling may save parameters, and the graph to be
    // checked must contain them.
    await written.settle();
    const { isConfirmed, bindings, graph, workflowId } = state.getState();
    if (graph.apiProjection !== 'trusted') throw failure('workflow_executable_snapshot_required');
    if (!isConfirmed) throw failure('comfy_editor_parameters_unconfirmed');
    const bound = new Set(bindings.map(({ sourceNodeId }) => sourceNodeId));
    // Counts the linked cards without a binding. With two cards linked and one bound the count is
    // 1, and the workflow is refused before ComfyUI is asked.
    const count = upstream().filter((connected) => !bound.has(connected.node.id)).length;
    if (count > 0) throw failure('comfy_editor_inputs_unbound', { count });
    if (!backend.offers('comfyRunPreflight')) throw failure('comfy_editor_preflight_missing');
    const found = await backend.comfyRunPreflight({
      projectId,
      canvasId,
      workflowId,
      workflowGraph: comfyGraphApiProjection(graph) as never,
      sourceNodeId: nodeId,
      sourceBindings: bindings,
    });
    const issues = blockingIssues(found);
    // `ok` is worked out again from the blocking issues, so remarks that don't block can't stop a
    // run.
    const preflight = { ...found, issues, ok: issues.length === 0 };
    state.setState(({ run }) => ({
      preflight,
      run: { ...run, connected: true, phase: preflight.ok ? 'ready' : 'offline' },
    }));
    return preflight;
  }, BUSY);

  const queueComfyWorkflow = withExitGuard(async (): Promise<JsonObject> => {
    // The last submission got no prompt id, so it may or may not have arrived. Its outcome is
    // awaited instead of sending a second one.
    if (shownRun && state.getState().run.phase === 'submission-unknown') {
      // Sent again, it might run twice.
      const result = await awaitRun(shownRun);
      return { ...result, promptId: result.terminal.promptId };
    }
    requireUnlocked('run-workflow');
    if (!backend.offers('comfyRunQueue')) throw failure('comfy_editor_queue_missing');
    // Checked afresh for each submission, even if the store holds an earlier result.
    const { ok } = await preflightComfyWorkflow();
    if (!ok) throw failure('comfy_editor_preflight_refused');
    // Read after the preflight, which may have saved parameters and takes time.
    const { bindings, graph, workflowId } = state.getState();
    const answer = await queueComfyRun(backend, {
      projectId,
      canvasId,
      workflowId,
      workflowGraph: comfyGraphApiProjection(graph) as never,
      sourceNodeId: nodeId,
      sourceNodeIds: [nodeId, ...upstream().map((connected) => connected.node.id)],
      sourceBindings: bindings,
    });
    // A refusal that comes with an error keeps its reasons; one without gets a general code.
    if (!answer.ok) throw answer.error ? refusedRun(answer) : failure('comfy_editor_queue_refused');
    const identity = identityOf(answer);
    // Set before the run is followed: its reports count only while it is the shown one.
    shownRun = identity;
    state.setState({
      promoted: [],
      run: {
        ...NO_RUN,
        connected: true,
        phase: answer.promptId ? 'queued' : 'submission-unknown',
        progress: answer.promptId ? 5 : 0,
        promptId: answer.promptId,
      },
    });
    // Not awaited, so the caller hears of the submission at once and not of the end of the run.
    void followRun(identity);
    return { ...answer };
  }, BUSY);

  const interruptComfyWorkflow = withExitGuard(async (signal?: AbortSignal): Promise<JsonObject> => {
    // The prompt id can be missing in the identity and have reached the store later through a
    // status, so both are looked at.
    const identity = shownRun && {
      ...shownRun,
      promptId: shownRun.promptId ?? state.getState().run.promptId,
    };
    if (!identity?.promptId) throw failure('comfy_editor_nothing_to_stop');
    // The wait that is under way tells nothing more.
    const stopped = { ...identity };
    // The copy has equal ids but is another object, which makes `isShown` false for the earlier
    // wait. From here on the cancellation alone reports.
    shownRun = stopped;
    const isCurrent = () => !isDisposed && shownRun === stopped;
    const tell = (status: Partial<ComfyEditorRunStatus>) => {
      if (isCurrent()) state.setState(({ run }) => ({ run: { ...run, ...status } }));
    };
    return cancelComfyRunAndWait(stopped, isCurrent, backend, tell, signal);
  }, BUSY);

  /** A run of this card that was begun before: by an editor that is gone, or before the last start. */
  const recoverComfyRun = withExitGuard(async (): Promise<void> => {
    // A backend without recovery has nothing to find, and that is no failure.
    if (!backend.offers('comfyRunRecover')) return;
    // A receipt without a canvas id is accepted. A single source node decides where there is one;
    // otherwise the card must be in the list of source nodes.
    const isOfNode = ({ canvasId: of, sourceNodeId, sourceNodeIds }: ComfyRunReceipt) =>
      (of === undefined || of === canvasId) &&
      (sourceNodeId === undefined ? sourceNodeIds?.includes(nodeId) === true : sourceNodeId === nodeId);
    // A ComfyUI that rests is nothing to be told of before anybody runs something.
    const { recovered } = await backend.comfyRunRecover({ projectId }).catch(() => ({ recovered: [] }));
    // The list of runs is asked for only when recovery has brought none for this card.
    const run = recovered.find(isOfNode) ?? (await backend.comfyRunList({ projectId })).runs.find(isOfNode);
    // Checked after the waits: a run that the user has begun meanwhile must not be pushed aside by
    // an old one.
    if (isDisposed || shownRun || !run?.runId) return;
    // Without a prompt id a run is taken up only in the phase `prepared`; others are passed over.
    if (!run.promptId && run.submissionPhase !== 'prepared') return;
    const identity = identityOf(run);
    shownRun = identity;
    state.setState({ run: statusOfFoundRun(run), promoted: run.materializedOutputs ?? [] });
    const phase = terminalPhase(run);
    const isUnseen = phase === 'completed' && !run.materializedOutputs?.length;
    // A run still under way is followed, and so is a completed one without outputs, whose results
    // have yet to be fetched. One that failed is shown and left alone.
    if (!phase || isUnseen) void followRun(identity);
  }, BUSY);

  /** An input by its node and name, or none for this card. Each choice counts, however fast they come. */
  async function bind(sourceNodeId: string, choice: readonly [string, string] | null): Promise<void> {
    const { graph, objectInfo } = state.getState();
    const added: ComfyInputBinding[] = [];
    if (choice) {
      const [node_id, parameter] = choice;
      // Undefined also when the card is no longer linked; the choice is then refused before
      // anything is saved.
      const kind = upstream().find((connected) => connected.node.id === sourceNodeId)?.kind;
      const isOffered =
        kind !== undefined &&
        comfyUploadInputCandidates(graph, objectInfo, kind).some(
          (candidate) => candidate.node_id === node_id && candidate.parameter === parameter,
        );
      if (!isOffered) throw failure('comfy_editor_input_undeclared');
      added.push({ sourceNodeId, node_id, parameter, kind });
    }
    // The graph stays as it is. The bindings are worked out inside the patch, from the state at
    // this edit's turn, so that quick choices for different cards don't undo each other.
    await saveComfyWorkflow(
      (current) => current,
      (based) => {
        // Drops the old binding of this card and keeps the rest. With no choice nothing is added,
        // and the card is unbound.
        const others = bindingsOf(based).filter((binding) => binding.sourceNodeId !== sourceNodeId);
        return { inputBindings: [...others, ...added] };
      },
    );
    // Another input makes another run, so the user has to confirm again and the old check no
    // longer holds.
    state.setState({ preflight: undefined, isConfirmed: false });
  }

  const unfollow = canvas.subscribe(follow);

  return Object.freeze({
    state,
    upstream,
    saveComfyWorkflow,
    preflightComfyWorkflow,
    queueComfyWorkflow,
    interruptComfyWorkflow,
    recoverComfyRun,
    act,
    /** Waits for the edits that are on their way. */
    async flush(): Promise<void> {
      // The parameters come first: a save that they begin here enters the queue and is waited for
      // by the next line.
      await written.keep();
      await queue.flush();
    },
    written,

    select: (selectedId: string | null) => state.setState({ selectedId }),
    confirmParameters: (isConfirmed: boolean) => state.setState({ isConfirmed }),

    // A failure goes into the store's error, so callers needn't handle a rejection.
    moveNode: (id: string, x: number, y: number) =>
      saveComfyWorkflow((graph) => updateWorkflowNode(graph, id, { x, y })).catch(tellFailure),

    async loadComfyWorkflowCatalog(): Promise<void> {
      // Takes away the earlier error and keeps the old list in view while the new one is loading.
      state.setState(({ catalog }) => ({ catalog: { workflows: catalog.workflows, isLoading: true } }));
      try {
        if (!backend.offers('workflowCatalog')) throw failure('workflow_catalog_unavailable');
        const { workflows } = await backend.workflowCatalog({ agentOnly: true });
        state.setState({ catalog: { workflows, isLoading: false } });
      } catch (error) {
        state.setState(({ catalog }) => ({
          catalog: { workflows: catalog.workflows, isLoading: false, error: failureOf(error) },
        }));
      }
    },

    selectCatalogWorkflow: withExitGuard(async (id: string): Promise<void> => {
      // Fetched and parsed before anything is given up: if either fails, the present workflow and
      // its half-written parameters remain.
      const detail = (await backend.workflowDetail({ id, includeGraph: true })) as JsonObject | undefined;
      const given = detail?.graph;
      if (!isObject(given)) throw failure('workflow_graph_missing');
      const graph = parseComfyWorkflowGraph(given);
      // Half-written parameters belong to nodes of the old workflow and must not be saved into the
      // new one.
      written.forget();
      // The bindings are emptied along with the new graph, since they name nodes of the old one. A
      // workflow without a title is called by its id.
      await saveComfyWorkflow(
        () => graph,
        () => ({
          workflowId: id,
          workflowName: textOf(detail?.title) || id,
          workflowPath: id,
          inputBindings: [],
        }),
      );
      state.setState({ selectedId: null, isConfirmed: false, preflight: undefined });
    }, BUSY),

    /** What the inputs of ComfyUI take. One that rests is started for the question. */
    async loadComfyObjectInfo(mayStart = false): Promise<void> {
      // Cleared before asking, so that inputs aren't chosen by an old description while the new
      // one is on its way.
      state.setState({ objectInfo: undefined, error: null, preflight: undefined });
      const ask = async () => {
        const { nodes } = await readComfyNodes(backend);
        if (!nodes) throw failure('comfy_inputs_undescribed');
        state.setState({ objectInfo: nodes });
      };
      // Its user may have started it himself.
      await ask().catch(async (error) => {
        // Without leave to start ComfyUI, the caller gets the error of the first question.
        if (!mayStart) throw error;
        await backend.runtimeEnsure({ kind: 'comfyui' });
        // Released whether or not the second question is answered, and a failed release doesn't
        // hide the answer. If starting fails, this isn't reached.
        await ask().finally(() => backend.runtimeRelease({ kind: 'comfyui' }).catch(() => {}));
      });
    },

    bindUpstreamInput(sourceNodeId: string, choice: readonly [string, string] | null): Promise<void> {
      state.setState({ error: null });
      // Failures end up in the store, so the select that calls this needs no handling of its own.
      return bind(sourceNodeId, choice).catch(tellFailure);
    },

    dispose() {
      // Stops following the canvas and silences guarded writes to the store. Queued saves and a
      // run that is being awaited go on to their end.
      isDisposed = true;
      unfollow();
    },
  });
}

/** A workflow that can't be read is told, and the editor starts without one. */
function openGraph(source: ReturnType<typeof createComfyWorkflowSource>) {
  // On failure the same source is opened again with an empty graph in place of its value. The card
  // is not written here; its content stays until an edit is saved.
  try {
    return { graphState: createComfyEditorGraphState(source), error: null };
  } catch (error) {
    const value = EMPTY_GRAPH.workflow;
    return { graphState: createComfyEditorGraphState({ ...source, value }), error: failureOf(error) };
  }
}

function inputKindOf({ type }: CanvasNode): InputKind | undefined {
  // `image_edit` counts as `image`; a type such as `file` is no input kind and gives undefined.
  const kind = type.replace(/_edit$/, '');
  return INPUT_KINDS.includes(kind) ? (kind as InputKind) : undefined;
}
