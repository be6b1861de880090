// What each operation on a project runs, on which view of it, and which change it announces. Every way into the
// program (command table, IPC channels, routes) leads to one of these rows.
import { existsSync } from 'node:fs';
import type { OwnedFileImport, SingleAssetImport } from '../../../config/contracts/asset-operations.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { DEFAULT_PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import { isObject, type JsonObject, listOf, objectOf, pick } from '../../../config/contracts/json-values.ts';
import type { CanvasTransaction, ProjectChangeEvent } from '../../../config/contracts/project-answers.ts';
import type { WrittenTextDocument } from '../../../config/contracts/text-answers.ts';
import { createMediaProbeService } from '../../assets/media-probe-service.ts';
import {
  agentSessionIndex,
  type ConversationDeletion,
  type ConversationViewWrite,
  type ConversationWrite,
  deleteAgentConversation,
  getAgentConversation,
  updateAgentConversationView,
  upsertAgentConversation,
} from '../agents/agent-conversations.ts';
import { type ModelRecovery, type RunWrite, upsertAgentRun } from '../agents/agent-runs.ts';
import { checkpointAgentController } from '../agents/controllers/controller-checkpoint.ts';
import { admitAgentProviderDispatch } from '../agents/dispatch-admission.ts';
import { isOwnAgentWork } from '../agents/own-work.ts';
import { listAgentRuns } from '../agents/stored-runs.ts';
import { readAgentRun } from '../agents/supplements/amend-supplement.ts';
import { authorizeAgentVerifierSupplement } from '../agents/supplements/authorize-supplement.ts';
import * as artifacts from '../assets/artifacts.ts';
import * as dependencies from '../assets/asset-dependencies.ts';
import * as folders from '../assets/asset-folders.ts';
import { promoteAsset } from '../assets/asset-promotion.ts';
import * as assets from '../assets/asset-records.ts';
import { readCanvasAssets, readModels } from '../assets/asset-views.ts';
import { registerDerivedFrameAsset } from '../assets/derived-frames.ts';
import { updateManagedAsset } from '../assets/managed-assets.ts';
import { type CanvasCopyRequest, copyCanvasSnapshot } from '../canvases/canvas-copy.ts';
import { type CanvasDirectoryWrite, canvasDirectoryWrite } from '../canvases/canvas-directory-writes.ts';
import { canvasHistoryState, canvasHistoryStep } from '../canvases/canvas-history.ts';
import { type CanvasLifecycleRequest, canvasSnapshotLifecycle } from '../canvases/canvas-lifecycle.ts';
import {
  deleteCanvasPreview,
  getCanvasPreview,
  listCanvasPreviews,
  setCanvasPreview,
} from '../canvases/canvas-previews.ts';
import { currentCanvasId, scopedCanvasStore } from '../canvases/canvas-snapshots.ts';
import { cloneCanvasNode, cloneCanvasNodes } from '../canvases/node-clones.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import { flush } from '../database/database-image.ts';
import { withContextTextSources } from '../generations/context-sources.ts';
import { type GeneratedAssetImport, importGeneratedAsset } from '../generations/generated-asset-import.ts';
import * as guard from '../generations/generated-output-basis.ts';
import * as generations from '../generations/generation-tasks.ts';
import type { SourceOptions } from '../generations/source-state.ts';
import { importAsset, importAssets } from '../imports/asset-import.ts';
import { clipStateBaseline, commitClipState } from '../plugins/clip-state.ts';
import {
  readPluginDraft,
  readPluginStorage,
  writePluginDraft,
  writePluginStorage,
} from '../plugins/plugin-nodes.ts';
import { pluginState, setPluginEnabled } from '../plugins/plugin-states.ts';
import { saveProjectBackup } from '../portable/project-backups.ts';
import { exportProjectFile } from '../portable/project-export.ts';
import { diagnostics, exportDocument, listAgentConversations, listLedger } from '../projects/diagnostics.ts';
import {
  hasOtherWriters,
  holdsWordsOfOthers,
  noteOtherWriter,
  noteWritersOf,
} from '../projects/other-writers.ts';
import { listProjects, readProjectCoverAssets } from '../projects/project-list.ts';
import { bootstrap, isManagedWorkspaceTarget, updateProjectMetadata } from '../projects/project-metadata.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { formerIds } from '../relocation/complete-move.ts';
import { purgeAsset } from '../removal/asset-purge.ts';
import { planAssetBlobGc, purgeAssetBlobs } from '../removal/blob-gc.ts';
import { writesForNewTexts } from '../texts/canvas-text-documents.ts';
import * as texts from '../texts/text-documents.ts';
import { changeEvent } from '../writes/change-events.ts';
import { canonicalPatch, transact } from '../writes/transact.ts';
import { type CanvasEditRequest, editCanvas } from './canvas-edits.ts';
import { deleteProject } from './delete-project.ts';
import { listDeletedProjects, restoreDeletedProject } from './deleted-projects.ts';
import type { HoldProject } from './install-project.ts';
import { moveProject } from './move-project.ts';
import { bootstrappedProject, createProject, openCanvasForUser, openProject } from './open-project.ts';
import { importKeptOutput, importOwnedFile, isKeptOutput } from './owned-imports.ts';
import type { ProjectAccess } from './project-access.ts';
import { archiveProject, restoreArchive } from './project-archives.ts';
import { importProjectFile, validateBackupDirectory } from './project-files.ts';
import { joins, looks, reads, removes } from './project-hold.ts';
import { quarantineProject } from './quarantine-project.ts';

/**
 * The directory operations after which canvasDirectoryWrite sends an event; for others it only
 * answers.
 */
const LISTED: ReadonlySet<string> = new Set(['create', 'remove']);

/**
 * Called synchronously inside the write, in the order of subscription, before the caller has its
 * answer.
 */
export type ProjectChangeListener = (event: ProjectChangeEvent) => void;
/**
 * Derived from the table itself, so a new or changed row reaches the manager's type without a
 * second declaration.
 */
export type ProjectMethods = ReturnType<typeof createProjectStoreManagerFacade>;

export interface ProjectMethodContext {
  access: ProjectAccess;
  /**
   * The caller's own set: the manager empties it on close, which ends the subscriptions.
   */
  listeners: Set<ProjectChangeListener>;
  /** For operations that learn only on the way which project they make. */
  hold: HoldProject;
}

/** How a row reaches the project's store: the default project may be created by it, or must exist as any other. */
type Route = 'accessProject' | 'requireExisting';
/**
 * Gets a store that the row has already looked up. The payload is undefined when the caller of an
 * onProject row gave none.
 */
type Operation<Payload, Answer> = (store: ProjectStore, payload: Payload) => Answer;

interface Announcement {
  /** Whether an answer that changed nothing is announced too. */
  whenIdempotent?: boolean;
  /**
   * Extra members for the event. A member named like one of the event's own replaces it, which
   * writePluginStorage uses for revision.
   */
  details?: object;
}

/**
 * Builds the table that pairs each method name with the work behind it. The helpers come first and
 * stack: onProject and onCanvas find the store, announce and emit tell the listeners, and writes
 * joins both. The manager wraps the rows except onChanged, and takes a lease and a lock unless the
 * hold is 'none' or the first argument is no project id. It asks holdOf about the very function in
 * the row, so reads, looks, joins and removes stand outermost.
 */
export function createProjectStoreManagerFacade({ access, listeners, hold }: ProjectMethodContext) {
  /** The whole project, and so its active canvas. */
  const onProject =
    <Payload = unknown, Answer = unknown>(
      operation: Operation<Payload, Answer>,
      route: Route = 'accessProject',
    ) =>
    async (projectId: string, payload?: Payload): Promise<Answer> =>
      operation(access[route](projectId), payload as Payload);

  /** The canvas that the payload names, else the active one. */
  const onCanvas =
    <Payload, Answer>(operation: Operation<Payload, Answer>) =>
    async (projectId: string, payload: Payload & OnCanvas): Promise<Answer> =>
      operation(canvasView(access.accessProject(projectId), payload), payload);

  // Sends without looking at the answer, for rows that decide themselves whether there is
  // something to tell. The event is built once and each listener gets the same object.
  const emit = (store: ProjectStore, answer: object, kind: string, details?: object) => {
    const event = changeEvent(store, answer, kind, details);
    for (const listener of listeners) listener(event);
  };

  // Hands the answer back untouched, so a row can return this call directly. The operation has
  // already run, as its result is an argument here; if it throws, nothing is announced.
  const announce = <Answer>(
    store: ProjectStore,
    answer: Answer,
    kind: string,
    { whenIdempotent = true, details }: Announcement = {},
  ): Answer => {
    // With { ok: true, idempotent: true } the default still sends an event, and whenIdempotent:
    // false keeps quiet. An answer of { ok: false } is not announced. The answer must be at hand:
    // a promise has no ok member and would pass without an event.
    if (isObject(answer) && answer.ok === true && (whenIdempotent || !answer.idempotent)) {
      emit(store, answer, kind, details);
    }
    return answer;
  };

  /** A write to the canvas that the payload names, announced with the canvas as it then is. */
  const writes = <Payload, Answer>(
    kind: string,
    operation: Operation<Payload, Answer>,
    announcement?: Announcement,
  ) => onCanvas((store, payload: Payload) => announce(store, operation(store, payload), kind, announcement));

  /** A version alone changes no canvas; one that its node takes over does. */
  const writesText = (operation: Operation<texts.TextDocumentPayload, WrittenTextDocument>) =>
    onCanvas((store, payload: texts.TextDocumentPayload) => {
      // The revision is the sign that the node took the version over; without it the canvas is as
      // before and the event is left out.
      const answer = operation(store, payload);
      return answer.revision === undefined ? answer : announce(store, answer, 'canvas.updated');
    });

  /** Of a project that is looked at without being opened. */
  const folderOf = (projectId: string): string => {
    // Maintenance is asked before existence, so it is the first thing to stop the call. Only the
    // folder is answered; no store is looked up on this path.
    access.assertNoMaintenance(projectId);
    if (!access.projectExists(projectId)) throw new Error('project_not_found');
    return access.projectDirectory(projectId);
  };
  // Reads the whole list on each call, even when getProjectCoverAsset wants one entry of it.
  const coverAssets = (projectId: string) => readProjectCoverAssets(folderOf(projectId), projectId);

  /** The view on which bases are taken: they hold for it alone. */
  const ownCanvas = (projectId: string, canvasId?: string) => {
    const store = access.accessProject(projectId);
    // Puts in the id of the active canvas where none is given, so the view is bound to a named
    // canvas. canvasView passes the missing id on instead.
    return scopedCanvasStore(store, canvasId ?? currentCanvasId(store));
  };

  // Stands outside the table because the importAsset row calls it for payloads that are not kept
  // output.
  const importOne = writes('asset.imported', importAsset);
  // What both kinds of owned import share. The media probe service is made once for the table, not
  // once per import.
  const owned = {
    access,
    probe: createMediaProbeService(),
    // Fixes the event kind and leaves the announcement at its default, so an idempotent import is
    // announced as well.
    announce: <Answer>(store: ProjectStore, answer: Answer) => announce(store, answer, 'asset.imported'),
  };

  const table = {
    // Has no project id, so the manager runs it without a lease or a lock.
    listProjects: async () => listProjects(access.projectsRoot),
    isManagedWorkspaceTarget: onProject(isManagedWorkspaceTarget, 'requireExisting'),
    // Takes two call forms: canvas id and preview as separate arguments, or one object with both.
    // In the object form the third argument is ignored.
    setCanvasPreview: async (projectId: string, canvas: unknown, preview?: unknown) =>
      setCanvasPreview(
        access.requireExisting(projectId),
        canvasIdOf(canvas),
        isObject(canvas) ? canvas.preview : preview,
      ),
    listCanvasPreviews: reads(onProject(listCanvasPreviews, 'requireExisting')),
    getCanvasPreview: looks(async (projectId: string, canvas: unknown) =>
      getCanvasPreview(folderOf(projectId), canvasIdOf(canvas)),
    ),
    deleteCanvasPreview: onProject(deleteCanvasPreview, 'requireExisting'),
    listDeletedProjects: async () => listDeletedProjects(access.projectsRoot),
    openProject: reads(async (projectId: string, options: OnCanvas = {}) =>
      openProject(access.requireExisting(projectId), options.canvasId),
    ),
    openCanvasForUser: reads(onProject(openCanvasForUser, 'requireExisting')),
    // The id comes from the caller as the first argument, so the manager's lock covers it and hold
    // is not needed, unlike in the restore and import rows.
    createProject: async (projectId: string, initialDocument: CanvasDocument) =>
      createProject(access, projectId, initialDocument),
    moveProject: joins(async (projectId: string, nextProjectId: string) =>
      moveProject(access, projectId, nextProjectId),
    ),
    /** Those that no other project has taken, and none that was deleted: it may come back from its archive. */
    listFormerProjectIds: reads(async (projectId: string) =>
      formerIds(access.requireExisting(projectId).image.db).filter(
        (id) => !access.projectExists(id) && !existsSync(access.fencePath(id)),
      ),
    ),
    // The project must exist already. An answer marked idempotent is not announced, so saving
    // unchanged metadata need not wake the listeners.
    updateProjectMetadata: async (projectId: string, change: Parameters<typeof updateProjectMetadata>[1]) => {
      const store = access.requireExisting(projectId);
      const answer = updateProjectMetadata(store, change);
      return announce(store, answer, 'project.metadata', { whenIdempotent: false });
    },
    deleteProject: removes(async (projectId: string, expectedRevision?: unknown) =>
      deleteProject(access, projectId, expectedRevision),
    ),
    // The argument names a deletion, not the project to lock, so hold goes along for the operation
    // to take the lock once it knows the project.
    restoreDeletedProject: async (deletionId: unknown) => restoreDeletedProject(access, hold, deletionId),
    archiveProject: async (projectId: string, name?: unknown) => archiveProject(access, projectId, name),
    // The project id is the second argument and optional, while the manager reads the first one as
    // the id to lock; hold closes that gap.
    restoreArchive: async (archivePath: unknown, nextProjectId?: unknown) =>
      restoreArchive(access, hold, archivePath, nextProjectId),
    exportProjectFile: reads(onProject(exportProjectFile, 'requireExisting')),
    // The input is an object, so the manager's id check fails and the call runs without its lease
    // or lock. hold lets the import lock the project it makes.
    importProjectFile: async (input: Parameters<typeof importProjectFile>[2]) =>
      importProjectFile(access, hold, input),
    /** Into a folder of the user's choice, which may be the only one with room. */
    saveProjectBackup: reads(onProject(saveProjectBackup, 'requireExisting')),
    // Also called with an object, and so without the manager's lock; the project id inside it is
    // optional.
    validateProjectBackupDirectory: async (input: { directory?: unknown; projectId?: unknown }) =>
      validateBackupDirectory(access, input),
    // Only the default project is given the initial document. For any other id the document is
    // ignored and the project must be there already.
    bootstrap: async (projectId: string, initialDocument: CanvasDocument) =>
      projectId === DEFAULT_PROJECT_ID
        ? bootstrap(access.get(projectId), initialDocument)
        : bootstrappedProject(access.requireExisting(projectId)),
    transact: onCanvas((store, transaction: CanvasTransaction) => {
      // A transaction with canvasUpdate is announced as 'canvas.updated' with the lists of what
      // changed; one without is announced as 'document' and has no details.
      const delta = transaction.canvasUpdate;
      const announcement = { details: delta && deltaLists(delta) };
      // Has to be read before transact writes, so that writesForNewTexts gets the document as it
      // was next to the one to come.
      const before = requireSnapshot(store).stored.document;
      // Writes given by the caller win, even an empty list, since ?? gives way only to null and
      // undefined. Otherwise they are derived from the delta's updatedNodes, and without a delta
      // nothing is derived.
      const textDocumentWrites =
        transaction.textDocumentWrites ??
        (delta &&
          writesForNewTexts(store, before, transaction.document, listOf(delta.updatedNodes) as CanvasNode[]));
      // The spread adds the member only when there are writes to pass on, so this step puts no
      // undefined value into the transaction.
      return announce(
        store,
        transact(store, { ...transaction, ...(textDocumentWrites && { textDocumentWrites }) }),
        delta ? 'canvas.updated' : 'document',
        announcement,
      );
    }),
    // editCanvas decides when there is something to tell and calls back with the view concerned,
    // so emit is used and the answer is not tested again. The spread turns the typed update into a
    // plain record for deltaLists.
    editCanvas: async (projectId: string, request: CanvasEditRequest) =>
      editCanvas(access.requireExisting(projectId), request, (view, answer, update) =>
        emit(view, answer, 'canvas.updated', deltaLists({ ...update })),
      ),
    canonicalPatch: writes('document', canonicalPatch),
    clipStateBaseline: reads(onCanvas(clipStateBaseline)),
    commitClipState: onCanvas((store, payload: JsonObject) =>
      commitClipState(store, payload, (answer, update) =>
        emit(store, answer, 'canvas.updated', deltaLists({ ...update })),
      ),
    ),
    canvasHistoryState: reads(onCanvas(canvasHistoryState)),
    canvasHistoryStep: writes('document', canvasHistoryStep),
    canvasSnapshotLifecycle: async <Request extends CanvasLifecycleRequest>(
      projectId: string,
      request: Request,
    ) => {
      // The store of the whole project, not a canvas view: the request is about the set of
      // canvases, and the event is one of the directory.
      const store = access.accessProject(projectId);
      return announce(store, canvasSnapshotLifecycle(store, request), 'canvas-directory');
    },
    canvasSnapshotCopy: joins(
      async (projectId: string, sourceProjectId: string, request: CanvasCopyRequest) => {
        // The first id is the project that receives the copy, the second the one it is taken from.
        // Both must exist; the default project is not created for either.
        const store = access.requireExisting(projectId);
        const source = access.requireExisting(sourceProjectId);
        const answer = copyCanvasSnapshot(store, source, request);
        // Comes after the copy, so a copy that throws leaves no note about the source's writers in
        // the target.
        noteWritersOf(store, source);
        return announce(store, answer, 'canvas-directory');
      },
    ),
    noteCardsOf: async (projectId: string, sourceProjectId: string) => {
      const store = access.requireExisting(projectId);
      // Takes over what is known of the source's writers. If the source is gone, the target is
      // marked as having another writer, which is the cautious answer.
      if (access.projectExists(sourceProjectId))
        noteWritersOf(store, access.requireExisting(sourceProjectId));
      // Nobody knows any more who has written in it.
      else noteOtherWriter(store);
      return { ok: true as const };
    },
    canvasDirectoryWrite: async (projectId: string, request: CanvasDirectoryWrite) => {
      const store = access.accessProject(projectId);
      // Runs first, so that the revision read for the event below is the one after the write.
      const answer = canvasDirectoryWrite(store, request);
      // Whoever heard of the canvas itself may have read the list before it was in there, or gone.
      if (LISTED.has(request.operation)) {
        // Built from the project id and the present revision instead of the answer, and sent
        // without testing whether the answer is ok or idempotent.
        emit(store, { projectId, revision: requireSnapshot(store).revision }, 'canvas-directory');
      }
      return answer;
    },
    flush: onProject(flush),

    upsertAsset: writes('asset', assets.upsertAsset),
    registerDerivedFrameAsset: writes('asset', registerDerivedFrameAsset),
    upsertGenerationTask: writes('generation', generations.upsertGenerationTask),
    assetCreate: writes('asset', assets.assetCreate),
    assetTransition: writes('asset', assets.assetTransition),
    purgeAsset: removes(writes('asset', purgeAsset)),
    setAssetHidden: writes('asset', folders.setAssetHidden, { whenIdempotent: false }),
    promoteAsset: writes('document', promoteAsset, { whenIdempotent: false }),
    cloneCanvasNode: writes('document', cloneCanvasNode),
    cloneCanvasNodes: writes('document', cloneCanvasNodes),
    // importOne announces through writes, while importKeptOutput is handed the announce in owned;
    // both use the kind 'asset.imported'.
    importAsset: async (projectId: string, payload: SingleAssetImport & OnCanvas) =>
      isKeptOutput(payload) ? importKeptOutput(owned, projectId, payload) : importOne(projectId, payload),
    // Hands on access and the project id instead of a store, so finding the store is left to the
    // import.
    importOwnedFile: async (projectId: string, payload: OwnedFileImport & OnCanvas) =>
      importOwnedFile(owned, projectId, payload),
    importAssets: writes('asset.imported', importAssets),
    // The canvas is an argument of its own here, not a member of a payload. Taking a basis sends
    // no event.
    captureGeneratedOutputBasis: async (
      projectId: string,
      expectedRevision?: unknown,
      sourceNodeId?: string,
      canvasId?: string,
      options?: guard.BasisOptions,
    ) =>
      guard.captureGeneratedOutputBasis(
        ownCanvas(projectId, canvasId),
        expectedRevision,
        sourceNodeId,
        options,
      ),
    captureGeneratedOutputState: async (
      projectId: string,
      expectedRevision: unknown,
      sourceNodeId: string,
      canvasId?: string,
      options: SourceOptions & Partial<guard.RunIdentity> = {},
    ) => {
      const store = ownCanvas(projectId, canvasId);
      // With includeContextTextSources the options are widened from the stored document before the
      // state is captured; otherwise they go on as given, {} by default.
      const widened = options.includeContextTextSources
        ? withContextTextSources(requireSnapshot(store).stored.document, sourceNodeId, options)
        : options;
      return guard.captureGeneratedOutputState(store, expectedRevision, sourceNodeId, widened);
    },
    validateGeneratedOutputState: async (
      projectId: string,
      state: guard.GeneratedOutputState,
      context: guard.SettledContext,
      capability?: unknown,
    ) => {
      // The canvas comes from the state itself, so the check looks at that canvas even if another
      // one is active by now.
      const store = ownCanvas(projectId, state.canvasId);
      // With a list of settled outputs the caller gets true or false as an answer.
      if (Array.isArray(context.settledOutputs)) {
        return { valid: guard.settledGeneratedOutputCurrent(store, state, context, capability) };
      }
      // Without that list a state that no longer holds makes this throw, so the line below is
      // reached only with a valid state, and valid: false does not come from this path.
      guard.assertGeneratedOutputState(store, state, context, capability);
      return { valid: true };
    },
    // Bound to the canvas named in the state, as the validation is, and sends no event.
    restoreGeneratedOutputBasis: async (
      projectId: string,
      state: guard.GeneratedOutputState,
      context: guard.SettledContext,
      capability?: unknown,
    ) => guard.restoreGeneratedOutputBasis(ownCanvas(projectId, state.canvasId), state, context, capability),
    importGeneratedAsset: async (
      projectId: string,
      basis: guard.GeneratedOutputBasis,
      payload: GeneratedAssetImport,
    ) => {
      // The canvas is read from the basis, not from the payload, so the result goes to the canvas
      // of its basis even if another one is active by then.
      const store = ownCanvas(projectId, guard.generatedOutputCanvasId(basis));
      return announce(store, importGeneratedAsset(store, basis, payload), 'asset.imported');
    },
    generationCreate: writes('generation', generations.generationCreate),
    generationTransition: writes('generation', generations.generationTransition),
    generationFinalize: writes('generation', generations.generationFinalize),
    generationStart: writes('generation', generations.generationStart),
    generationFail: writes('generation', generations.generationFail),

    upsertAgentConversation: onProject((store, payload: ConversationWrite) => {
      // The id is undefined when the payload has no conversation. conversationBodyChanged sets
      // this event apart from that of updateAgentConversationView, which has the same kind but
      // lacks the member.
      const details = { conversationId: payload.conversation?.id, conversationBodyChanged: true };
      return announce(store, upsertAgentConversation(store, payload), 'agent-conversation', { details });
    }),
    agentSessionIndex: reads(onProject(agentSessionIndex)),
    updateAgentConversationView: onProject((store, payload: ConversationViewWrite) =>
      announce(store, updateAgentConversationView(store, payload), 'agent-conversation', {
        details: { conversationId: payload.conversationId },
      }),
    ),
    getAgentConversation: reads(onProject(getAgentConversation)),
    deleteAgentConversation: removes(
      onProject((store, payload: ConversationDeletion) => {
        const details = { conversationId: payload.conversationId, conversationBodyChanged: true };
        // A deletion that answers idempotent is not announced, while upsertAgentConversation keeps
        // the default and announces such answers.
        const announcement = { whenIdempotent: false, details };
        return announce(store, deleteAgentConversation(store, payload), 'agent-conversation', announcement);
      }),
    ),
    upsertAgentRun: async (projectId: string, payload: RunWrite | ModelRecovery) => {
      // The canvas is that of the run's action: { run: { action: { canvasId: 'c2' } } } works on
      // 'c2'. A recovery payload may have no run; then nothing names a canvas and the active one
      // is used.
      const run = 'run' in payload ? payload.run : undefined;
      const store = canvasView(access.accessProject(projectId), objectOf(run).action);
      return announce(store, upsertAgentRun(store, payload), 'agent-run', { whenIdempotent: false });
    },
    authorizeAgentVerifierSupplement: onProject(authorizeAgentVerifierSupplement, 'requireExisting'),
    checkpointAgentController: onProject(checkpointAgentController),
    admitAgentProviderDispatch: onProject(admitAgentProviderDispatch, 'requireExisting'),
    listAgentRuns: reads(onProject(listAgentRuns)),
    getAgentRun: reads(onProject(readAgentRun)),
    isOwnAgentWork: reads(onProject(isOwnAgentWork)),
    hasOtherWriters: reads(onProject(hasOtherWriters)),
    holdsWordsOfOthers: reads(onProject(holdsWordsOfOthers)),

    pluginState: reads(onProject(pluginState)),
    setPluginEnabled: writes('plugin', setPluginEnabled, { whenIdempotent: false }),
    readPluginStorage: reads(onCanvas(readPluginStorage)),
    writePluginStorage: onCanvas((store, payload: Parameters<typeof writePluginStorage>[1]) => {
      // If the node's values are at revision 3 and the project is at 41, answer.revision is 3 but
      // the event must carry 41, so details replaces it. A refused write gives empty details, and
      // announce sends nothing for it.
      const answer = writePluginStorage(store, payload);
      // The answer's own revision is that of the node's values.
      const details = answer.ok ? { revision: answer.projectRevision } : {};
      return announce(store, answer, 'plugin-storage', { whenIdempotent: false, details });
    }),
    readPluginDraft: reads(onCanvas(readPluginDraft)),
    writePluginDraft: writes('plugin-draft', writePluginDraft, { whenIdempotent: false }),

    readTextDocument: reads(onCanvas(texts.readTextDocument)),
    listTextDocumentVersions: reads(onCanvas(texts.listTextDocumentVersions)),
    readTextDocumentVersion: reads(onCanvas(texts.readTextDocumentVersion)),
    readTextDocumentVersionContent: reads(onCanvas(texts.readTextDocumentVersionContent)),
    diffTextDocumentVersions: reads(onCanvas(texts.diffTextDocumentVersions)),
    updateTextDocumentVersion: onCanvas(texts.updateTextDocumentVersion),
    removeTextDocumentVersion: onCanvas(texts.removeTextDocumentVersion),
    materializeTextDocumentVersion: writes('canvas.updated', texts.materializeTextDocumentVersion),
    restoreTextDocumentVersion: writesText(texts.restoreTextDocumentVersion),
    writeTextDocument: writesText(texts.writeTextDocument),

    writeDirectorCapture: writes('director-capture', artifacts.writeDirectorCapture),
    writeTimelinePreview: writes('timeline-preview', artifacts.writeTimelinePreview),
    writeWaveformArtifact: writes('waveform', artifacts.writeWaveformArtifact),
    diagnostics: reads(onProject(diagnostics)),
    readModels: reads(onProject(readModels)),
    readCanvasAssets: reads(onProject(readCanvasAssets, 'requireExisting')),
    readProjectCoverAssets: looks(async (projectId: string) => coverAssets(projectId)),
    getProjectCoverAsset: looks(
      async (projectId: string, assetId: string) =>
        coverAssets(projectId).find((asset) => asset.assetId === assetId) ?? null,
    ),
    getAsset: reads(onProject(assets.getAsset)),
    listAssets: reads(onProject(assets.listAssets)),
    updateManagedAsset: writes('asset.updated', updateManagedAsset),
    createAssetFolder: writes('asset', folders.createAssetFolder),
    renameAssetFolder: writes('asset', folders.renameAssetFolder),
    deleteAssetFolder: writes('asset', folders.deleteAssetFolder),
    setAssetFolder: writes('asset', folders.setAssetFolder),
    planAssetBlobGc: onProject(planAssetBlobGc, 'requireExisting'),
    purgeAssetBlobs: removes(onProject(purgeAssetBlobs, 'requireExisting')),
    listAssetDependencies: onProject(dependencies.listAssetDependencies),
    addAssetDependency: onCanvas(dependencies.addAssetDependency),
    removeAssetDependency: onCanvas(dependencies.removeAssetDependency),

    exportDocument: reads(onProject(exportDocument)),
    listLedger: reads(onProject(listLedger)),
    listAgentConversations: reads(onProject(listAgentConversations)),
    /** Answers the function that ends the subscription. */
    onChanged: (listener: ProjectChangeListener) => {
      // A set keeps a function once: subscribed twice, it is still called once per event, and the
      // first returned function ends it for both. The manager leaves this row unwrapped, so that
      // function comes back at once and not in a promise.
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    // The row looks up no store, so a project whose store does not open still gets as far as
    // quarantineProject.
    quarantineProject: async (projectId: string) => quarantineProject(access, projectId),
  };
  // Frozen, so no row can be swapped at run time. The manager wraps the entries by name and hands
  // that name to prepareImport, so renaming a row reaches further than its callers.
  return Object.freeze(table);
}

/**
 * Mixed into the payloads of rows that work on one canvas; leaving canvasId out means the active
 * canvas.
 */
interface OnCanvas {
  canvasId?: string;
}

function canvasView(store: ProjectStore, payload: unknown): ProjectStore {
  // A payload that is no object and an object without canvasId both give undefined. The cast
  // checks nothing; the id goes on as it came.
  return scopedCanvasStore(store, isObject(payload) ? (payload.canvasId as string | undefined) : undefined);
}

/** The canvas id itself, or the one that a payload names. */
function canvasIdOf(canvas: unknown): unknown {
  // A bare id is passed on as it is, while one inside an object is turned into a string, 7 into
  // '7'.
  return isObject(canvas) ? String(canvas.canvasId ?? '') : canvas;
}

/**
 * The lists that events may carry out of a canvas update, shared by transact, editCanvas and
 * commitClipState. A new kind of list reaches the listeners of these rows only when it is named
 * here.
 */
const DELTA_LISTS = [
  'addedNodes',
  'updatedNodes',
  'removedNodeIds',
  'addedEdges',
  'updatedEdges',
  'removedEdgeIds',
] as const;

/** The delta's lists and nothing else: a member such as "revision" would replace the event's own. */
const deltaLists = (delta: Record<string, unknown>): object => pick(delta, DELTA_LISTS);
