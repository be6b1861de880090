// What a card of the 3D stage holds. Lengths are metres with y upwards and the ground at 0, angles degrees, times milliseconds.

export interface CodeModelTransform {
  position: Vector;
  rotation: Vector;
  scale: Vector;
}

/**
 * The type of a part's primitive is derived from this list, so a shape added here is allowed there
 * as well.
 */
export const PRIMITIVES = ['box', 'sphere', 'cylinder', 'cone', 'torus', 'capsule'] as const;

export interface CodeModelPart {
  id: string;
  primitive: (typeof PRIMITIVES)[number];
  /**
   * How many numbers belong here depends on the primitive: three for a box, one for a sphere, two
   * for the others.
   */
  dimensions: readonly number[];
  material: { color: string; roughness: number; metalness: number; opacity: number; kind: string };
  transform: CodeModelTransform;
  visible: boolean;
  /** A rough one, to be worked out later. */
  blockout: boolean;
  provenance?: unknown;
}

export interface DirectorCodeModel extends CodeModelTransform {
  format: string;
  id: string;
  label: string;
  uniformScale: number;
  visible: boolean;
  parts: CodeModelPart[];
  partOverrides: Record<string, Partial<CodeModelTransform> & { visible?: boolean }>;
  referencePath?: string;
}

/**
 * A read-only tuple: to move something, give it a new vector instead of writing into the old one,
 * which other objects may share.
 */
export type Vector = readonly [x: number, y: number, z: number];

export interface DirectorActor {
  id: string;
  name: string;
  pose: string;
  position: Vector;
  rotationY: number;
  uniformScale?: number;
  height?: number;
  bodyType?: string;
  role?: string;
  color?: string;
  visible?: boolean;
  locked?: boolean;
  shadowEnabled?: boolean;
}

export interface DirectorProp {
  id: string;
  type: string;
  name?: string;
  color?: string;
  position: Vector;
  rotationY: number;
  scale: number;
  uniformScale?: number;
  transformScale?: Vector;
  visible?: boolean;
  locked?: boolean;
  shadowEnabled?: boolean;
}

export interface DirectorSceneModel {
  id: string;
  label: string;
  position: Vector;
  rotation: Vector;
  scale: Vector;
}

export interface DirectorSceneCamera {
  id: string;
  label?: string;
  position: Vector;
  lookAt: Vector;
  cameraRotation: Vector;
  fov: number;
}

export interface DirectorPathPoint {
  position: Vector;
  in?: Vector;
  out?: Vector;
  tilt?: number;
  fov?: number;
  speed?: number;
}

export interface DirectorCameraPath {
  id: string;
  label: string;
  points: DirectorPathPoint[];
  duration: number;
  visible?: boolean;
  closed?: boolean;
  fovStart?: number;
  fovEnd?: number;
  /** When there is one, the points are what came of it. */
  source?: string;
  lookAtTarget?: string;
  lookAt?: Vector;
  easing?: string;
  loopMode?: string;
}

export interface DirectorTimelineClip {
  id: string;
  /** Of a path, or of a motion. */
  pathId: string;
  /**
   * Counted from the start of the timeline, so a clip ends at start + duration.
   */
  start: number;
  duration: number;
  enabled: boolean;
}

export interface DirectorTimelineTrack {
  id: string;
  kind: 'camera' | 'object' | 'anim';
  clips: DirectorTimelineClip[];
  /**
   * Left out for camera clips; object and anim clips name here what they move.
   */
  targetId?: string;
  orient?: string;
}

export interface DirectorCustomMotion {
  id: string;
  label?: string;
  source: string;
  defaultMs?: number;
  loop?: boolean;
}

export interface DirectorCharacterGroup {
  id: string;
  memberIds?: string[];
  /** In older scenes. */
  characterIds?: string[];
  pivot?: Vector;
  locked?: boolean;
}

export interface DirectorEnvironment {
  skyColor?: string;
  showGround?: boolean;
  groundHeight?: number;
  groundOpacity?: number;
}

export interface DirectorScene {
  title?: string;
  scenePreset?: string;
  actors: DirectorActor[];
  props: DirectorProp[];
  /**
   * This list and the optional ones after it may be missing in a stored scene. Operations get them
   * filled in by workingCopy; other readers have to allow for undefined.
   */
  models?: DirectorSceneModel[];
  cameras?: DirectorSceneCamera[];
  codeModels?: DirectorCodeModel[];
  camPaths?: DirectorCameraPath[];
  camTimeline?: { tracks: DirectorTimelineTrack[] };
  customMotions?: DirectorCustomMotion[];
  characterGroups?: DirectorCharacterGroup[];
  environment?: DirectorEnvironment;
  /**
   * Always present, unlike the list of cameras. When a batch needs the main camera and the list
   * has none, its entry is made from this position, the target and the fov.
   */
  cameraPos: Vector;
  cameraTarget: Vector;
  fov: number;
  focalLength?: string;
  cameraMovement?: string;
  selectedActorId?: string;
  /**
   * Derived from the scene and written anew whenever a batch is applied. Comparing scenes for undo
   * leaves it out.
   */
  compiledDsl?: string;
  /**
   * Newest last; applying a batch adds one entry and keeps the last 100.
   */
  operationHistory?: unknown[];
  /**
   * Dropped from the scene whenever a batch is applied or a step is undone or redone.
   */
  sceneHistory?: unknown;
  snapshots?: unknown;
  captureSets?: unknown;
  snapshotComparisons?: unknown;
}

export interface DirectorSceneSummary {
  characterCount: number;
  propCount: number;
  pathCount: number;
  trackCount: number;
}

/** Names the first camera of a scene that has no list of them. */
export const PRIMARY_CAMERA = 'camera-main';
export const USUAL_FOV = 50;

/**
 * Takes a missing or partial scene and counts each missing list as 0, so callers can use it before
 * they know that there is a stage.
 */
export const summaryOf = (scene: Partial<DirectorScene> | undefined): DirectorSceneSummary => ({
  characterCount: scene?.actors?.length ?? 0,
  propCount: scene?.props?.length ?? 0,
  pathCount: scene?.camPaths?.length ?? 0,
  trackCount: scene?.camTimeline?.tracks?.length ?? 0,
});

/**
 * The least length, so a scene without clips and paths still lasts one second.
 */
const SHORTEST_TIMELINE = 1000;

/** In milliseconds. Clips that are switched off count too. */
export function timelineLength({ camTimeline, camPaths = [] }: DirectorScene): number {
  const clips = camTimeline?.tracks.flatMap((track) => track.clips) ?? [];
  // The latest end wins: a clip from 2000 lasting 3000 and a path of 4000 give 5000. Paths count
  // even when no clip plays them. The "|| 0" matters because a single undefined or NaN would turn
  // the whole maximum into NaN.
  return Math.max(
    SHORTEST_TIMELINE,
    ...clips.map(({ start, duration }) => start + duration),
    ...camPaths.map(({ duration }) => duration || 0),
  );
}

/** What a caller is told of a fault: each has a code that programs go by. */
export class DirectorError extends Error {
  /**
   * Batch results pass this on unchanged, so changing a code changes what callers see.
   */
  readonly code: string;
  /**
   * Copied into the result of a failed operation, and left out there when undefined.
   */
  readonly candidates: readonly string[] | undefined;
  readonly phase: string | undefined;
  constructor(
    code: string,
    message: string,
    { candidates, phase }: { candidates?: readonly string[]; phase?: string } = {},
  ) {
    super(message);
    this.code = code;
    this.candidates = candidates;
    this.phase = phase;
  }
}
