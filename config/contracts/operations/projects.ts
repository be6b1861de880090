// Projects as a whole: listed, opened, named, moved, kept and thrown away. The store checks names, files and folders where
// it writes them: for the host, for the server and for agents alike.
import type { CanvasDocument, CanvasViewport } from '../canvas-document.ts';
import { PROJECT_ID, projectIdFrom } from '../identifiers.ts';
import type { JsonObject } from '../json-values.ts';
import type {
  BackupDirectory,
  DeletedProject,
  LedgerEntry,
  ProjectArchiveAnswer,
  ProjectBackup,
  ProjectDeletion,
  ProjectFileExport,
  ProjectFileImport,
  ProjectMoved,
  ProjectQuarantined,
  ProjectReadModels,
  ProjectSnapshot,
  ProjectSummary,
  RevisionConflict,
  StoreWriteResult,
} from '../project-answers.ts';
import { coded, loose, object, oneOf, optional, record, textLike } from '../schema.ts';
import {
  given,
  inNamedProject,
  inProject,
  nothing,
  ON_CANVAS,
  perhapsGiven,
  perhapsInProject,
  projectAlone,
} from './inputs.ts';
import { answers, operation, serverOperation } from './operation.ts';

/** Which canvas of the file is the active one, and how it is looked at. */
interface ExportChoice {
  /**
   * Optional for an export or a backup, whereas renaming and grouping require it in their types.
   * Both operations name their store method without `with`, so this record reaches the store
   * whole, beside the project id.
   */
  expectedRevision?: number;
  /**
   * Has to be given by the caller. Neither operation that takes this choice declares a canvas
   * scope, so a page's canvas view doesn't fill it in.
   */
  activeCanvasId?: string;
  viewport?: CanvasViewport;
}

/**
 * The answer of renaming and of grouping, which call the same store method. A conflict of
 * revisions is part of the answer type, so a caller must look at which of the two came back and
 * can't take every answer for a completed write.
 */
type MetadataWrite = StoreWriteResult | RevisionConflict;

/**
 * Every entry is carried out by the project store, in the host and in the server alike; none names
 * a service. A store method is called with project id and input unless `with` builds another list,
 * as it does wherever the method takes separate values or no project at all. The compiler sees
 * that list as `unknown` values, so it notices neither a wrong order nor a missing argument: a
 * changed signature in the store has to be followed here by hand. The helpers around `input`
 * decide how the project is named, which is why restoring and importing use plain `given`.
 */
export const PROJECTS = {
  projectList: operation({
    channel: 'project:list',
    route: 'GET /api/projects',
    input: nothing,
    answer: answers<ProjectSummary[]>(),
    store: { method: 'listProjects', with: () => [] },
  }),
  projectCoverAssets: operation({
    channel: 'project:cover-assets',
    route: 'GET /api/projects/:projectId/cover-assets',
    input: inNamedProject(object),
    answer: answers<{ assetId: string }[]>(),
    store: {
      method: 'readProjectCoverAssets',
      with: projectAlone,
      // Their files are nobody's business.
      answer: (assets) => (assets as { assetId: string }[]).map(({ assetId }) => ({ assetId })),
    },
  }),
  projectOpen: operation({
    channel: 'project:open',
    // Without its verb, the path of a project named "deleted" lists the deleted ones.
    route: ['GET /api/projects/:projectId/open?canvasId', 'GET /api/projects/:projectId?canvasId'],
    scope: 'canvas',
    input: inNamedProject(record({ canvasId: ON_CANVAS.canvasId })),
    answer: answers<ProjectSnapshot>(),
    store: {
      method: 'openProject',
      // The second argument is left out altogether when no canvas is asked for: `{ projectId: 'p'
      // }` gives `['p']`, and with canvas 'c' it gives `['p', { canvasId: 'c' }]`. The store can
      // so tell "no choice" from a choice by the argument alone. The comparison is with
      // `undefined`, so any other value that passes the check counts as a choice.
      with: ({ projectId, canvasId }) => (canvasId === undefined ? [projectId] : [projectId, { canvasId }]),
    },
  }),
  projectMemoryPresence: operation({
    channel: 'project:memory-presence',
    route: 'POST /api/projects/:projectId/memory-presence',
    input: inNamedProject(loose<{ token: string; active: boolean; probe?: boolean }>()),
    answer: answers<{ ok?: boolean; canRelease?: boolean }>(),
    store: {
      method: 'setProjectPresence',
      // The method takes a single record, with the project id inside it. `probe` becomes a real
      // boolean: absent gives `false`, and so does the text "true", since only the boolean counts.
      // `token` and `active` go on as they came.
      with: ({ projectId, token, active, probe }) => [{ projectId, token, active, probe: probe === true }],
    },
  }),
  projectCreate: operation({
    channel: 'project:create',
    route: 'POST /api/projects',
    input: inNamedProject(loose<{ initialDocument: CanvasDocument }>()),
    answer: answers<ProjectSnapshot>(),
    store: {
      method: 'createProject',
      // Unwraps the document, as the method takes it directly and not the record around it. Other
      // members of the input end here.
      with: ({ projectId, initialDocument }) => [projectId, initialDocument],
    },
  }),
  projectRename: operation({
    channel: 'project:rename',
    route: 'POST /api/projects/:projectId/rename',
    input: inNamedProject(loose<{ displayName: string; expectedRevision: number }>()),
    answer: answers<MetadataWrite>(),
    store: {
      method: 'updateProjectMetadata',
      // Passes the new name and the revision only. The store method also serves the grouping
      // below, so a `groupName` sent along with a rename must not get through; passing the whole
      // input would let one operation change what belongs to the other.
      with: ({ projectId, displayName, expectedRevision }) => [projectId, { displayName, expectedRevision }],
    },
  }),
  projectSetGroup: operation({
    channel: 'project:set-group',
    route: 'POST /api/projects/:projectId/group',
    input: inNamedProject(loose<{ groupName: string | null; expectedRevision: number }>()),
    answer: answers<MetadataWrite>(),
    store: {
      method: 'updateProjectMetadata',
      // The counterpart of renaming: the same method, with the group in place of the name. `null`
      // is a permitted value of `groupName` and is passed on as such, so it mustn't be folded into
      // "not given" on the way, for instance by a default or a test for truth.
      with: ({ projectId, groupName, expectedRevision }) => [projectId, { groupName, expectedRevision }],
    },
  }),
  projectListDeleted: operation({
    channel: 'project:list-deleted',
    route: 'GET /api/projects/deleted',
    input: nothing,
    answer: answers<DeletedProject[]>(),
    store: { method: 'listDeletedProjects', with: () => [] },
  }),
  projectDelete: operation({
    channel: 'project:delete',
    route: 'POST /api/projects/:projectId/delete',
    input: inNamedProject(loose<{ expectedRevision?: number }>()),
    answer: answers<ProjectDeletion>(),
    store: {
      method: 'deleteProject',
      // The revision is a bare second argument here, not a member of a record as in the metadata
      // writes. Without one the list is `[projectId, undefined]`, and the method has to decide
      // what a deletion without an expected revision means.
      with: ({ projectId, expectedRevision }) => [projectId, expectedRevision],
    },
  }),
  projectRestoreDeleted: operation({
    channel: 'project:restore-deleted',
    route: 'POST /api/projects/restore-deleted',
    input: given(loose<{ deletionId: string }>()),
    answer: answers<ProjectSnapshot & { ok: true }>(),
    store: { method: 'restoreDeletedProject', with: ({ deletionId }) => [deletionId] },
  }),
  projectMove: operation({
    channel: 'project:move',
    route: 'POST /api/projects/:projectId/move',
    input: inNamedProject(record({ nextProjectId: coded('project_id_invalid', textLike(PROJECT_ID)) })),
    answer: answers<ProjectMoved>(),
    store: {
      method: 'moveProject',
      // Present id first, new id second. Both are texts, so exchanging them would compile and ask
      // for the opposite move. The new id has already been held against `PROJECT_ID` by the input
      // check, under a code of its own, so an ill-formed one doesn't get as far as the store.
      with: ({ projectId, nextProjectId }) => [projectId, nextProjectId],
    },
  }),
  projectArchive: operation({
    channel: 'project:archive',
    route: 'POST /api/projects/:projectId/archive',
    /** `name`: what the project is called in the language of whoever asks. */
    input: inNamedProject(loose<{ name?: string }>()),
    answer: answers<ProjectArchiveAnswer>(),
    store: { method: 'archiveProject', with: ({ projectId, name }) => [projectId, name] },
  }),
  projectRestoreArchive: operation({
    channel: 'project:restore-archive',
    route: 'POST /api/projects/restore',
    /** `nextProjectId`: the id that it gets when its own is taken. */
    input: given(loose<{ archivePath: string; nextProjectId?: string }>()),
    answer: answers<ProjectSnapshot & { ok: true }>(),
    store: {
      method: 'restoreArchive',
      // There is no project in the path, as the project comes out of the archive. `nextProjectId`
      // is `undefined` when the caller gave none, and it has had no check of its form here, unlike
      // the new id of a move.
      with: ({ archivePath, nextProjectId }) => [archivePath, nextProjectId],
    },
  }),
  projectExportFile: operation({
    channel: 'project:export-file',
    route: 'POST /api/projects/:projectId/export-file',
    input: inNamedProject(loose<ExportChoice>()),
    answer: answers<ProjectFileExport>(),
    store: 'exportProjectFile',
  }),
  projectSaveBackup: operation({
    channel: 'project:save-backup',
    route: 'POST /api/projects/:projectId/save-backup',
    input: inNamedProject(loose<ExportChoice & { directory?: string }>()),
    answer: answers<ProjectBackup>(),
    store: 'saveProjectBackup',
    exitPersistence: 'optional-snapshot',
  }),
  projectValidateBackupDirectory: operation({
    channel: 'project:validate-backup-directory',
    route: 'POST /api/projects/backup/validate-directory',
    input: given(loose<{ directory?: string; projectId?: string }>()),
    answer: answers<BackupDirectory>(),
    store: { method: 'validateProjectBackupDirectory', with: (payload) => [payload] },
  }),
  projectImportFile: operation({
    channel: 'project:import-file',
    route: 'POST /api/projects/import-file',
    input: given(loose<{ content: string; projectId?: string }>()),
    answer: answers<ProjectFileImport>(),
    store: { method: 'importProjectFile', with: (payload) => [payload] },
    maxBodyBytes: 66 * 1024 * 1024,
  }),
  projectQuarantine: operation({
    channel: 'project:quarantine',
    route: 'POST /api/projects/:projectId/quarantine',
    input: inNamedProject(object),
    answer: answers<ProjectQuarantined>(),
    store: { method: 'quarantineProject', with: projectAlone },
  }),
  projectBootstrap: operation({
    channel: 'project:bootstrap',
    route: 'POST /api/projects/bootstrap',
    input: inProject(loose<{ initialDocument: CanvasDocument }>()),
    answer: answers<ProjectSnapshot>(),
    store: { method: 'bootstrap', with: (payload) => [projectIdFrom(payload), payload.initialDocument] },
  }),
  projectFlush: operation({
    channel: 'project:flush',
    route: 'POST /api/projects/:projectId/flush',
    input: perhapsInProject(object),
    store: { method: 'flush', with: projectAlone },
  }),
  projectExportDocument: operation({
    channel: 'project:export-document',
    route: 'GET /api/projects/:projectId/export',
    input: perhapsInProject(object),
    answer: answers<string>(),
    store: { method: 'exportDocument', with: projectAlone },
  }),
  projectDiagnostics: operation({
    channel: 'project:diagnostics',
    route: 'GET /api/projects/:projectId/diagnostics',
    input: perhapsInProject(object),
    answer: answers<JsonObject & { revision: number; projectDirectory: string }>(),
    store: { method: 'diagnostics', with: projectAlone },
  }),
  projectReadModels: operation({
    channel: 'project:read-models',
    route: 'GET /api/projects/:projectId/read-models',
    input: perhapsInProject(object),
    answer: answers<ProjectReadModels>(),
    store: { method: 'readModels', with: projectAlone },
  }),
  projectLedger: operation({
    channel: 'project:ledger',
    route: 'GET /api/projects/:projectId/ledger?limit',
    input: perhapsInProject(loose<{ limit?: number }>()),
    answer: answers<LedgerEntry[]>(),
    store: {
      method: 'listLedger',
      // A query brings a text.
      with: (payload) => [...projectAlone(payload), ...limitOf(payload)],
    },
  }),
};

/** Nothing where none is given: the store has its own. */
function limitOf({ limit }: { limit?: unknown }): number[] {
  // A query brings "50", which gives `[50]`; the spread in the ledger's call then adds it as a
  // further argument. Absent, empty, "0" and "abc" become NaN or 0, both of which count as false,
  // and give `[]`, so the argument is missing entirely. A limit of zero therefore means "none
  // given" and not "no entries". Range and wholeness aren't looked at: "-5" gives `[-5]` and "2.5"
  // gives `[2.5]`.
  return Number(limit) ? [Number(limit)] : [];
}

/** A project to look around in. */
export const SAMPLE_PROJECT = {
  /** Opens the sample project, which is made when there is none: in the language of who asks for it. */
  projectOpenSample: serverOperation({
    route: 'POST /api/projects/sample',
    input: perhapsGiven(record({ language: optional(oneOf('zh', 'en')) })),
    answer: answers<{ projectId: string }>(),
    service: 'sampleProjectService.open',
  }),
};
