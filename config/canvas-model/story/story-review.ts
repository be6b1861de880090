// The story review of a canvas: the rules that a stored one obeys.
import {
  isAbsentOr,
  isFiniteNumber,
  isNotNegative,
  isObject,
  isTextUpTo,
  isWholeNumber,
  type JsonObject,
} from '../../contracts/json-values.ts';
import {
  type AgentTensionSuggestion,
  STORY_CONFLICTS,
  STORY_EMOTIONS,
  STORY_TENSION_FACTORS,
  STORY_WARNING_CODES,
  type StorySource,
  type StoryTensionFactor,
  type TensionAssessment,
  type TensionPoint,
} from '../../contracts/story-vocabulary.ts';
import { isOneOf } from '../kinds/data-rules.ts';

/**
 * 1 to 128 characters, the first a letter or digit.
 */
export const STORY_ID = /^[A-Za-z0-9][A-Za-z0-9:._-]{0,127}$/;

export const STORY_TENSION_WEIGHTS: Readonly<Record<StoryTensionFactor, number>> = {
  stakes: 0.25,
  uncertainty: 0.2,
  opposition: 0.2,
  urgency: 0.15,
  informationGap: 0.1,
  investment: 0.1,
};

const MAX_POINTS = 500;
const MAX_WARNINGS = 200;
const MAX_NOTE_LENGTH = 4000;
const MAX_MESSAGE_LENGTH = 1000;

/** Throws the code of the first rule that the document's story review breaks. */
export function requireStoryReview(document: { storyReview?: unknown }) {
  const review = document.storyReview;
  if (review === undefined) return;
  // The head and the frame come first, since the steps below read points and warnings as arrays.
  if (!validReviewHead(review) || !validArcShape(review.tensionArc)) throw reviewInvalid();
  const arc = review.tensionArc;
  const climax = requirePoints(arc.points);
  // Both values are derived from the points. Intensities 40, 80, 80 for a, b, c demand a maximum
  // of 80 and the climax b; anything else is stale, not invalid.
  if (arc.maxIntensity !== climax.intensity || arc.climaxShotId !== climax.shotId) {
    throw new Error('project_document_story_review_stale');
  }
  // Checked last, so a stale arc is reported as stale even when a warning is malformed too.
  if (!arc.warnings.every(validWarning)) throw reviewInvalid();
}

/** Everything of a review but its tension arc. */
export function validReviewHead(value: unknown): value is JsonObject {
  // Number.isSafeInteger doesn't narrow the type, hence the cast before the comparison.
  return (
    isObject(value) &&
    value.schema === 'story-review.v1' &&
    Number.isSafeInteger(value.revision) &&
    (value.revision as number) >= 1 &&
    (value.timelineAuthority === 'canvas' || value.timelineAuthority === 'clip-studio') &&
    isNotNegative(value.updatedAt)
  );
}

/** The arc's frame; its points and warnings have rules of their own. */
export function validArcShape(
  value: unknown,
): value is JsonObject & { points: unknown[]; warnings: unknown[] } {
  // At least one point is required, because without one there is no climax to compare with.
  return (
    isObject(value) &&
    value.schema === 'dramatic-tension-arc.v1' &&
    isListUpTo(value.points, MAX_POINTS) &&
    value.points.length > 0 &&
    isListUpTo(value.warnings, MAX_WARNINGS)
  );
}

export function validTensionPoint(value: unknown): value is TensionPoint {
  // The shot id is checked here and not in validReading, which also serves suggestions, and for
  // those no id is required.
  if (!isObject(value) || !isStoryId(value.shotId)) return false;
  const conflicts = value.conflicts;
  // validReading has already matched the conflicts against the vocabulary; what is added here is
  // that none repeats. A point counts as reviewed only with the user as its source, so an agent's
  // point stays a draft.
  return (
    validReading(value) &&
    isListUpTo(conflicts, STORY_CONFLICTS.length) &&
    new Set(conflicts).size === conflicts.length &&
    isSource(value.source) &&
    (value.reviewStatus === 'draft' || (value.reviewStatus === 'reviewed' && value.source === 'user')) &&
    (value.agentSuggestion === undefined || validTensionSuggestion(value.agentSuggestion))
  );
}

/**
 * An assessment inside a suggestion must come from the agent as well, which the second argument of
 * validReading enforces.
 */
export function validTensionSuggestion(value: unknown): value is AgentTensionSuggestion {
  return (
    isObject(value) &&
    validReading(value, 'agent') &&
    value.source === 'agent' &&
    value.status === 'draft' &&
    isNotNegative(value.createdAt)
  );
}

/**
 * With source given, the assessment must name exactly that one; without it, user and agent both
 * pass.
 */
export function validTensionAssessment(value: unknown, source?: StorySource): value is TensionAssessment {
  if (!isObject(value) || value.schema !== 'dramatic-tension-assessment.v1') return false;
  const { factors } = value;
  // All factors of the vocabulary must be there. Evidence and rationale must be objects but may
  // leave factors out.
  return (
    isObject(factors) &&
    STORY_TENSION_FACTORS.every((factor) => isPercentage(factors[factor])) &&
    validTensionTextMap(value.evidence) &&
    validTensionTextMap(value.rationale) &&
    isFiniteNumber(value.confidence) &&
    value.confidence >= 0 &&
    value.confidence <= 1 &&
    (source === undefined ? isSource(value.source) : value.source === source) &&
    isNotNegative(value.updatedAt)
  );
}

/** The order of the sum decides the last digit, and with it which way a score just below a half is rounded. */
export function tensionAssessmentScore(assessment: Pick<TensionAssessment, 'factors'>): number {
  // The weights add up to 1, so factors from 0 to 100 give a score from 0 to 100. Stakes at 100
  // and the rest at 0 give 25.
  let sum = 0;
  for (const factor of STORY_TENSION_FACTORS) {
    sum += assessment.factors[factor] * STORY_TENSION_WEIGHTS[factor];
  }
  return Math.round(sum);
}

/** An intensity without an assessment stands for itself; one with it must be its score. */
export function assessmentFits(assessment: unknown, intensity: unknown, source?: StorySource): boolean {
  // The validation has to run before the score, which multiplies the factors without looking at
  // them.
  return (
    assessment === undefined ||
    (validTensionAssessment(assessment, source) && tensionAssessmentScore(assessment) === intensity)
  );
}

export function isPercentage(value: unknown): boolean {
  return isWholeNumber(value) && value >= 0 && value <= 100;
}

/**
 * An empty list passes; a repeated id does not.
 */
export function storyIdList(value: unknown, max = 100): value is string[] {
  return isListUpTo(value, max) && value.every(isStoryId) && new Set(value).size === value.length;
}

/** Answers the first of the highest points. */
function requirePoints(points: unknown[]): { intensity: number; shotId: string } {
  // Starts below the lowest intensity allowed, so that even a lone point with 0 becomes the
  // climax.
  const climax = { intensity: -1, shotId: '' };
  const seen = new Set<string>();
  for (const point of points) {
    if (!validTensionPoint(point) || seen.has(point.shotId)) throw reviewInvalid();
    const { shotId, intensity } = point;
    seen.add(shotId);
    // Strictly greater, so a later point of equal height doesn't take over the climax.
    if (intensity > climax.intensity) Object.assign(climax, { intensity, shotId });
  }
  return climax;
}

/**
 * What a point and an agent's suggestion have in common. assessedBy is handed on to the
 * assessment; a point leaves it out and accepts either source.
 */
function validReading(reading: JsonObject, assessedBy?: StorySource): boolean {
  const { assessment, conflicts } = reading;
  return (
    isPercentage(reading.intensity) &&
    isOneOf(STORY_EMOTIONS, reading.emotion) &&
    Array.isArray(conflicts) &&
    conflicts.every((conflict) => isOneOf(STORY_CONFLICTS, conflict)) &&
    storyIdList(reading.setupIds) &&
    storyIdList(reading.payoffIds) &&
    isAbsentOr(reading.note, isNote) &&
    assessmentFits(assessment, reading.intensity, assessedBy)
  );
}

/**
 * The list of shots may be as long as the arc itself, not just the default 100. Empty texts and an
 * empty list pass.
 */
function validWarning(value: unknown): boolean {
  return (
    isObject(value) &&
    isOneOf(STORY_WARNING_CODES, value.code) &&
    storyIdList(value.shotIds, MAX_POINTS) &&
    isTextUpTo(value.message, MAX_MESSAGE_LENGTH) &&
    isNote(value.explanation)
  );
}

/**
 * Keys are compared with the list of factors, so a name such as toString fails. An empty map
 * passes.
 */
function validTensionTextMap(value: unknown): boolean {
  return (
    isObject(value) &&
    Object.entries(value).every(([factor, text]) => isOneOf(STORY_TENSION_FACTORS, factor) && isNote(text))
  );
}

function isStoryId(value: unknown): value is string {
  return typeof value === 'string' && STORY_ID.test(value);
}

function isNote(value: unknown): value is string {
  return isTextUpTo(value, MAX_NOTE_LENGTH);
}

function isSource(value: unknown): value is StorySource {
  return value === 'user' || value === 'agent';
}

/**
 * Being a type guard, it lets callers read length and entries of an unknown value after the test.
 */
function isListUpTo(value: unknown, max: number): value is unknown[] {
  return Array.isArray(value) && value.length <= max;
}

function reviewInvalid() {
  return new Error('project_document_story_review_invalid');
}
