// A call that was made before, word for word, may have its answer already. Media are never made twice for one request; a change
// is taken as made only while nothing has changed since, by the agent or by hand.
import type {
  AgentControllerRun,
  ControllerToolResult,
} from '../../../config/contracts/agents/controller-runs.ts';
import { equalJson, isNonBlank, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { type BegunCall, begunCalls } from '../actions/begun-calls.ts';
import { makesMedia } from './evidence/media-delivery.ts';

export interface RepeatedCall {
  readonly method: string;
  readonly params: unknown;
}

const EXPORT = 'project.export';
/** Each run of these may mean something else. */
const NEVER = ['workspace.shell', 'workspace.run_command', EXPORT, 'image.edit'];

const OPEN: readonly unknown[] = [undefined, 'outcome-unknown', 'awaiting-approval'];

/** Something was begun that may have changed things, and nobody knows how it ended. */
export const hasOpenCall = (
  { events }: Pick<AgentControllerRun, 'events'>,
  isRead: (method: string) => boolean,
): boolean => begunCalls(events).some(({ method, heard }) => !isRead(method) && OPEN.includes(heard?.status));

/** What has changed things, in the order in which it was begun. */
const writes = ({ events }: AgentControllerRun, isRead: (method: string) => boolean) =>
  begunCalls(events).filter(({ method, heard }) => heard?.status === 'succeeded' && !isRead(method));

export const isAlike = (call: BegunCall, { method, params }: RepeatedCall): boolean =>
  call.method === method && equalJson(call.params, params);

const KEPT: readonly unknown[] = ['outcome-unknown', 'recoverable-output', 'submitted'];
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

/** Also when it reads as failed: what was made may only not have been fetched yet. */
const isStillOpen = (heard: ControllerToolResult | undefined): boolean =>
  heard?.status === 'outcome-unknown' ||
  (heard?.status === 'failed' && KEPT.includes(objectOf(heard.data).status));

/** What may have cost money isn't made again by the same request. */
export function refusedRepeat(
  { events }: Pick<AgentControllerRun, 'events'>,
  { method, params }: RepeatedCall,
): typeof MAY_BE_ORDERED | undefined {
  if (!makesMedia(method) || objectOf(params).validateOnly === true) return undefined;
  const isOpen = begunCalls(events).some(
    (call) =>
      call.method === method &&
      isStillOpen(call.heard) &&
      mayBeSameOrder(method, objectOf(call.params), objectOf(params)),
  );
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
  const isOfEarlierRound = (made: BegunCall) => made.sequence <= roundStartSequence && isAlike(made, call);
  const made = writes(run, isRead);
  const found = makesMedia(call.method) ? made.find(isOfEarlierRound) : made.slice(-1).find(isOfEarlierRound);
  return found?.heard;
}

/** The film that was exported last, if nothing was written since. */
async function settledProjectExport(
  run: AgentControllerRun,
  call: RepeatedCall,
  isRead: (method: string) => boolean,
  isUnchangedSince: (ledgerId: number) => Promise<boolean>,
): Promise<ControllerToolResult | undefined> {
  const last = call.method === EXPORT ? writes(run, isRead).at(-1) : undefined;
  if (!last || !isAlike(last, call)) return undefined;
  const ledgerId = Number(objectOf(last.heard?.data).ledgerId);
  return (await isUnchangedSince(ledgerId)) ? last.heard : undefined;
}

export const reusableSettledTool = async (
  run: AgentControllerRun,
  call: RepeatedCall,
  isRead: (method: string) => boolean,
  isUnchangedSince: (ledgerId: number) => Promise<boolean>,
): Promise<ControllerToolResult | undefined> =>
  (await settledProjectExport(run, call, isRead, isUnchangedSince)) ??
  goalRoundSettledResult(run, call, isRead);
