// Streams the events of one project to each client: where the stream stands, what the client missed, then what happens.
import type { IncomingMessage, Server } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import { requireProjectId } from '../config/contracts/identifiers.ts';
import { createJSONDelta } from '../config/contracts/json-delta.ts';
import { isWholeNumber } from '../config/contracts/json-values.ts';
import type { ProjectEvent, ProjectEventBus } from '../local-backend/services/projects/project-event-bus.ts';
import { readTarget } from './request-target.ts';

export interface EventSocketChecks {
  /** The admission of the request by its host and origin. */
  isAllowedOrigin(req: IncomingMessage): boolean;
  validateToken(value: unknown): boolean;
}

interface Subscription {
  projectId: string;
  after: number;
  epoch?: string;
  documentDeltas: boolean;
}

interface Baseline {
  revision: number;
  document: unknown;
}

const TOKEN_PROTOCOL = 'ql-token.';
const MAX_DELTA_BYTES = 65536;

export function attachLocalBackendWebSocket(
  server: Server,
  eventBus: ProjectEventBus,
  checks: EventSocketChecks,
): { close(): void } {
  const sockets = new WebSocketServer({
    noServer: true,
    perMessageDeflate: false,
    handleProtocols: (offered) => [...offered].find((name) => name.startsWith(TOKEN_PROTOCOL)) ?? false,
  });

  server.on('upgrade', (req: IncomingMessage, connection: Duplex, head: Buffer) => {
    const subscription = admit(req, checks);
    // Closed without an answer: the reason is nobody's business.
    if (!subscription) connection.destroy();
    else sockets.handleUpgrade(req, connection, head, (socket) => serve(socket, subscription, eventBus));
  });

  return Object.freeze({
    close() {
      for (const socket of sockets.clients) socket.close(1001, 'server shutdown');
      sockets.close();
    },
  });
}

function admit(req: IncomingMessage, checks: EventSocketChecks): Subscription | undefined {
  const { url, path } = readTarget(req.url);
  if (path !== '/api/events' || !checks.isAllowedOrigin(req) || !checks.validateToken(tokenOf(req))) {
    return undefined;
  }
  const query = url.searchParams;
  try {
    return {
      projectId: requireProjectId(query.get('projectId')),
      after: Math.max(0, Number(query.get('after')) || 0),
      epoch: query.get('epoch') || undefined,
      documentDeltas: query.get('documentDeltas') === '1',
    };
  } catch {
    return undefined;
  }
}

/** A browser can't set headers on a socket and offers its token as a protocol. */
function tokenOf({ headers }: IncomingMessage): unknown {
  const offered = (headers['sec-websocket-protocol'] ?? '').split(',').map((name) => name.trim());
  return (
    headers['x-quillion-token'] ??
    offered.find((name) => name.startsWith(TOKEN_PROTOCOL))?.slice(TOKEN_PROTOCOL.length)
  );
}

/** Nothing can happen between these steps, so that every event after the cursor arrives once, and in order. */
function serve(socket: WebSocket, subscription: Subscription, eventBus: ProjectEventBus): void {
  const { projectId, after, epoch, documentDeltas } = subscription;
  const frameOf = documentDeltas ? createDeltaWriter(eventBus) : eventBus.textOf;
  const send = (event: ProjectEvent) => {
    if (socket.readyState === socket.OPEN) socket.send(frameOf(event));
  };
  const unsubscribe = eventBus.subscribe((event) => {
    if (event.projectId === projectId) send(event);
  });
  socket.on('close', unsubscribe);
  socket.on('error', () => {});

  const { events, ...stand } = eventBus.resume(projectId, after, epoch);
  socket.send(
    JSON.stringify({
      type: 'project.hello',
      projectId,
      epoch: stand.epoch,
      currentSequence: stand.currentSequence,
      resetRequired: stand.resetRequired,
      ...(documentDeltas && { documentDeltas: 1 }),
    }),
  );
  if (!stand.resetRequired) for (const event of events) send(event);
}

/** Sends a document as its difference from the last one sent on the same socket, where that is shorter. */
function createDeltaWriter(eventBus: ProjectEventBus): (event: ProjectEvent) => string {
  let baseline: Baseline | undefined;
  return (event) => {
    const full = eventBus.textOf(event);
    const { revision } = event;
    if (!Object.hasOwn(event, 'document') || !isWholeNumber(revision) || revision < 0) return full;
    const delta = baseline && deltaFrame(event, baseline);
    baseline = { revision, document: event.document };
    return delta !== undefined && Buffer.byteLength(delta) < Buffer.byteLength(full) ? delta : full;
  };
}

function deltaFrame(event: ProjectEvent, baseline: Baseline): string | undefined {
  const { document, ...rest } = event;
  const operations = createJSONDelta(baseline.document, document);
  if (!operations || Buffer.byteLength(JSON.stringify(operations)) > MAX_DELTA_BYTES) return undefined;
  return JSON.stringify({
    ...rest,
    documentDelta: { version: 1, baseRevision: baseline.revision, operations },
  });
}
