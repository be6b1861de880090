// Where the clip of a cut is silent is measured in its file: the cut takes what was heard, and nothing that doesn't fit to it.
import { failure } from '../../../../config/contracts/failure.ts';
import {
  hasOnly,
  isFiniteNumber,
  isNonBlank,
  type JsonObject,
  pick,
} from '../../../../config/contracts/json-values.ts';
import type { SilenceRequest } from '../../../../config/contracts/media/desktop-media.ts';
import type { DezuDezuruTimeline } from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import type { MethodCall } from '../agent-method.ts';
import { runClipEditBatch } from './edit-batch.ts';
import { clipNamed } from './timeline.ts';
import { type MediaSource, operationName } from './timeline-operations.ts';

interface SilentRange {
  readonly fromSec: number;
  readonly toSec: number;
}

const SETTINGS = { thresholdDb: -40, minSilenceSec: 0.5, padSec: 0.1 };
const SETTING_NAMES = ['thresholdDb', 'minSilenceSec', 'padSec'] as const;
/** Seconds by which numbers may differ that were added up. */
const SLACK = 0.001;

/** Each clip is heard as the edits before have left it. */
export async function prepareSilenceCuts(
  given: JsonObject,
  operations: readonly JsonObject[],
  sources: readonly MediaSource[],
  { backend, signal }: Pick<MethodCall, 'backend' | 'signal'>,
): Promise<JsonObject[]> {
  const prepared: JsonObject[] = [];
  for (const operation of operations) {
    if (operationName(operation) !== 'cut_silences') {
      prepared.push(operation);
      continue;
    }
    if (!backend.analyzeSilences) {
      throw failure('SILENCE_ANALYZER_UNAVAILABLE', { text: 'Silences are found in the desktop app only.' });
    }
    const identity = { appliedAt: 0, seed: 'prepared' };
    const { state, result } = runClipEditBatch(given, prepared, sources, identity);
    // Whatever stopped an earlier edit is told by the batch itself.
    if (!state) throw failure('SURFACE_EDIT_REJECTED', { text: String(result.note) });
    const { clipId, request } = silenceAnalysisRequest(state, operation);
    signal.throwIfAborted();
    const answer = await backend.analyzeSilences(request).catch((error) => {
      throw failure('SILENCE_ANALYSIS_FAILED', {}, { cause: error });
    });
    signal.throwIfAborted();
    prepared.push({ ...operation, clipId, ranges: checkSilenceAnalysis(answer, request) });
  }
  return prepared;
}

export function silenceAnalysisRequest(
  state: DezuDezuruTimeline,
  operation: JsonObject,
): { clipId: unknown; request: SilenceRequest } {
  const clip = clipNamed(state, operation.clipId)?.clip;
  const media = state.mediaLibrary.find(({ id }) => id === clip?.mediaId);
  const videoUrl = [media?.path, clip?.videoUrl, clip?.audioUrl].find(isNonBlank);
  if (!clip || !videoUrl) {
    throw failure('SILENCE_SOURCE_UNAVAILABLE', { text: `no clip with a sound is ${operation.clipId}` });
  }
  const part = pick(clip, ['cropStart', 'cropEnd', 'duration']);
  return {
    clipId: clip.id,
    request: { ...SETTINGS, ...pick(operation, SETTING_NAMES), ...part, videoUrl } as SilenceRequest,
  };
}

export function checkSilenceAnalysis(answer: unknown, request: SilenceRequest): SilentRange[] {
  const refused = (where = '') =>
    failure('SILENCE_ANALYSIS_ACK_INVALID', { text: `SILENCE_ANALYSIS_ACK_INVALID${where}` });
  const isOwn =
    hasOnly(answer, ['path', 'ranges', ...SETTING_NAMES]) &&
    localPath(answer.path) === localPath(request.videoUrl) &&
    SETTING_NAMES.every((name) => answer[name] === request[name]);
  if (!isOwn || !Array.isArray(answer.ranges)) throw refused();
  let last = request.cropStart ?? 0;
  const end = request.cropEnd ?? Number.POSITIVE_INFINITY;
  return answer.ranges.map((range: unknown, index) => {
    const { fromSec, toSec, durationSec } = hasOnly(range, ['fromSec', 'toSec', 'durationSec']) ? range : {};
    const isSound =
      isFiniteNumber(fromSec) &&
      isFiniteNumber(toSec) &&
      isFiniteNumber(durationSec) &&
      fromSec >= last - SLACK &&
      toSec > fromSec &&
      toSec <= end + SLACK &&
      Math.abs(toSec - fromSec - durationSec) <= SLACK;
    if (!isSound) throw refused(`: ranges[${index}]`);
    last = toSec;
    return { fromSec, toSec };
  });
}

/** The address of a file and its path mean the same one. */
function localPath(value: unknown): string {
  const text = String(value);
  const path = /^file:\/\//i.test(text) ? decodeURIComponent(new URL(text).pathname) : text;
  return path.replaceAll('\\', '/').replace(/^\/(?=[a-z]:)/i, '');
}
