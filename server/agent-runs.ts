// The routes of an agent's turns: a request in, one answer or a stream of events out, and exactly one end.

import type { IncomingMessage, ServerResponse } from 'node:http';
import type { AgentRunRequest } from '../config/contracts/agents/run-request.ts';
import type {
  AgentRunStreamEvents,
  Emit,
  ProviderFailureReceipt,
} from '../config/contracts/agents/turn-events.ts';
import { failureOf, messageOf, refusal } from '../config/contracts/failure.ts';
import { objectOf, textOf } from '../config/contracts/json-values.ts';
import { providerFailureReceipt } from '../local-backend/agents/drivers/provider-failures.ts';
import { type AgentRuns, agentRunRequest } from '../local-backend/agents/turns/agent-runs.ts';
import { SERVER_ENDS } from '../local-backend/agents/turns/run-registry.ts';
import { json } from './json-answer.ts';
import { readBody } from './read-body.ts';
import { phoneOf } from './remote-mobile/phone-mark.ts';

type Answer = (req: IncomingMessage, res: ServerResponse, runs: AgentRuns) => Promise<void>;

const EVENT_STREAM = {
  'Content-Type': 'text/event-stream; charset=utf-8',
  'Cache-Control': 'no-cache',
  Connection: 'keep-alive',
};
/** Whoever comes too early may try again. */
const STATUSES: Readonly<Record<string, number>> = {
  REQUEST_BODY_TOO_LARGE: 413,
  AGENT_PROVIDER_CONVERSATION_BUSY: 409,
  AGENT_PROVIDER_CONVERSATION_CONFLICT: 409,
  AGENT_PROVIDER_REQUEST_BUSY: 409,
};

const COMPACTION_STATUSES: Readonly<Record<string, number>> = {
  AGENT_CONTEXT_HOST_MANAGED: 409,
  AGENT_CONTEXT_MISSING: 404,
  AGENT_PROVIDER_CONVERSATION_BUSY: 409,
};

export const AGENT_RUN_ROUTES: Readonly<Record<string, Answer>> = Object.freeze({
  '/agent/run': (req, res, runs) =>
    answerRun(req, res, runs, async (request, turn) => {
      const { text, provider, conversationId, toolCalls } = await runs.run(request, turn);
      const { requestId, profileId = 'media-agent' } = request;
      const answer = { ok: true, requestId, profileId, text, provider, conversationId, toolCalls };
      if (!res.destroyed) json(res, 200, answer);
    }),
  '/agent/run-stream': (req, res, runs) => {
    const carryOut: CarryOut = async (request, turn) => {
      const emit = writerOf(res);
      await runs.stream(request, turn, emit);
      emit('done', { requestId: turn.requestId, provider: request.provider });
    };
    // The provider's own status shows until the stream is open.
    return answerRun(req, res, runs, carryOut, ({ httpStatus }) => httpStatus);
  },
  '/agent/cancel': async (req, res, runs) => {
    const requestId = textOf((await bodyOf(req)).requestId);
    const cancelled = runs.cancel(requestId);
    json(res, 200, { ok: true, requestId, cancelled, ...(!cancelled && { alreadySettled: true }) });
  },
  '/agent/forget': async (req, res, runs) => {
    const { threadKey, projectId } = await bodyOf(req);
    await runs.forget({ threadKey: textOf(threadKey), projectId: textOf(projectId) });
    json(res, 200, { ok: true });
  },
  '/agent/context-usage': async (req, res, runs) => {
    try {
      json(res, 200, { ok: true, ...(await runs.contextUsage(await bodyOf(req))) });
    } catch (error) {
      json(res, 400, refusal(error));
    }
  },
  '/agent/compact': async (req, res, runs) => {
    try {
      json(res, 200, { ok: true, ...(await runs.compactContext(await bodyOf(req))) });
    } catch (error) {
      const { code } = failureOf(error);
      const isBusy = code === 'AGENT_PROVIDER_CONVERSATION_BUSY';
      const answer = refusal(isBusy ? 'AGENT_CONTEXT_BUSY' : error);
      json(res, COMPACTION_STATUSES[code] ?? 400, { ...answer, ...(isBusy && { code }) });
    }
  },
  '/agent/tool-result': async (req, res, runs) => {
    const result = await bodyOf(req).catch((error: unknown) => error as Error);
    if (result instanceof Error) json(res, 400, refusal(result));
    else if (runs.settleToolCall(result)) json(res, 200, { ok: true });
    else json(res, 404, refusal('AGENT_TOOL_CALL_ENDED'));
  },
});

const bodyOf = async (req: IncomingMessage) => objectOf(JSON.parse(await readBody(req)));

type Work = Parameters<AgentRuns['start']>[1];
type CarryOut = (request: AgentRunRequest, turn: Parameters<Work>[0]) => Promise<void>;

async function answerRun(
  req: IncomingMessage,
  res: ServerResponse,
  runs: AgentRuns,
  carryOut: CarryOut,
  statusOf: (receipt: ProviderFailureReceipt) => number | undefined = () => undefined,
): Promise<void> {
  let request: (AgentRunRequest & { requestId: string }) | undefined;
  try {
    const asked = agentRunRequest(await bodyOf(req), phoneOf(req) !== undefined);
    request = asked;
    await runs.start(asked.requestId, (turn) => {
      // Whoever leaves has lost interest: nothing goes on without him.
      res.once('close', () => turn.end('AGENT_PROVIDER_CANCELLED'));
      if (res.destroyed) turn.end('AGENT_PROVIDER_CANCELLED');
      return carryOut(asked, turn);
    });
  } catch (error) {
    answerFailure(res, error, statusOf, request);
  }
}

function answerFailure(
  res: ServerResponse,
  error: unknown,
  statusOf: (receipt: ProviderFailureReceipt) => number | undefined,
  request?: AgentRunRequest,
): void {
  if (res.destroyed || res.writableEnded) return;
  const { requestId = '', provider = '' } = request ?? {};
  const { code } = failureOf(error);
  // As after a crash: whoever waits for the answer goes on with the next server.
  if (code === SERVER_ENDS) return void res.destroy();
  const receipt = providerFailureReceipt(error, messageOf(error), requestId);
  if (res.headersSent) {
    const emit = writerOf(res);
    if (code === 'AGENT_PROVIDER_CANCELLED') emit('cancelled', { requestId, provider });
    else emit('error', receipt);
    return;
  }
  json(res, STATUSES[code] ?? statusOf(receipt) ?? 502, { ok: false, ...receipt });
}

const CLOSING_EVENTS = ['done', 'cancelled', 'error'];

/** The stream opens with its first event; until then a failure has a status of its own. The first closing event ends it. */
function writerOf(res: ServerResponse): Emit {
  return <Name extends keyof AgentRunStreamEvents>(event: Name, data: AgentRunStreamEvents[Name]) => {
    if (res.destroyed || res.writableEnded) return;
    if (!res.headersSent) res.writeHead(200, EVENT_STREAM);
    // What is told at once leaves at once: one by one, short pieces cost more than what they say.
    if (res.writableCorked === 0) {
      res.cork();
      setImmediate(() => res.uncork());
    }
    res.write(`event: ${event}\ndata: ${JSON.stringify(data)}\n\n`);
    if (CLOSING_EVENTS.includes(event)) res.end();
  };
}
