// Media of services that cost money. Where its user has asked for some in his own words, a request may order a few of them by itself;
// about each further one he decides, or about all that are still to come. What his window had ordered before it closed stands in the
// record of the request, and counts, too.
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import type { Led, WishedMedia } from '../intent/wished-media.ts';
import type { PaidOrder } from '../methods/agent-method.ts';
import type { ApprovalGrants } from './approval-grants.ts';
import { type BegunCall, begunCalls } from './begun-calls.ts';

interface JudgedOrder extends PaidOrder {
  /** A medium of its user goes along. */
  readonly isOwnSent?: boolean;
}

export interface AskedOrder extends JudgedOrder {
  /** How many the request has ordered already. */
  readonly ordered: number;
  /** Others may have asked for it. */
  readonly isLed: boolean;
}

export interface PaidOrders {
  /** Nothing where its user needn't be asked. The call itself has begun, and is in the record. */
  toAsk(
    order: PaidOrder | undefined,
    run: AgentControllerRun | undefined,
    led: Led | undefined,
  ): AskedOrder | undefined;
  /** He has said yes to one. */
  noteAgreed(order: PaidOrder): void;
  /** Who allows all that are still to come means those like the one that he is asked about. */
  grantsOf(order: AskedOrder): Pick<ApprovalGrants, 'isGrantable' | 'grant'>;
}

const UNASKED = 4;
const NEVER_SENT: readonly unknown[] = [undefined, 'preparation'];

/** Also what has failed on its way back. */
function wasOrdered(
  { callId, paidTo, heard }: BegunCall,
  index: number,
  calls: readonly BegunCall[],
): boolean {
  if (paidTo === undefined) return false;
  // It was asked about when its window closed, and is made anew.
  if (!heard) return !calls.slice(index + 1).some((later) => later.callId === callId);
  if (heard.status === 'failed') return !NEVER_SENT.includes(objectOf(heard.data).status);
  return heard.status === 'succeeded' || heard.status === 'outcome-unknown';
}

/**
 * A film costs as much as many pictures, and so does a giant one; another service is another one that is paid, and another model may be
 * dearer. Whoever allows a giant one allows others, too.
 */
const covers = (order: JudgedOrder) => (allowed: JudgedOrder) =>
  (['kind', 'service', 'modelId'] as const).every((name) => order[name] === allowed[name]) &&
  (['isAlwaysAsked', 'isLarge', 'isOwnSent'] as const).every((name) => !order[name] || allowed[name]);

/** What was ordered for the request was never its user's own. A picture that was only cut here is. */
function sendsOwn({ sent = [] }: PaidOrder, { events }: AgentControllerRun): boolean {
  const ordered = begunCalls(events).filter(({ paidTo }) => paidTo !== undefined);
  const made = ordered.map(({ heard }) => objectOf(heard?.data).assetId);
  return sent.some(({ assetId }) => !made.includes(assetId));
}

/** Who has asked for three pictures means those by "all", and not the fifty that a page wants. */
const isMeant = (ordered: number, led: Led | undefined, { upTo }: { readonly upTo: number }): boolean =>
  led !== 'by words' || ordered < upTo;

export function createPaidOrders(wished: WishedMedia): PaidOrders {
  const allowed: (JudgedOrder & { readonly upTo: number })[] = [];
  let madePerhapsFree = 0;

  /** Where others may have told its model what to do, it could go on for as long as it likes: its user decides about each, or about all that are still to come. */
  function toAskPerhapsFree(order: PaidOrder, led: Led | undefined): AskedOrder | undefined {
    if (led !== 'by words') return undefined;
    const ordered = madePerhapsFree;
    madePerhapsFree += 1;
    const isWished = ordered < Math.min(UNASKED, wished.most(order.kind, 'by pictures'));
    const isAllowed = allowed.some((each) => covers(order)(each) && isMeant(ordered, led, each));
    return isWished || isAllowed ? undefined : { ...order, ordered, isLed: true };
  }

  return Object.freeze({
    toAsk(order: PaidOrder | undefined, run: AgentControllerRun | undefined, led?: Led) {
      if (order?.mayBeFree) return toAskPerhapsFree(order, led);
      if (!order || !run) return undefined;
      const isOwnSent = sendsOwn(order, run);
      const ordered = begunCalls(run.events).filter(wasOrdered).length - 1;
      // Others may have asked for it, and who has only read words has agreed to no picture of his.
      const isCovered = covers({ ...order, isOwnSent: isOwnSent && led !== undefined });
      if (allowed.some((each) => isCovered(each) && isMeant(ordered, led, each))) return undefined;
      // He has asked for a picture, and not for a service that gets his words and pictures for it, nor for a giant one.
      const isWished =
        ordered < wished.most(order.kind, led) && !(led && (order.isOtherModel || order.isLarge));
      // A film costs as much as many pictures: its user decides about each, also about one that a tool makes of another.
      const isAsked = ordered >= UNASKED || order.kind === 'video' || order.isAlwaysAsked || !isWished;
      if (!isAsked) wished.noteMade(order.kind);
      return isAsked ? { ...order, isOwnSent, ordered, isLed: led !== undefined && !isWished } : undefined;
    },
    noteAgreed: ({ kind }: PaidOrder) => wished.noteMade(kind),
    grantsOf: (order: AskedOrder) => ({
      isGrantable: () => true,
      grant: () => void allowed.push({ ...order, upTo: order.ordered + wished.all }),
    }),
  });
}
