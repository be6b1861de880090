// Streams the events of one project to each client: where the stream stands, what the client missed, then what happens.
import type { IncomingMessage, Server } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import { HOLD_PARAMETER, HOLDER_PARAMETER } from '../config/contracts/agents/conversation-holds.ts';
import { requireProjectId } from '../config/contracts/identifiers.ts';
import { isWholeNumber } from '../config/contracts/json-values.ts';
import { createJSONDelta } from '../config/contracts/transfer/json-delta.ts';
import type { ProjectEvent, ProjectEventBus } from '../local-backend/services/projects/project-event-bus.ts';
import { type ConversationHold, createConversationHolds } from './conversation-holds.ts';
import { bytesOfJson } from './json-answer.ts';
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
  /** The conversation that the client works on; it wants no events then. */
  hold?: ConversationHold | undefined;
}

export const TOKEN_PROTOCOL = 'ql-token.';
const MAX_DELTA_BYTES = 65536;
/** More than the largest canvas takes, so that a slow client gets any one whole. */
const MAX_UNSENT_BYTES = 64 * 1024 * 1024;

export function attachLocalBackendWebSocket(
  server: Server,
  eventBus: ProjectEventBus,
  checks: EventSocketChecks,
): { close(): void } {
  const sockets = new WebSocketServer({
    noServer: true,
    perMessageDeflate: false,
    handleProtocols: tokenProtocolOf,
  });

  const frames = createEventFrames(eventBus);
  const holdConversation = createConversationHolds();

  server.on('upgrade', (req: IncomingMessage, connection: Duplex, head: Buffer) => {
    const subscription = admit(req, checks);
    // Closed without an answer: the reason is nobody's business.
    if (!subscription) connection.destroy();
    else {
      const { hold } = subscription;
      sockets.handleUpgrade(req, connection, head, (socket) =>
        hold ? holdConversation(hold, socket) : serve(socket, subscription, eventBus, frames),
      );
    }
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
    const projectId = requireProjectId(query.get('projectId'));
    const conversationId = query.get(HOLD_PARAMETER);
    const holder = query.get(HOLDER_PARAMETER) ?? '';
    return {
      projectId,
      after: Math.max(0, Number(query.get('after')) || 0),
      epoch: query.get('epoch') || undefined,
      documentDeltas: query.get('documentDeltas') === '1',
      hold: conversationId ? { projectId, conversationId, holder } : undefined,
    };
  } catch {
    return undefined;
  }
}

/** A browser can't set headers on a socket and offers its token as a protocol. */
export function tokenOf({ headers }: IncomingMessage): unknown {
  const offered = (headers['sec-websocket-protocol'] ?? '').split(',').map((name) => name.trim());
  return (
    headers['x-quillion-token'] ??
    offered.find((name) => name.startsWith(TOKEN_PROTOCOL))?.slice(TOKEN_PROTOCOL.length)
  );
}

/** The server has to name one of those that were offered. */
export const tokenProtocolOf = (offered: ReadonlySet<string>): string | false =>
  [...offered].find((name) => name.startsWith(TOKEN_PROTOCOL)) ?? false;

/** Nothing can happen between these steps, so that every event after the cursor arrives once, and in order. */
function serve(
  socket: WebSocket,
  subscription: Subscription,
  eventBus: ProjectEventBus,
  frames: EventFrames,
): void {
  const { projectId, after, epoch, documentDeltas } = subscription;
  let baseline: ProjectEvent | undefined;
  const frameOf = (event: ProjectEvent) => {
    const frame = documentDeltas ? frames.since(baseline, event) : frames.whole(event);
    if (carriesDocument(event)) baseline = event;
    return frame;
  };
  const send = (frame: Buffer) => {
    if (socket.readyState !== socket.OPEN) return;
    // Whoever doesn't read must not fill this process's memory. Coming back, the client catches up.
    if (socket.bufferedAmount > MAX_UNSENT_BYTES) socket.terminate();
    else socket.send(frame, { binary: false });
  };
  const unsubscribe = eventBus.subscribe((event) => {
    if (event.projectId === projectId && socket.readyState === socket.OPEN) send(frameOf(event));
  });
  socket.on('close', unsubscribe);
  socket.on('error', () => {});

  const { events, ...stand } = eventBus.resume(projectId, after, epoch);
  const missed = stand.resetRequired ? [] : events.map(frameOf);
  // A client that would have to fetch more than may wait for it reads the project anew: that is one canvas.
  const isTooMuch = missed.reduce((sum, { length }) => sum + length, 0) > MAX_UNSENT_BYTES;
  if (isTooMuch) baseline = undefined;
  const hello = {
    type: 'project.hello',
    projectId,
    epoch: stand.epoch,
    currentSequence: stand.currentSequence,
    resetRequired: stand.resetRequired || isTooMuch,
    ...(documentDeltas && { documentDeltas: 1 }),
  };
  for (const frame of [Buffer.from(JSON.stringify(hello)), ...(isTooMuch ? [] : missed)]) send(frame);
}

interface EventFrames {
  whole(event: ProjectEvent): Buffer;
  /** With the document as its difference from the one that an earlier event brought, where that is shorter. */
  since(baseline: ProjectEvent | undefined, event: ProjectEvent): Buffer;
}

/** Writes out each event once, however many listen: nearly all of them got the same one before it. */
function createEventFrames(eventBus: ProjectEventBus): EventFrames {
  const wholes = new WeakMap<ProjectEvent, Buffer>();
  const differences = new WeakMap<ProjectEvent, Map<number, Buffer>>();

  const whole = (event: ProjectEvent) => {
    let frame = wholes.get(event);
    if (!frame) {
      frame = Buffer.concat(eventBus.textsOf(event).map(bytesOfJson));
      wholes.set(event, frame);
    }
    return frame;
  };

  return {
    whole,
    since(baseline, event) {
      if (!baseline || !carriesDocument(event)) return whole(event);
      const known = differences.get(event) ?? new Map<number, Buffer>();
      differences.set(event, known);
      let frame = known.get(baseline.sequence);
      if (!frame) {
        const delta = deltaFrame(event, baseline);
        frame = delta && delta.length < whole(event).length ? delta : whole(event);
        known.set(baseline.sequence, frame);
      }
      return frame;
    },
  };
}

function carriesDocument(event: ProjectEvent): boolean {
  return Object.hasOwn(event, 'document') && isWholeNumber(event.revision) && event.revision >= 0;
}

function deltaFrame(event: ProjectEvent, baseline: ProjectEvent): Buffer | undefined {
  const { document, ...rest } = event;
  const operations = createJSONDelta(baseline.document, document);
  if (!operations || Buffer.byteLength(JSON.stringify(operations)) > MAX_DELTA_BYTES) return undefined;
  const documentDelta = { version: 1, baseRevision: baseline.revision, operations };
  return Buffer.from(JSON.stringify({ ...rest, documentDelta }));
}
