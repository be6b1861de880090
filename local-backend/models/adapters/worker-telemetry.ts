// What a worker says of its progress, on its standard error. It is shown and never decides about a request: a line that
// isn't exactly such a message is log text.
import { hasOnly, isObject, isTextUpTo, type JsonObject } from '../../../config/contracts/json-values.ts';
import contract from '../../../config/inference-worker-telemetry.json' with { type: 'json' };

const { prefix, maxLineBytes } = contract['x-wire'];
const labels: Readonly<Record<string, string>> = contract['x-phase-labels'];
const { protocol, event, requestId: requestIdRule, telemetry: telemetryRule } = contract.properties;
const phases: readonly unknown[] = telemetryRule.properties.phase.enum;
const accelerators: readonly unknown[] = telemetryRule.properties.accelerator.enum;

export interface ExecutionTelemetry extends JsonObject {
  /** As people read it. */
  phase: string;
  phaseStartedAt: number;
}

export interface TelemetryTarget {
  requestId: string;
  /** Writes to the running task; absent when the call runs in none. */
  publish: ((telemetry: ExecutionTelemetry) => void) | undefined;
  initialPhase?: 'worker-start' | 'worker-reuse';
  now?: () => number;
}

/** Takes the decoded text of the worker's standard error, in pieces of any size. */
export function observeWorkerTelemetry(target: TelemetryTarget): (text: string) => void {
  const { requestId, publish, initialPhase = 'worker-start', now = Date.now } = target;
  if (!publish) return () => {};
  let observed: Partial<ExecutionTelemetry> = {};
  let line = '';
  let isTooLong = false;

  const report = (telemetry: JsonObject) => {
    const phase = labels[String(telemetry.phase)] ?? String(telemetry.phase);
    const phaseStartedAt = phase === observed.phase ? observed.phaseStartedAt! : now();
    observed = { ...observed, ...telemetry, phase, phaseStartedAt };
    try {
      publish(observed as ExecutionTelemetry);
    } catch {
      // A task that can't be written must not fail the work that it shows.
    }
  };
  const endLine = () => {
    const telemetry = isTooLong ? undefined : telemetryIn(line.replace(/\r$/, ''), requestId);
    if (telemetry) report(telemetry);
    line = '';
    isTooLong = false;
  };

  report({ phase: initialPhase });
  return (text) => {
    const [rest, ...lines] = text.split('\n');
    append(rest!);
    for (const next of lines) {
      endLine();
      append(next);
    }
  };

  function append(text: string): void {
    if (isTooLong) return;
    line += text;
    isTooLong = Buffer.byteLength(line) > maxLineBytes;
    if (isTooLong) line = '';
  }
}

function telemetryIn(line: string, requestId: string): JsonObject | undefined {
  if (!line.startsWith(prefix)) return undefined;
  let frame: unknown;
  try {
    frame = JSON.parse(line.slice(prefix.length));
  } catch {
    return undefined;
  }
  if (!hasOnly(frame, Object.keys(contract.properties)) || !hasAll(frame, contract.required))
    return undefined;
  const { telemetry } = frame;
  const isValid =
    frame.protocol === protocol.const &&
    frame.event === event.const &&
    frame.requestId === requestId &&
    isTextUpTo(requestId, requestIdRule.maxLength) &&
    hasOnly(telemetry, Object.keys(telemetryRule.properties)) &&
    hasAll(telemetry, telemetryRule.required) &&
    phases.includes(telemetry.phase) &&
    (telemetry.accelerator === undefined || accelerators.includes(telemetry.accelerator));
  return isValid && isObject(telemetry) ? telemetry : undefined;
}

function hasAll(value: JsonObject, names: readonly string[]): boolean {
  return names.every((name) => Object.hasOwn(value, name));
}
