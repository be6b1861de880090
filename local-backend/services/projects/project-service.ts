// The project commands under the names and arguments of the HTTP routes. What an operation does, and what it accepts, is
// decided by the one command table that the host's IPC follows as well.
import { CANVAS_COMMANDS, commandsByMethod, PROJECT_COMMANDS } from '../../../config/contracts/commands.ts';
import { requirePayload, requireProjectId } from '../../../config/contracts/identifiers.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';

/**
 * Turns the positional arguments of a service method into the single payload that a command takes.
 */
type PayloadBuilder = (...args: unknown[]) => unknown;

const none: PayloadBuilder = () => ({});
/**
 * Passes on the first argument alone, unchecked; further arguments are dropped.
 */
const raw: PayloadBuilder = (payload) => payload;
const id: PayloadBuilder = (projectId) => ({ projectId });
/**
 * Options that are absent or hold no canvasId give a payload without that member, not one set to
 * undefined. So open('film') becomes { projectId: 'film' }, and open('film', { canvasId: 'b' })
 * carries both.
 */
const open: PayloadBuilder = (projectId, options) => {
  const { canvasId } = objectOf(options);
  return canvasId === undefined ? { projectId } : { projectId, canvasId };
};
const ledger: PayloadBuilder = (projectId, limit) => ({ projectId, limit });

/** Service method, command, and how the method's arguments become the command's payload. */
export const PROJECT_CANVAS_BINDINGS = Object.freeze([
  ['list', 'projectList', none],
  ['open', 'projectOpen', open],
  ['coverAssets', 'projectCoverAssets', raw],
  ['memoryPresence', 'projectMemoryPresence', raw],
  ['create', 'projectCreate', raw],
  ['rename', 'projectRename', raw],
  ['setGroup', 'projectSetGroup', raw],
  ['listDeleted', 'projectListDeleted', none],
  ['delete', 'projectDelete', raw],
  ['restoreDeleted', 'projectRestoreDeleted', raw],
  ['bootstrap', 'projectBootstrap', raw],
  ['move', 'projectMove', raw],
  ['archive', 'projectArchive', id],
  ['restore', 'projectRestoreArchive', raw],
  ['exportFile', 'projectExportFile', raw],
  ['saveBackup', 'projectSaveBackup', raw],
  ['validateBackupDirectory', 'projectValidateBackupDirectory', raw],
  ['importFile', 'projectImportFile', raw],
  ['flush', 'projectFlush', id],
  ['exportDocument', 'projectExportDocument', id],
  ['diagnostics', 'projectDiagnostics', id],
  ['readModels', 'projectReadModels', id],
  ['ledger', 'projectLedger', ledger],
  ['readTextDocument', 'projectTextDocumentRead', raw],
  ['writeTextDocument', 'projectTextDocumentWrite', raw],
  ['quarantine', 'projectQuarantine', raw],
  ['listCanvases', 'projectCanvasList', id],
  ['createCanvas', 'projectCanvasCreate', raw],
  ['renameCanvas', 'projectCanvasRename', raw],
  ['deleteCanvas', 'projectCanvasDelete', raw],
  ['openCanvas', 'projectCanvasOpen', raw],
  ['pinCanvas', 'projectCanvasPin', raw],
  ['canvasMove', 'projectCanvasMove', raw],
  ['canvasPreviewSet', 'projectCanvasPreviewSet', raw],
  ['canvasPreviewList', 'projectCanvasPreviewList', raw],
  ['canvasPreviewGet', 'projectCanvasPreviewGet', raw],
] as const satisfies readonly (readonly [string, string, PayloadBuilder])[]);

/** These have no command: they go to the store manager's operations of the same names. */
const TEXT_VERSION_METHODS = [
  'listTextDocumentVersions',
  'readTextDocumentVersion',
  'readTextDocumentVersionContent',
  'diffTextDocumentVersions',
  'updateTextDocumentVersion',
  'removeTextDocumentVersion',
  'materializeTextDocumentVersion',
  'restoreTextDocumentVersion',
] as const;

/**
 * Taken from the two tables, so a new row there also becomes a method of the service type.
 */
export type ProjectServiceMethod =
  (typeof PROJECT_CANVAS_BINDINGS)[number][0] | (typeof TEXT_VERSION_METHODS)[number];
export type ProjectService = Readonly<Record<ProjectServiceMethod, (...args: unknown[]) => Promise<unknown>>>;

/**
 * The payload is typed never so that a store whose operations each demand their own payload type
 * still fits; the price is the cast at the call.
 */
type TextVersionStore = Record<
  (typeof TEXT_VERSION_METHODS)[number],
  (projectId: string, payload: never) => Promise<unknown>
>;

/**
 * Builds the service from two tables: bound methods look up a command and let it run against the
 * store, while the text version methods call the store directly. Both kinds are async, so a bad
 * payload or an unknown command reaches the caller as a rejected promise and not as an exception
 * at the call.
 */
export function createProjectService(repository: TextVersionStore): ProjectService {
  // Project and canvas commands share one lookup, since the bindings name commands from one list
  // without saying which table they belong to.
  const commands = commandsByMethod([...PROJECT_COMMANDS, ...CANVAS_COMMANDS]);

  const bound = PROJECT_CANVAS_BINDINGS.map(([method, commandMethod, payloadOf]) => {
    const run = async (...args: unknown[]) => {
      // Looked up at each call, so a binding whose command does not exist leaves the service
      // usable and fails only when that method is called.
      const command = commands.get(commandMethod);
      if (!command) throw new Error('project_command_unknown');
      return command.invoke(repository, (payloadOf as PayloadBuilder)(...args));
    };
    return [method, run];
  });
  const textVersions = TEXT_VERSION_METHODS.map((method) => {
    // Without a command in between, the payload and its projectId are checked here before the
    // store is reached. The id is passed separately, and the payload still contains it.
    const run = async (value: unknown) => {
      const payload = requirePayload(value);
      return repository[method](requireProjectId(payload.projectId), payload as never);
    };
    return [method, run];
  });
  // Object.fromEntries loses the exact method names, so the compiler does not check that each name
  // of ProjectServiceMethod is there; that rests on both tables being mapped in full. If a name
  // stood in both, the text version method would win.
  return Object.freeze(Object.fromEntries([...bound, ...textVersions]));
}
