// Where the clip of a cut is silent is measured in its file: the cut takes what was heard, and nothing that doesn't fit to it.
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isNonBlank,
  type JsonObject,
  pick,
} from '../../../../config/contracts/json-values.ts';
import { finiteTimelineNumber as finite } from '../../../../config/contracts/media/clip-caption-presentation.ts';
import type { SilenceRange, SilenceRequest } from '../../../../config/contracts/media/desktop-media.ts';
import { clipNamed } from '../../../../config/contracts/plugins/clip-project/timeline-clips.ts';
import { hasExactKeys, isDenseList } from '../../../../config/contracts/values/plain-data.ts';
import { type ClipEditBatchResult, identityOf, runClipEditBatch } from './edit-batch.ts';
import type { SourceRange } from './normalize-operation.ts';
import { carryOutOperation, clipNodeIn, timelineIn } from './timeline-edit.ts';

export type SilenceAnalysisRequest = Required<Omit<SilenceRequest, 'videoUrl'>> & {
  readonly videoUrl: string;
};
export type SilenceAnalyser = (request: SilenceAnalysisRequest) => Promise<unknown>;

/** What a cut rests on: the clip as it lay there, and what was heard in its file. */
export interface SilenceEvidence {
  /** Of the operation in its batch. */
  readonly index: number;
  readonly clipId: string;
  readonly path: string;
  readonly cropStart: number;
  readonly cropEnd: number;
  readonly duration: number;
  readonly thresholdDb: number;
  readonly minSilenceSec: number;
  readonly padSec: number;
  readonly ranges: readonly SilenceRange[];
}

const NO_RECORDING =
  'SILENCE_SOURCE_UNAVAILABLE: clipId has to name the clip of a recording or a film; project.get lists them';
const SETTINGS = { thresholdDb: -40, minSilenceSec: 0.5, padSec: 0.1 };
const SETTING_NAMES = ['thresholdDb', 'minSilenceSec', 'padSec'] as const;
const ANSWER = ['path', ...SETTING_NAMES, 'ranges'];
const RANGE = ['fromSec', 'toSec', 'durationSec'];
/** Seconds by which a length may differ that was added up. */
const SLACK = 0.001;

/** An agent's own cut. The host's have an `op`, and their ranges. */
export const isAgentSilenceCut = (operation: JsonObject): boolean =>
  operation.type === 'cut_silences' && !Object.hasOwn(operation, 'op');

export const preparedCut = (
  operation: JsonObject,
  clipId: string,
  ranges: readonly SourceRange[],
): JsonObject => ({
  op: 'cut_silences',
  clipId,
  ranges,
  ...pick(operation, ['trackId', 'trackIds']),
});

/** The edits of a batch that are prepared so far, each carried out once. */
export function preparedEdits(document: CanvasDocument, seed: string) {
  const identity = identityOf(seed);
  const prepared: JsonObject[] = [];
  let current = document;
  return Object.freeze({
    prepared,
    /** As the edits before leave it. */
    document: () => current,
    /** Answers how the batch ends that stops at it; nothing where it goes on. */
    add(operation: JsonObject): ClipEditBatchResult | undefined {
      prepared.push(operation);
      try {
        current = carryOutOperation(current, operation, identity);
        return undefined;
      } catch {
        return runClipEditBatch(document, prepared, { identitySeed: seed, isKept: false }).result;
      }
    },
  });
}

/** Tells of each edit, as the batch itself would have. */
function rejected(
  result: ClipEditBatchResult,
  index: number,
): Error & { readonly result: ClipEditBatchResult } {
  const note = result.note ?? `timeline[${index}] failed after silence analysis`;
  return Object.assign(failure('SURFACE_EDIT_REJECTED', { text: `SURFACE_EDIT_REJECTED: ${note}` }), {
    result,
  });
}

/** Each clip is heard as the edits before have left it. */
export async function prepareSilenceCuts(
  document: CanvasDocument,
  nodeId: string,
  operations: readonly JsonObject[],
  seed: string,
  signal: AbortSignal,
  analyser: SilenceAnalyser | undefined,
): Promise<{ prepared: readonly JsonObject[]; evidence: readonly SilenceEvidence[] }> {
  // Without one, the batch itself tells how far it got.
  if (!operations.some(isAgentSilenceCut)) return { prepared: operations, evidence: [] };
  const edits = preparedEdits(document, seed);
  const evidence: SilenceEvidence[] = [];
  for (const [index, operation] of operations.entries()) {
    signal.throwIfAborted();
    let next = operation;
    if (isAgentSilenceCut(operation)) {
      if (!analyser) throw failure('SILENCE_ANALYZER_UNAVAILABLE');
      const { clip, request } = silenceAnalysisRequest(edits.document(), nodeId, operation);
      const answer = await analyser(request).catch((error) => {
        throw failure('SILENCE_ANALYSIS_FAILED', {}, { cause: error });
      });
      signal.throwIfAborted();
      const ranges = checkSilenceAnalysis(answer, request);
      const { videoUrl: path, ...asked } = request;
      const clipId = String(clip.id);
      evidence.push({ index, clipId, path, ...asked, ranges: (answer as { ranges: SilenceRange[] }).ranges });
      next = preparedCut(operation, clipId, ranges);
    }
    const stopped = edits.add(next);
    if (stopped) throw rejected(stopped, index);
  }
  return { prepared: edits.prepared, evidence };
}

export function silenceAnalysisRequest(
  document: CanvasDocument,
  nodeId: string,
  operation: JsonObject,
): { clip: JsonObject; request: SilenceAnalysisRequest } {
  const timeline = clipNodeIn(document, nodeId) && timelineIn(document);
  const clip = timeline && clipNamed(timeline, operation.clipId ?? operation.trackItemId)?.clip;
  const media = timeline?.mediaLibrary.find(({ id }) => id === clip?.mediaId);
  const videoUrl = [media?.path, clip?.videoUrl, clip?.audioUrl].find(isNonBlank);
  if (!clip || !videoUrl) throw failure('SILENCE_SOURCE_UNAVAILABLE', { text: NO_RECORDING });
  const setting = (name: (typeof SETTING_NAMES)[number]) => finite(operation[name], SETTINGS[name]);
  return {
    clip,
    request: {
      videoUrl,
      cropStart: finite(clip.cropStart),
      cropEnd: finite(clip.cropEnd),
      duration: finite(clip.duration),
      thresholdDb: setting('thresholdDb'),
      minSilenceSec: setting('minSilenceSec'),
      padSec: setting('padSec'),
    },
  };
}

export function checkSilenceAnalysis(answer: unknown, request: SilenceAnalysisRequest): SourceRange[] {
  const refused = (where = '') =>
    failure('SILENCE_ANALYSIS_ACK_INVALID', { text: `SILENCE_ANALYSIS_ACK_INVALID${where}` });
  const isOwn =
    hasExactKeys(answer, ANSWER, ANSWER) &&
    localPath(answer.path) === localPath(request.videoUrl) &&
    SETTING_NAMES.every((name) => answer[name] === request[name]);
  if (!isOwn || !isDenseList(answer.ranges)) throw refused();
  let last = request.cropStart;
  return answer.ranges.map((range, index) => {
    const { fromSec, toSec, durationSec } = hasExactKeys(range, RANGE, RANGE) ? range : {};
    const isSound =
      isFiniteNumber(fromSec) &&
      isFiniteNumber(toSec) &&
      isFiniteNumber(durationSec) &&
      fromSec >= last &&
      toSec > fromSec &&
      toSec <= request.cropEnd &&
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
