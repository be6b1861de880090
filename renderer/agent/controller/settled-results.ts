// A call that was made before, word for word, may have its answer already. Media are never made twice for one request; a change
// is taken as made only while nothing has changed since, by the agent or by hand.
import type {
  AgentControllerRun,
  ControllerToolResult,
} from '../../../config/contracts/agents/controller-runs.ts';
import { equalJson, isNonBlank, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { makesMedia } from './evidence/media-delivery.ts';

export interface RepeatedCall {
  readonly method: string;
  readonly params: unknown;
}

const EXPORT = 'project.export';
/** Each run of these may mean something else. */
const NEVER = ['workspace.shell', 'workspace.run_command', EXPORT, 'image.edit'];

const OUTCOMES = ['tool.result', 'tool.approval.resolved', 'tool.approval.reconciled'];
const SETTLED: readonly unknown[] = [
  'succeeded',
  'failed',
  'cancelled',
  'invalidated',
  'rejected',
  'not-executed',
];

/** Something was begun that may have changed things, and nobody knows how it ended. */
export const hasOpenCall = ({ events }: AgentControllerRun, isRead: (method: string) => boolean): boolean => {
  const settled = new Set(
    events.flatMap(({ type, detail }) =>
      OUTCOMES.includes(type) && SETTLED.includes(detail?.status) ? [detail?.callId] : [],
    ),
  );
  return events.some(
    ({ type, detail }) =>
      type === 'tool.started' && !isRead(String(detail?.method)) && !settled.has(detail?.callId),
  );
};

const succeeded = ({ toolResults = [] }: AgentControllerRun, isRead: (method: string) => boolean) =>
  toolResults.filter(({ method, status }) => status === 'succeeded' && !isRead(method));

function callsAlike({ events }: AgentControllerRun, { method, params }: RepeatedCall, before: number) {
  return events
    .filter(
      ({ type, sequence, detail }) =>
        type === 'tool.started' &&
        sequence <= before &&
        detail?.method === method &&
        equalJson(detail.params, params),
    )
    .map(({ detail }) => detail?.callId);
}

const MAY_BE_ORDERED = {
  code: 'AGENT_MEDIA_OUTCOME_UNKNOWN',
  message:
    'This was called before, and nobody knows how that ended: it may have been ordered and paid for. Other words for it make no other order. Read its card. While nothing is there, tell the user, and leave it to him to ask for it anew.',
};

/**
 * Whether a call may mean what an earlier one has ordered. Whoever words it anew still means the same card, or a new one. Of a
 * film its user is asked anyway, so there only the very same counts.
 */
function mayBeSameOrder(method: string, earlier: JsonObject, now: JsonObject): boolean {
  if (method === 'video.generate') return equalJson(earlier, now);
  const areKnown = [earlier, now].every(({ sourceNodeId }) => isNonBlank(sourceNodeId));
  if (areKnown && earlier.sourceNodeId !== now.sourceNodeId) return false;
  return method.endsWith('.generate') || earlier.actionId === now.actionId;
}

/** What may have cost money isn't made again by the same request. */
export function refusedRepeat(
  { events, toolResults = [] }: AgentControllerRun,
  { method, params }: RepeatedCall,
): typeof MAY_BE_ORDERED | undefined {
  if (!makesMedia(method) || objectOf(params).validateOnly === true) return undefined;
  const isOpen = toolResults.some(({ callId, status }, at) => {
    const isLast = !toolResults.slice(at + 1).some((later) => later.callId === callId);
    const asked = events.findLast(
      ({ type, detail }) => type === 'tool.started' && detail?.callId === callId && detail?.method === method,
    );
    return (
      isLast &&
      status === 'outcome-unknown' &&
      asked !== undefined &&
      mayBeSameOrder(method, objectOf(asked.detail?.params), objectOf(params))
    );
  });
  return isOpen ? MAY_BE_ORDERED : undefined;
}

/** From the second round of a goal on: what an earlier round has done. */
function goalRoundSettledResult(
  run: AgentControllerRun,
  call: RepeatedCall,
  isRead: (method: string) => boolean,
): ControllerToolResult | undefined {
  const { round = 1, roundStartSequence = 0 } = run.goalLoop ?? {};
  if (round < 2 || isRead(call.method) || NEVER.includes(call.method)) return undefined;
  const alike = callsAlike(run, call, roundStartSequence);
  const writes = succeeded(run, isRead);
  if (makesMedia(call.method)) return writes.find(({ callId }) => alike.includes(callId));
  const last = writes.at(-1);
  return last && alike.includes(last.callId) ? last : undefined;
}

/** The film that was exported last, if nothing was written since. */
async function settledProjectExport(
  run: AgentControllerRun,
  call: RepeatedCall,
  isRead: (method: string) => boolean,
  isUnchangedSince: (ledgerId: number) => Promise<boolean>,
): Promise<ControllerToolResult | undefined> {
  const last = call.method === EXPORT ? succeeded(run, isRead).at(-1) : undefined;
  if (last?.method !== EXPORT || !callsAlike(run, call, run.sequence).includes(last.callId)) return undefined;
  const ledgerId = Number(objectOf(last.data).ledgerId);
  return (await isUnchangedSince(ledgerId)) ? last : undefined;
}

export const reusableSettledTool = async (
  run: AgentControllerRun,
  call: RepeatedCall,
  isRead: (method: string) => boolean,
  isUnchangedSince: (ledgerId: number) => Promise<boolean>,
): Promise<ControllerToolResult | undefined> =>
  (await settledProjectExport(run, call, isRead, isUnchangedSince)) ??
  goalRoundSettledResult(run, call, isRead);
