// The words and the shape of a story review. The rules that a stored one obeys live in the canvas model.

export const STORY_EMOTIONS = [
  'neutral',
  'warmth',
  'joy',
  'sadness',
  'fear',
  'anger',
  'surprise',
  'suspense',
  'triumph',
] as const;

export const STORY_CONFLICTS = [
  'none',
  'internal',
  'interpersonal',
  'environment',
  'societal',
  'mystery',
  'time-pressure',
] as const;

export const STORY_TENSION_FACTORS = [
  'stakes',
  'uncertainty',
  'opposition',
  'urgency',
  'informationGap',
  'investment',
] as const;

export const STORY_WARNING_CODES = [
  'ARC_FLAT',
  'ARC_ABRUPT',
  'CLIMAX_WEAK',
  'HIGH_TENSION_FATIGUE',
  'POST_CLIMAX_NO_RELEASE',
  'ESCALATION_UNPREPARED',
  'SETUP_UNRESOLVED',
  'PAYOFF_ORPHAN',
  'SHOT_MISSING',
] as const;

/**
 * These four unions are taken from the lists above, so a word added to a list widens its type as
 * well. That rests on `as const`: without it the lists would be arrays of `string`, and so would
 * each type be.
 */
export type StoryEmotion = (typeof STORY_EMOTIONS)[number];
export type StoryConflict = (typeof STORY_CONFLICTS)[number];
export type StoryTensionFactor = (typeof STORY_TENSION_FACTORS)[number];
export type StoryWarningCode = (typeof STORY_WARNING_CODES)[number];
export type StorySource = 'user' | 'agent';

export interface TensionAssessment {
  schema: 'dramatic-tension-assessment.v1';
  /**
   * Each factor needs a number here, while evidence and rationale may lack any of them, so who
   * reads those two must expect `undefined`. The type sets no range for the numbers.
   */
  factors: Record<StoryTensionFactor, number>;
  evidence: Partial<Record<StoryTensionFactor, string>>;
  rationale: Partial<Record<StoryTensionFactor, string>>;
  confidence: number;
  source: StorySource;
  updatedAt: number;
}

/**
 * What a suggestion and a point have in common. A shot's id isn't part of it: a suggestion carries
 * none and belongs to the point that holds it.
 */
interface TensionReading {
  intensity: number;
  emotion: StoryEmotion;
  conflicts: StoryConflict[];
  setupIds: string[];
  payoffIds: string[];
  note?: string;
  assessment?: TensionAssessment;
}

export interface AgentTensionSuggestion extends TensionReading {
  source: 'agent';
  status: 'draft';
  createdAt: number;
}

export interface TensionPoint extends TensionReading {
  shotId: string;
  reviewStatus: 'draft' | 'reviewed';
  source: StorySource;
  /**
   * Stands beside the point's own reading, not in place of it, so the two may differ in every
   * member they share.
   */
  agentSuggestion?: AgentTensionSuggestion;
}

export interface StoryWarning {
  code: StoryWarningCode;
  shotIds: string[];
  message: string;
  explanation: string;
}

export interface StoryReview {
  schema: 'story-review.v1';
  revision: number;
  timelineAuthority: 'canvas' | 'clip-studio';
  updatedAt: number;
  tensionArc: {
    schema: 'dramatic-tension-arc.v1';
    points: TensionPoint[];
    warnings: StoryWarning[];
    maxIntensity: number;
    climaxShotId: string;
  };
}
