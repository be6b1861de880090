// How long people wait for the first word. Measured only where somebody has asked for it.
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';

export interface SendTimingRecord {
  readonly requestId: string;
  readonly provider: string;
  readonly model?: string;
  /**
   * In the time of `now()`; the marks and `durationMs` are counted from here.
   */
  readonly originMs: number;
  readonly marks: Record<string, number>;
  settled: boolean;
  durationMs?: number;
  /**
   * Both ids come later through `bindSendTimingTurn`; until then the record is found by
   * `requestId` alone.
   */
  controllerRequestId?: string;
  providerTurnId?: string;
}

export interface SendTimingHandle {
  readonly requestId: string;
  readonly enabled: boolean;
  mark(name: string): void;
  settle(): void;
}

export interface SendTimingPage {
  isEnabled(): boolean;
  now(): number;
  /** Absent where nothing is drawn. */
  nextFrame?: (work: () => void) => unknown;
}

const MAX_RECORDS = 50;
const TEXT = 'first-visible-text';
const FRAME = 'first-visible-frame';

export function createSendTiming({ isEnabled, now, nextFrame }: SendTimingPage) {
  const records: SendTimingRecord[] = [];
  const awaitingFrame = new WeakSet<SendTimingRecord>();
  // Clamped at 0, so a clock that steps back gives no negative time.
  const since = ({ originMs }: SendTimingRecord) => Math.max(0, now() - originMs);
  // The first call for a name wins. A mark of 0 stays too, since `??=` replaces only null and
  // undefined.
  const markOnce = (record: SendTimingRecord, name: string) => {
    record.marks[name] ??= since(record);
  };

  return Object.freeze({
    records: (): readonly SendTimingRecord[] => records,
    beginSendTiming(
      requestId: string = randomUUID(),
      { provider, model }: { provider: string; model?: string },
    ): SendTimingHandle {
      // A handle made while timing is off stays without effect, yet carries the id for its caller.
      if (!isEnabled()) return { requestId, enabled: false, mark() {}, settle() {} };
      const record: SendTimingRecord = {
        requestId,
        provider,
        ...(model && { model }),
        originMs: now(),
        marks: {},
        settled: false,
      };
      records.push(record);
      // The 51st record pushes out the oldest. Its handle still writes to it, but the lookups
      // below no longer find it.
      if (records.length > MAX_RECORDS) records.shift();
      return {
        requestId,
        enabled: true,
        mark: (name) => markOnce(record, name),
        settle() {
          record.settled = true;
          record.durationMs = since(record);
        },
      };
    },
    bindSendTimingTurn(providerRequestId: string, controllerRequestId: string, providerTurnId: string) {
      const record = records.findLast(({ requestId }) => requestId === providerRequestId);
      if (record) Object.assign(record, { controllerRequestId, providerTurnId });
    },
    markFirstVisibleText(id: string, providerTurnId?: string) {
      // The newest match wins when an id was used twice. A controller's id counts only together
      // with its turn.
      const record = isEnabled()
        ? records.findLast(
            (each) =>
              each.requestId === id ||
              (each.controllerRequestId === id && each.providerTurnId === providerTurnId),
          )
        : undefined;
      if (!record || record.marks[TEXT] !== undefined) return;
      markOnce(record, TEXT);
      if (!nextFrame || awaitingFrame.has(record)) return;
      awaitingFrame.add(record);
      // Work given to a frame runs before that frame is painted, so the mark waits for the next
      // one, when the text has had a frame to appear in.
      nextFrame(() => nextFrame(() => markOnce(record, FRAME)));
    },
  });
}
