// Reads what the analysis of a film has found, and keeps of it what an agent needs.
import { isObject, type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { VideoShot, VideoStructure } from '../../../config/contracts/media/video-analysis.ts';

const MOST_SHOTS = 40;
const MOST_OF_MIX = 12;
const MOST_EVIDENCE = 3;
const LONGEST_VERDICT = 800;
const LONGEST_EVIDENCE = 180;

/**
 * The report comes from another program, so a verdict and at least one shot are demanded and the
 * rest may be missing. Duration, count and confidence are handed on as found. shotCount is what
 * the program says, not the length of the timeline, which ends after 40 shots.
 */
export function outputSummary(report: unknown): VideoStructure {
  const { summary: told, shots, source, audio } = objectOf(report);
  const summary = objectOf(told);
  const { verdict, production_mix: mix } = summary;
  if (typeof verdict !== 'string' || !Array.isArray(shots) || shots.length === 0) {
    throw new Error('VEXLO_VIDEO_REPORT_INVALID');
  }
  return {
    verdict: verdict.slice(0, LONGEST_VERDICT),
    duration: objectOf(source).duration,
    shotCount: summary.shots,
    confidence: summary.confidence,
    productionMix: listOf(mix).slice(0, MOST_OF_MIX),
    ...(isObject(audio) && {
      audio: { hasAudio: audio.has_audio, bpm: objectOf(audio.music).bpm ?? audio.bpm },
    }),
    timeline: shots.slice(0, MOST_SHOTS).map((shot) => shotOf(objectOf(shot))),
    timelineTruncated: shots.length > MOST_SHOTS,
  };
}

/**
 * An empty Chinese label falls back to the other one. Evidence that isn't text is written as JSON
 * before it is cut, so the number 2 becomes "2"; without a list of evidence the field is left out.
 */
function shotOf({ index, start, end, transition_in: transition, base }: JsonObject): VideoShot {
  const { label_zh: chinese, label, confidence, evidence } = objectOf(base);
  return {
    index,
    start,
    end,
    transition,
    label: chinese || label,
    confidence,
    ...(Array.isArray(evidence) && {
      evidence: listOf(evidence)
        .slice(0, MOST_EVIDENCE)
        .map((each) => (typeof each === 'string' ? each : JSON.stringify(each)).slice(0, LONGEST_EVIDENCE)),
    }),
  };
}
