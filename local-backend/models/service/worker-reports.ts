// What may be kept of a worker's answer: only facts in their expected form, and words without secrets.
import {
  isCount,
  isFiniteNumber,
  isObject,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { withoutPrivateText } from '../../processes/private-text.ts';

/** Of the last generation of a project that failed: by its worker, or because nothing took its result in. */
export type ModelAdapterFailureDiagnostic = {
  readonly code: string;
  readonly requestId: string;
  readonly adapterId: string;
  readonly operation: string;
} & (
  | { readonly reason: string }
  | {
      readonly recoverableOutputPath: string;
      readonly status: 'recoverable-output';
      readonly retryGeneration: false;
    }
);

const GPU_MEMORY_FIELDS = [
  ...(['baselineAllocatedBytes', 'baselineReservedBytes', 'peakAllocatedBytes'] as const),
  ...(['peakReservedBytes', 'endAllocatedBytes', 'endReservedBytes'] as const),
] as const;
/**
 * The only step names that are let through; a name outside this list discards the whole set of
 * timings.
 */
const TIMINGS = [
  'audioImports',
  'referenceRead',
  'mlImports',
  'deviceCheck',
  'weightsLoad',
  'weightsRestore',
  'cloneSynthesisDecode',
  'audioSynthesisDecode',
  'imageSynthesisDecode',
  'outputWrite',
];
/**
 * The upper limit for a single step, itself still allowed.
 */
const HOUR_MS = 3_600_000;
/**
 * Serves twice: a report must carry these two values, and they are written into the answer from
 * here.
 */
const SOURCE = { source: 'pytorch.cuda_allocator', scope: 'prompt_execution' } as const;

/**
 * A code with other characters, such as a space, becomes 'unknown' as a whole and isn't trimmed to
 * fit. The reason is cut twice: first to 16,000 characters, which bounds the filter's work, then
 * to 4,000 after it, so that the shorter cut can't split a private text before the filter has seen
 * it.
 */
export function adapterFailureDiagnostic({ code, error }: JsonObject): { code: string; reason: string } {
  const told = textOf(code);
  return {
    code: /^[a-zA-Z0-9_.:-]{1,128}$/.test(told) ? told : 'unknown',
    reason: withoutPrivateText(textOf(error).slice(0, 16_000)).trim().slice(0, 4000),
  };
}

export function projectGpuRuntimeEvidence(metadata: unknown): { gpuMemoryTelemetry: JsonObject } | undefined {
  const told = objectOf(objectOf(metadata).runtimeEvidence).gpuMemoryTelemetry;
  if (!isObject(told) || told.source !== SOURCE.source || told.scope !== SOURCE.scope) return undefined;
  // A worker that says it couldn't measure is a valid answer; whatever else it reported is
  // dropped.
  if (told.available === false) return { gpuMemoryTelemetry: { available: false, ...SOURCE } };
  const { deviceIndex, deviceName } = told;
  const bytes = Object.fromEntries(GPU_MEMORY_FIELDS.map((name) => [name, told[name]])) as Record<
    (typeof GPU_MEMORY_FIELDS)[number],
    number
  >;
  // All or nothing. The byte counts are checked before they are compared, since the cast above
  // proves nothing. A peak can't lie below the start or the end: a baseline of 100 with a peak of
  // 80 discards the report.
  const isWhole =
    told.available === true &&
    isCount(deviceIndex) &&
    deviceIndex <= 255 &&
    /^[\p{L}\p{N}][\p{L}\p{N} ._()+-]{0,95}$/u.test(textOf(deviceName)) &&
    Object.values(bytes).every(isCount) &&
    bytes.peakAllocatedBytes >= Math.max(bytes.baselineAllocatedBytes, bytes.endAllocatedBytes) &&
    bytes.peakReservedBytes >= Math.max(bytes.baselineReservedBytes, bytes.endReservedBytes);
  return isWhole
    ? { gpuMemoryTelemetry: { available: true, ...SOURCE, deviceIndex, deviceName, ...bytes } }
    : undefined;
}

/** In milliseconds. One odd value discards them all. */
export function projectInferenceTimings(metadata: unknown): Record<string, number> | undefined {
  const told = objectOf(metadata).inferenceTimingsMs;
  const entries = isObject(told) ? Object.entries(told) : [];
  // The length is checked apart, because an empty report would pass the check of each entry.
  const isWhole =
    entries.length > 0 &&
    entries.every(([name, ms]) => TIMINGS.includes(name) && isFiniteNumber(ms) && ms >= 0 && ms <= HOUR_MS);
  return isWhole ? (Object.fromEntries(entries) as Record<string, number>) : undefined;
}
