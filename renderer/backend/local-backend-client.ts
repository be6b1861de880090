// The backend of a page without a host: every method becomes an authenticated request to the local server.

import { failure } from '../../config/contracts/failure.ts';
import { objectOf } from '../../config/contracts/json-values.ts';
import { MAX_WHOLE_ASSET_BYTES } from '../../config/contracts/limits.ts';
import type { OfferedBackend } from '../../config/contracts/local-backend-api.ts';
import { MEDIA_STREAM_HANDLES } from '../../config/contracts/media/media-streams.ts';
import type { Operations } from '../../config/contracts/operations/index.ts';
import { bridgeRequestTimeoutMs } from '../../config/contracts/operations/media-operation-timeouts.ts';
import { modelCatalogPath } from '../../config/contracts/operations/model-catalog-path.ts';
import { queryOf } from '../../config/contracts/operations/routes.ts';
import type { ProjectSnapshot } from '../../config/contracts/project-answers.ts';
import type { RemoteNodeActionCommand } from '../../config/contracts/remote/remote-node-actions.ts';
import { webPageFrameAddress } from '../../config/contracts/web-page.ts';
import { agentStreamConnectionState } from './agent-stream-connection.ts';
import { backendOrigin } from './backend-origin.ts';
import { readBounded, toBase64 } from './binary-read.ts';
import { readBridgeSessionToken } from './bridge-session.ts';
import { committedBaseline, type DezuDezuruDraftBaseline, draftAsDelta } from './clip-draft-delta.ts';
import {
  createClipRenderedFinalizer,
  createDirectorRenderedFinalizer,
  createLocalBackendHttpRequest,
  DEFAULT_HTTP_TIMEOUT_MS,
  type HttpSender,
  readJsonAnswer,
} from './http-transport.ts';
import { type LocalBackendRequest, routeFor, WEB_OPERATIONS } from './local-backend-routes.ts';
import { onPageLeaving } from './page-leaving.ts';
import { PHONE_OPERATIONS, PHONE_VIEWS } from './phone-operations.ts';
import { createProjectEventStreams, type ProjectNotice } from './project-event-streams.ts';
import { remoteDesktopNodeAction } from './remote-node-action.ts';
import { serverFetch } from './server-fetch.ts';
import { importWebFiles, type WebFileImport } from './web-file-import.ts';

type Fields = Record<string, unknown>;
type Listener = (event: ProjectNotice) => void;

/**
 * Used by `noting` in place of the time-out derived from path and method: 30 seconds more than the
 * 120 of `DEFAULT_HTTP_TIMEOUT_MS`.
 */
const PAGE_TIMEOUT_MS = 150_000;
/**
 * A successful answer to one of these makes its project the active one. `projectCanvasOpen` isn't
 * listed because it does so only with `activate: true`.
 */
const OPENS_PROJECT: ReadonlySet<string> = new Set(['projectBootstrap', 'projectOpen']);
/** In characters. Browsers let at most 64 KiB outlive their page. */
const MOST_KEPT_ALIVE = 20_000;

export interface LocalBackendClientOptions {
  remoteNodePicker?: boolean;
  operations?: Operations;
}

/**
 * The session token is looked up while the client is being built, so without one this promise
 * rejects before any request is sent.
 */
export async function createLocalBackendClient(
  options: LocalBackendClientOptions = {},
): Promise<OfferedBackend> {
  const fromPhone = options.remoteNodePicker === true;
  // A given set of operations wins even for a phone; the phone's views and its absent members
  // apply all the same.
  const { operations = fromPhone ? PHONE_OPERATIONS : WEB_OPERATIONS } = options;
  const origin = backendOrigin(location.origin, import.meta.env?.VITE_LOCAL_BACKEND_ORIGIN, fromPhone);
  const request = createAuthenticatedRequest(origin);
  const isPageLeaving = watchPageLeaving();
  // This callback must not run before the two variables below are initialised:
  // `invokeRoutedMethod` is hoisted, they are not.
  const changes = createProjectChanges(origin, request.newestToken, (projectId) =>
    invokeRoutedMethod('projectOpen', { projectId }).then((answer) => answer as ProjectSnapshot),
  );
  // Moved by `invokeRoutedMethod` once a project was opened, and read by `onProjectChanged` when
  // its caller names no project.
  let activeProjectId = 'default';
  // Set by `pluginCommitState`, and handed to `draftAsDelta` with each `projectPluginDraftWrite`.
  // It is null until a first commit has succeeded.
  let heldDraft: DezuDezuruDraftBaseline | null = null;

  async function requestLocalBackendJson(sent: LocalBackendRequest): Promise<unknown> {
    const { method, path, timeoutMs = bridgeRequestTimeoutMs(path, method) } = sent;
    // A GET goes out without a body, since fetch refuses one; other methods send at least `{}`.
    const body = method === 'GET' ? undefined : JSON.stringify(sent.body ?? {});
    // `body.length` counts UTF-16 units, each at most three bytes in UTF-8. Fewer than 20,000 of
    // them are under 60,000 bytes, which stays below the 65,536 that browsers allow. A longer body
    // is sent without `keepalive`, because fetch would reject it outright.
    const carried = body !== undefined && {
      headers: { 'Content-Type': 'application/json' },
      body,
      keepalive: isPageLeaving() && body.length < MOST_KEPT_ALIVE,
    };
    return readJsonAnswer(await request.send(path, { method, ...carried }, timeoutMs));
  }

  // The way of all table-driven methods: payload to route, route to request. The active project
  // changes only after the answer has arrived, so a failed opening leaves it as it was.
  async function invokeRoutedMethod(method: string, given?: unknown): Promise<unknown> {
    const payload = objectOf(given);
    const sent = method === 'projectPluginDraftWrite' ? draftAsDelta(payload, heldDraft) : given;
    const answer = await requestLocalBackendJson(routeFor(method, sent, operations));
    if (OPENS_PROJECT.has(method) || (method === 'projectCanvasOpen' && payload.activate === true)) {
      // The project that was asked for goes before the one in the answer. If neither is a string,
      // the active project stays.
      const projectId = payload.projectId ?? (answer as Fields | null)?.projectId;
      if (typeof projectId === 'string') activeProjectId = projectId;
    }
    return answer;
  }

  async function fetchLocalBackendBinary(
    path: string,
    signal?: AbortSignal,
    maxBytes?: number,
  ): Promise<Blob> {
    // The caller's signal and the time-out both end the request, whichever comes first.
    const answer = await request.send(path, { ...(signal && { signal }) }, DEFAULT_HTTP_TIMEOUT_MS);
    if (!answer.ok) throw failure('local_backend_binary_failed', { status: answer.status });
    return readBounded(answer, maxBytes);
  }

  function readFile(payload: Fields, assetId: string): Promise<Blob> {
    const { projectId = 'default', previewOnly, signal, maxBytes } = payload;
    // A `previewOnly` of false or undefined becomes null, so that `queryOf` meets a single form of
    // "not asked for".
    const search = queryOf({ projectId, previewOnly: previewOnly || null });
    // Encoding keeps the id within one path segment: `a/b` becomes `a%2Fb`.
    const path = `/files/id/${encodeURIComponent(assetId)}${search}`;
    return fetchLocalBackendBinary(path, signal as AbortSignal | undefined, maxBytes as number | undefined);
  }

  /** A change that this page made itself is told at once, not only when the socket reports it. */
  const noting = (method: string) => async (payload?: unknown) => {
    const sent = { ...routeFor(method, payload), timeoutMs: PAGE_TIMEOUT_MS };
    const answer = (await requestLocalBackendJson(sent)) as Fields;
    // The project's state may lie under `snapshot` or be the answer itself. Without a document and
    // a whole revision nobody is told, but the caller still gets the answer.
    const snapshot = (answer.snapshot ?? answer) as Fields;
    if (answer.ok && snapshot.document && Number.isInteger(snapshot.revision)) {
      // `tell` compares `projectId`, so the snapshot has to carry one to reach a listener.
      changes.tell({ kind: 'asset.web-page', ...snapshot } as unknown as ProjectNotice);
    }
    return answer;
  };

  // The finalizers pass a path without origin; `request.send` puts the origin in front and adds
  // the token.
  const sendRendered: HttpSender = (url, sent) => request.send(url, sent, DEFAULT_HTTP_TIMEOUT_MS);

  // Order matters: the members written out below replace generated ones of the same name, and the
  // phone's members come last to replace both.
  return Object.freeze({
    runtimeKind: 'web-local-backend',
    projectReadWebFileSupportsAbort: true,
    ...Object.fromEntries(
      Object.keys(operations).map((method) => [
        method,
        (payload?: unknown) =>
          invokeRoutedMethod(method, fromPhone ? withPhoneView(method, payload) : payload),
      ]),
    ),
    // The default is worked out at each call: a listener stays with the project that was active
    // when it subscribed, even if another is opened later.
    onProjectChanged: (listener: Listener, projectId = activeProjectId) =>
      changes.subscribe(listener, projectId),
    projectReadWebFile: (payload: Fields) => readFile(payload, assetIdOfKey(payload)),
    async projectReadAssetBytes(payload: Fields) {
      const blob = await readFile(payload, String(payload.assetId));
      // Checked before the conversion, as base64 takes four characters for every three bytes. An
      // empty file fails as well.
      if (blob.size < 1 || blob.size > MAX_WHOLE_ASSET_BYTES) throw new Error('PROJECT_ASSET_SIZE_INVALID');
      const mimeType = blob.type || 'application/octet-stream';
      return { base64: await toBase64(blob), name: 'source-audio', mimeType, size: blob.size };
    },
    async projectAcquireMediaStream(body: Fields) {
      const request = { method: 'POST', path: MEDIA_STREAM_HANDLES, body } as const;
      const stream = (await requestLocalBackendJson(request)) as Fields;
      // The server answers with a path only; the origin makes it an address that a media element
      // can load.
      return { ...stream, url: origin + String(stream.streamPath) };
    },
    projectReleaseMediaStream: (body: Fields) =>
      requestLocalBackendJson({ method: 'DELETE', path: MEDIA_STREAM_HANDLES, body }),
    enqueueBrowserImport: (body: Fields) =>
      requestLocalBackendJson({ method: 'POST', path: '/api/browser-import/enqueue', body }),
    projectImportWebFiles: (payload: WebFileImport) =>
      importWebFiles(requestLocalBackendJson, payload, fromPhone),
    async pluginCommitState(payload: Fields) {
      const path = '/api/plugins/clip-studio/commit-state';
      const answer = (await requestLocalBackendJson({ method: 'POST', path, body: payload })) as Fields;
      // A refused commit keeps the earlier baseline, so later drafts are still compared with what
      // was last accepted.
      if (answer.ok) heldDraft = committedBaseline(payload, answer);
      return answer;
    },
    modelCatalog: (category?: string, wanted?: Fields) =>
      requestLocalBackendJson({
        method: 'GET',
        path: fromPhone ? nodePickerPath(category) : modelCatalogPath(category, wanted),
      }),
    directorFinalizeRendered: createDirectorRenderedFinalizer(sendRendered),
    clipFinalizeRendered: createClipRenderedFinalizer(sendRendered),
    // Replaces the generated member of the same name, but still sends through its route, then
    // turns `framePath` into a full address.
    async webPagePrepareFrame(payload: Fields) {
      const { framePath } = (await invokeRoutedMethod('webPagePrepareFrame', payload)) as Fields;
      return { url: webPageFrameAddress(String(framePath), origin) };
    },
    webPageCreate: noting('webPageCreate'),
    webPageExtractSelection: noting('webPageExtractSelection'),
    projectFileContentWrite: noting('projectFileContentWrite'),
    ...(fromPhone && phoneMembers(requestLocalBackendJson)),
  }) as unknown as OfferedBackend;
}

/** What the door for phones lets through in a form of its own, and what only they have; the rest is not theirs. */
function phoneMembers(ask: (sent: LocalBackendRequest) => Promise<unknown>) {
  const absent = [
    'webPageCreate',
    'webPageExtractSelection',
    'webPagePrepareFrame',
    'projectFileContentWrite',
  ];
  // The client has these members by now, so leaving them out wouldn't remove them. As undefined
  // they count as not offered, and `wholeBackend` puts a failing call in their place.
  return {
    ...Object.fromEntries([...absent, ...FILM_MEMBERS].map((name) => [name, undefined])),
    remoteDesktopNodeAction: (command: RemoteNodeActionCommand) => remoteDesktopNodeAction(command),
    canvasFocus: (body: Fields) => ask({ method: 'POST', path: '/api/canvas/focus', body }),
    audioVoiceCatalog: ({ modelId }: Fields) =>
      ask({ method: 'GET', path: `/api/media/voices${queryOf({ view: 'node-picker', modelId })}` }),
    voiceLibraryList: () =>
      ask({ method: 'GET', path: `/api/media/voice-library${queryOf({ view: 'node-picker' })}` }),
  };
}

const FILM_MEMBERS = [
  'directorFinalizeRendered',
  'clipFinalizeRendered',
  'pluginCommitState',
  'enqueueBrowserImport',
];

/**
 * The phone's view is spread last and wins over what the caller asked. A method without a view
 * gets its payload back untouched.
 */
function withPhoneView(method: string, payload: unknown): unknown {
  if (!Object.hasOwn(PHONE_VIEWS, method)) return payload;
  const asked = objectOf(payload);
  // A phone is shown what colours and marks make of a picture: without any it is the picture itself.
  const isPlain = method === 'mediaInspect' && !asked.colorSettings && !asked.annotationSettings;
  // A `mediaInspect` with neither setting gets `colorSettings: {}`; one with `annotationSettings`
  // alone is left without it.
  return { ...asked, ...(isPlain && { colorSettings: {} }), ...PHONE_VIEWS[method] };
}

/** Requests with the session token; one that the server no longer knows is looked up again once. */
function createAuthenticatedRequest(origin: string) {
  const bounded = createLocalBackendHttpRequest(origin);
  const look = (): string => {
    const token = readBridgeSessionToken(origin);
    if (!token) throw new Error('local_backend_token_missing');
    return token;
  };
  let current = look();

  function sendWith(
    token: string,
    path: string,
    options: RequestInit,
    timeoutMs?: number,
  ): Promise<Response> {
    // A copy, so that the caller's headers stay unchanged and a second attempt can set another
    // token.
    const headers = new Headers(options.headers);
    headers.set('X-Quillion-Token', token);
    const sent: RequestInit = { ...options, headers, cache: 'no-store' };
    return timeoutMs ? bounded(origin + path, sent, timeoutMs) : serverFetch(origin + path, sent);
  }

  return {
    /** A new socket asks for the session that the page has by now. */
    newestToken: () => readBridgeSessionToken(origin) || current,
    // The same options may be sent twice, so a body must be readable again, as strings and blobs
    // are. Each attempt has its own time-out: with 120 seconds the two may take 240.
    async send(path: string, options: RequestInit, timeoutMs?: number): Promise<Response> {
      const used = current;
      const answer = await sendWith(used, path, options, timeoutMs);
      if (answer.status !== 401) return answer;
      // Two requests may be refused with the same old token. The first renews it; the second finds
      // `current` changed and uses that without another look-up.
      if (current === used) current = look();
      return sendWith(current, path, options, timeoutMs);
    },
  };
}

/** One event socket per project that somebody listens to. */
function createProjectChanges(
  origin: string,
  token: () => string,
  readSnapshot: (projectId: string) => Promise<ProjectSnapshot>,
) {
  const listeners = new Map<Listener, string>();
  const tell = (notice: ProjectNotice): void => {
    // Goes over a copy, so listeners may subscribe or leave while they are being told.
    for (const [listener, projectId] of [...listeners]) if (notice.projectId === projectId) listener(notice);
  };
  const streams = createProjectEventStreams({
    url: `${origin.replace(/^http/, 'ws')}/api/events`,
    authenticate: async () => token(),
    readSnapshot,
    notify: tell,
    shouldNotifyReplay: (event) => event.kind !== 'canvas.focus',
    connected: agentStreamConnectionState.markConnected,
    reconnecting: agentStreamConnectionState.markReconnecting,
  });
  // A phone that wakes up, or is in the network again, doesn't wait for its turn.
  globalThis.window?.addEventListener('online', streams.hurry);
  globalThis.document?.addEventListener(
    'visibilitychange',
    () => document.visibilityState === 'visible' && streams.hurry(),
  );
  return {
    tell,
    subscribe(listener: Listener, projectId: string): () => void {
      // A wrapper of its own, so that one function may follow two projects.
      const own: Listener = (event) => listener(event);
      listeners.set(own, projectId);
      // Each subscription retains the project's stream once, and its returned function releases
      // it.
      const release = streams.retain(projectId);
      return () => {
        listeners.delete(own);
        release();
      };
    },
  };
}

/**
 * Another category is dropped: `video` asks for the picker's list without a category.
 */
function nodePickerPath(category?: string): string {
  const known = category === 'audio-tools' || category === 'image';
  return `/api/models${queryOf({ view: 'node-picker', category: known ? category : undefined })}`;
}

/**
 * Strips only the project: in project `p1` the key `p1:asset:7` gives `asset:7`. A key without
 * that prefix passes as it is.
 */
function assetIdOfKey({ projectId = 'default', assetKey }: Fields): string {
  const key = String(assetKey);
  return key.startsWith(`${projectId}:asset:`) ? key.slice(`${projectId}:`.length) : key;
}

/** Whether the page may be gone at any moment: a request that begins now has to outlive it. */
function watchPageLeaving(): () => boolean {
  let isLeaving = false;
  onPageLeaving(() => {
    isLeaving = true;
    // The page stays after all when it gets to this.
    setTimeout(() => {
      // Runs as a task after the leaving event. Without it, a page that was merely hidden would go
      // on marking its requests as outliving it.
      isLeaving = false;
    });
  });
  return () => isLeaving;
}
