// The desktop's side of a paired phone: the door for it is opened and closed here, what it wants done is handed to a window,
// and what the desktop host has written is told to all who follow a project through this server.
import type { IncomingMessage } from 'node:http';
import { refusal } from '../../config/contracts/failure.ts';
import { PROJECT_ID } from '../../config/contracts/identifiers.ts';
import { isCount, type JsonObject, objectOf, textOf } from '../../config/contracts/json-values.ts';
import { REMOTE_AUDIO_PAYLOAD_LIMIT } from '../../config/contracts/remote/remote-node-actions.ts';
import type { ProjectEventBus } from '../../local-backend/services/projects/project-event-bus.ts';
import { json } from '../json-answer.ts';
import { readBody } from '../read-body.ts';
import type { PairingOptions, RemoteMobileLifecycle } from '../remote-mobile/lifecycle.ts';
import { createRemoteNodeJobs } from '../remote-mobile/node-jobs.ts';
import type { BridgeRequest } from '../request-target.ts';

/**
 * Ask `claims` first: `answer` looks the handler up again and counts on finding one.
 */
export interface RemoteMobileController {
  claims(method: string, path: string): boolean;
  answer(request: BridgeRequest): Promise<void>;
}

/**
 * What a handler returns becomes the body of a 200, unless it has already written to `res` itself.
 * What it throws becomes a 400.
 */
type Answer = (request: BridgeRequest) => Promise<unknown> | unknown;

/**
 * The limit, 262,144 bytes, for bodies read without a limit of their own. Submitted jobs and their
 * receipts pass `REMOTE_AUDIO_PAYLOAD_LIMIT` instead.
 */
const SMALL_BODY_BYTES = 256 * 1024;
const FOLDER = '/api/remote-mobile/';

export function createRemoteMobileHttpController(
  eventBus: Pick<ProjectEventBus, 'publish'>,
  lifecycle: RemoteMobileLifecycle,
): RemoteMobileController {
  const jobs = createRemoteNodeJobs(eventBus);

  // A key is the method, a space and the path after `FOLDER`, so POST /api/remote-mobile/stop
  // finds 'POST stop'. A new route needs nothing but an entry here, as `claims` reads the same
  // table.
  const answers: Readonly<Record<string, Answer>> = {
    'GET status': () => lifecycle.status(),
    'POST open-pairing': async ({ req }) =>
      lifecycle.openPairing(pairingOptions(await bodyOf(req), req.headers.origin)),
    'POST close-pairing': () => lifecycle.closePairing(),
    'POST stop': () => lifecycle.stop(),
    // `noticeOf` has checked the project and the revision; the canvas is checked here, before
    // anything is published. A missing or empty `kind` falls back to the general event name.
    async 'POST canvas-changed'({ req }) {
      const { projectId, canvasId, revision, kind } = await noticeOf(req);
      if (!isId(canvasId)) throw new Error('invalid_project_change');
      // The event brings no document: who shows that canvas reads it, and the window that wrote it has it.
      eventBus.publish(projectId, textOf(kind) || 'desktop.canvas-changed', { canvasId, revision });
      return { ok: true };
    },
    async 'POST conversation-changed'({ req }) {
      // The notice is read and checked even when no phone is served, so a malformed one gets a 400
      // either way.
      const { projectId, revision } = await noticeOf(req);
      // Only a phone reads conversations while they are written elsewhere.
      if (lifecycle.isRunning()) {
        eventBus.publish(projectId, 'agent-conversation', { revision, conversationBodyChanged: true });
      }
      return { ok: true };
    },
    // Takes the job and answers 202 at once with its id, under which 'GET node-action-result' is
    // asked for the outcome. Since the answer is already written, nothing is returned.
    async 'POST regenerate-node'({ req, res }) {
      const requestId = jobs.submit(await bodyOf(req, REMOTE_AUDIO_PAYLOAD_LIMIT));
      json(res, 202, { ok: true, requestId });
    },
    'GET node-action-result'({ res, url }) {
      const view = jobs.read(url.searchParams.get('id') ?? '');
      // `ok` is taken out of the refusal because this body reports through `status`, as in {
      // status: 'failed', ... }.
      const { ok: _, ...gone } = refusal('remote_action_record_gone');
      // The same address answers differently as the job moves on, so a cached answer would hide
      // its later state.
      res.setHeader('Cache-Control', 'no-store');
      json(res, view ? 200 : 404, view ?? { status: 'failed', ...gone });
    },
    'DELETE node-action-result'({ url }) {
      jobs.forget(url.searchParams.get('id') ?? '');
      return { ok: true };
    },
    'GET node-action-host': () => ({ ids: jobs.pending() }),
    // One route serves both steps of the window's work: without `receipt` it claims the job, with
    // it the job is completed under `lease`. A `receipt` of null counts as present, since the test
    // is for undefined.
    async 'POST node-action-host'({ req }) {
      const { id, lease, receipt } = await bodyOf(req, REMOTE_AUDIO_PAYLOAD_LIMIT);
      return receipt === undefined ? { job: jobs.claim(id) } : { ok: jobs.complete(id, lease, receipt) };
    },
  };
  // The rest of the path must match exactly: a trailing slash or a further segment finds nothing.
  // A path outside the folder gives the empty name, which is no key.
  const answerFor = (method: string, path: string): Answer | undefined => {
    const name = path.startsWith(FOLDER) ? `${method} ${path.slice(FOLDER.length)}` : '';
    return Object.hasOwn(answers, name) ? answers[name] : undefined;
  };

  return Object.freeze({
    claims: (method, path) => answerFor(method, path) !== undefined,
    async answer(request) {
      const { res, method, path } = request;
      try {
        // The await belongs inside the try: without it, a handler's rejected promise would pass by
        // the catch.
        const answer = await answerFor(method, path)!(request);
        // A handler that has answered for itself, such as the one with 202, must not be answered a
        // second time.
        if (!res.headersSent) json(res, 200, answer);
      } catch (error) {
        json(res, 400, refusal(error));
      }
    },
  } satisfies RemoteMobileController);
}

/**
 * An empty body counts as {}, so a POST without one is accepted. Text that isn't JSON throws, as
 * does whatever `readBody` refuses, and ends as a 400.
 */
async function bodyOf(req: IncomingMessage, maxBytes = SMALL_BODY_BYTES): Promise<JsonObject> {
  return objectOf(JSON.parse((await readBody(req, maxBytes)) || '{}'));
}

/**
 * Both change notices come through here. `projectId` is set again after the spread so that the
 * result carries its checked type, string.
 */
async function noticeOf(req: IncomingMessage): Promise<JsonObject & { projectId: string }> {
  const notice = await bodyOf(req);
  const { projectId, revision } = notice;
  if (!isId(projectId) || !isCount(revision)) throw new Error('invalid_project_change');
  return { ...notice, projectId };
}

/** An absent member leaves what is stored. */
function pairingOptions(body: JsonObject, origin: string | undefined): PairingOptions {
  // `rotateToken` must be true itself; 'true' or 1 count as false. Without a `uiOriginHint` the
  // request's Origin header stands in. An `overlayOrigin` of blanks is passed on as '', which
  // differs from leaving it out.
  const { rotateToken, route, uiOriginHint, overlayOrigin, natpierceDirectory } = body;
  return {
    rotateToken: rotateToken === true,
    // The lifecycle refuses what is none.
    ...(route !== undefined && { route: route as PairingOptions['route'] }),
    uiOriginHint: typeof uiOriginHint === 'string' ? uiOriginHint : origin,
    ...(typeof overlayOrigin === 'string' && { overlayOrigin: overlayOrigin.trim() }),
    ...(typeof natpierceDirectory === 'string' && { natpierceDirectory }),
  };
}

/**
 * Canvas ids are held to the same pattern as project ids.
 */
const isId = (value: unknown): value is string => typeof value === 'string' && PROJECT_ID.test(value);
