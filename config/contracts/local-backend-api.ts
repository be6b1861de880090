// What the page may ask of its backend: the host's bridge in the desktop, the HTTP client in a plain browser or on a
// phone. Operations take one record and answer a promise.
//
// Not every backend offers all of them, and nobody needs to care: the `LocalBackend` that `getLocalBackend()` answers
// (`renderer/backend/local-backend.ts`) has each operation. One that its backend doesn't offer fails when it is called,
// with `operation_unavailable`. Where a control is better hidden, ask `offers(name)`.
import type { BrowserImportQueued, BrowserImportRequest } from './browser-import.ts';
import type { JsonObject } from './json-values.ts';
import type { ModelCatalogView } from './models/catalog-view.ts';
import type { OPERATIONS, SERVER_OPERATIONS } from './operations/index.ts';
import type { Operation } from './operations/operation.ts';
import type { HostAppearance } from './operations/settings.ts';
import type { ProjectChangeEvent } from './project-answers.ts';
import type {
  WorkspacePersistenceComplete,
  WorkspacePersistencePrepare,
  WorkspacePersistenceReply,
} from './window-persistence.ts';

/** A record of which nothing is required may be left out. */
type Method<Input, Answer> =
  Record<never, never> extends Input
    ? (payload?: Input) => Promise<Answer>
    : (payload: Input) => Promise<Answer>;

type MethodsOf<Operations> = {
  -readonly [Name in keyof Operations]: Operations[Name] extends Operation<infer Input, infer Answer>
    ? Method<Input, Answer>
    : never;
};

export type OperationMethods = MethodsOf<typeof OPERATIONS & typeof SERVER_OPERATIONS>;

type Unsubscribe = () => void;
type Fields = Record<string, unknown>;

/** What a page may see of its backend, where it is there: nobody misses it. */
export interface BackendTraits {
  readonly authorityDescriptor?: { desktopAuthority?: boolean; [detail: string]: unknown };
  readonly runtimeKind?: string;
  readonly agentBridgeOrigin?: string;
  readonly agentProfileBundle?: unknown;
  readonly projectReadWebFileSupportsAbort?: boolean;

  /** Of a host that waits for its pages before it closes their windows. */
  workspacePersistencePendingCount?(): number;
  workspacePersistenceDrainAccepted?(request: { token: string }): Promise<AcceptedDrain>;
  workspacePersistenceCancelDrain?(request: { token: string }): void;
}

/**
 * What is more than an operation: news, and calls that the bridge or the client puts together itself. News begin with
 * "on"; who listens where there are none hears nothing.
 */
export interface OwnMembers {
  /** A client that asks for each project's changes by itself needs to know which one is meant. */
  onProjectChanged(listener: (event: ProjectChangeEvent) => void, projectId?: string): Unsubscribe;
  onSystemAppearanceChanged(listener: (appearance: HostAppearance) => void): Unsubscribe;
  onBrowserImportPending(listener: (pending: BrowserImportRequest[]) => void): Unsubscribe;
  /** A desktop gets such addresses from the system. */
  enqueueBrowserImport(request: { url: string }): Promise<BrowserImportQueued>;
  onModelProductConfigurationChanged(listener: (notice: unknown) => void): Unsubscribe;

  /** A phone gets less of each model. */
  modelCatalog(category?: string, selection?: Fields): Promise<ModelCatalogView>;
  approveAgentWorkspaceCommand(pathname: string, body: unknown): Promise<unknown>;
  revealPath(path: string): Promise<{ ok: boolean; error?: string }>;
  checkMediaReadability(inputs: unknown, projectId?: string): Promise<unknown>;
  resolveSelectedFilePath(file: File): Promise<string>;

  projectReadWebFile(request: WebFileRequest): Promise<Blob>;
  projectImportWebFiles(request: Fields): Promise<unknown>;
  projectRelinkAssetFromFile(request: RelinkRequest): Promise<unknown>;
  clipFinalizeRendered(clip: RenderedClip): Promise<unknown>;
  directorFinalizeRendered(film: RenderedFilm): Promise<unknown>;

  onWorkspacePersistencePrepare(listener: (message: WorkspacePersistencePrepare) => void): Unsubscribe;
  completeWorkspacePersistencePreparation(reply: WorkspacePersistenceReply): Promise<{ accepted: boolean }>;
  onWorkspacePersistenceComplete(listener: (message: WorkspacePersistenceComplete) => void): Unsubscribe;
}

export interface WebFileRequest {
  projectId: string;
  assetKey: string;
  previewOnly?: boolean;
  maxBytes?: number;
  signal?: AbortSignal;
}

export interface RenderedClip {
  projectId: string;
  canvasId?: string;
  nodeId: string;
  requestId: string;
  format: string;
  blob: Blob;
  signal?: AbortSignal;
}

/** Of the 3D stage. */
export interface RenderedFilm extends Omit<RenderedClip, 'format'> {
  /** What was recorded beyond it is cut. */
  lengthMs: number;
}

export interface RelinkRequest {
  projectId: string;
  assetId: string;
  expectedRevision: number;
  file: File;
  /** Of the asset that the file comes from. */
  metadata?: JsonObject;
}

export interface AcceptedDrain {
  /** Grows with every counted call: a later, greater one means that new calls came. */
  acceptedRevision: number;
  waitedFor: number;
}

/** What only some backends offer, the phone's among them. */
interface RareMembers {
  canvasFocus(request: { projectId: string; canvasId?: string; nodeIds: string[] }): Promise<unknown>;
  /** Has the desktop do it. */
  remoteDesktopNodeAction(action: Fields): Promise<unknown>;
  projectRelinkAsset(request: RelinkRequest): Promise<unknown>;
  projectRelinkAssetPath(request: Omit<RelinkRequest, 'file'> & { sourcePath: string }): Promise<unknown>;
}

export interface BackendCalls extends OperationMethods, OwnMembers, RareMembers {}

/** As the page has it. */
export interface LocalBackend extends BackendCalls, BackendTraits {
  /** Whether all of them are there: to hide what would only fail. */
  offers(...names: (keyof BackendCalls)[]): boolean;
}

/** `window.localBackend`, as its host or the client makes it: each operation may be missing. */
export interface OfferedBackend extends Partial<BackendCalls>, BackendTraits {}
