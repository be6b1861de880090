// Where a picture lies in the sphere of a panorama, as a short text that the template's projection node reads. Its height
// follows from the picture itself.
import { failure } from '../../failure.ts';
import { hasOnly, isFiniteNumber, type JsonObject, listOf } from '../../json-values.ts';
import { audioControlInputIssue } from '../../models/audio-controls.ts';
import type { AudioControlDefinition } from '../../models/declared-controls.ts';

const KIND = 'pano_sticker_state';
const MAX_LENGTH = 4096;
const KEYS = ['sourceHorizontalFov', 'sourceYaw', 'sourcePitch'] as const;
/**
 * Both ends are included. These bounds hold in addition to whatever range the template's own
 * controls set.
 */
const LIMITS = {
  sourceHorizontalFov: [0.1, 179],
  sourceYaw: [-180, 180],
  sourcePitch: [-89.9, 89.9],
} as const;
/**
 * The names used in the text, which differ from the control keys; both functions below translate
 * between the two sets.
 */
const POSE = ['yaw_deg', 'pitch_deg', 'roll_deg', 'hFOV_deg'];

const refused = () => failure('MEDIA_PANORAMA_PLACEMENT_INVALID');

/** A setting that is missing takes its control's default. */
export function panoramaProjectionState(settings: JsonObject, sourceControls: unknown): string {
  const controls = listOf(sourceControls) as AudioControlDefinition[];
  const found = KEYS.map((key) =>
    controls.find((control) => control.key === key && control.type === 'number'),
  );
  // Three controls in all and each key found among them: together this rules out extra controls
  // and duplicates.
  if (controls.length !== KEYS.length || found.includes(undefined)) throw refused();
  // Null takes the default as well as undefined does, while a setting of 0 is kept.
  const values = Object.fromEntries(
    KEYS.map((key, index) => [key, settings[key] ?? found[index]?.default]),
  ) as Record<(typeof KEYS)[number], number>;
  const isWithin = (key: (typeof KEYS)[number]) => {
    const [least, most] = LIMITS[key];
    return isFiniteNumber(values[key]) && values[key] >= least && values[key] <= most;
  };
  if (audioControlInputIssue({ controls: values }, { controls }) || !KEYS.every(isWithin)) throw refused();
  const { sourceYaw, sourcePitch, sourceHorizontalFov } = values;
  const pose = { yaw_deg: sourceYaw, pitch_deg: sourcePitch, roll_deg: 0, hFOV_deg: sourceHorizontalFov };
  return JSON.stringify({ kind: KIND, version: 1, pose });
}

/** The same placement, written anew. */
export function validatePanoramaProjectionState(raw: unknown, sourceControls: unknown): string {
  // The length is checked before parsing, so an overlong text is never parsed.
  if (typeof raw !== 'string' || raw.length > MAX_LENGTH) throw refused();
  const state = parsed(raw);
  // A roll other than 0 is refused because no control carries it: the rewritten text would
  // silently lose it.
  const isState =
    hasOnly(state, ['kind', 'version', 'pose']) &&
    state.kind === KIND &&
    state.version === 1 &&
    hasOnly(state.pose, POSE) &&
    Object.keys(state.pose).length === POSE.length &&
    state.pose.roll_deg === 0 &&
    POSE.every((key) => isFiniteNumber((state.pose as JsonObject)[key]));
  if (!isState) throw refused();
  const {
    yaw_deg: sourceYaw,
    pitch_deg: sourcePitch,
    hFOV_deg: sourceHorizontalFov,
  } = state.pose as JsonObject;
  // Going back through the writer applies the limits and the control rules, and gives the text one
  // fixed order of keys without the spacing of the input.
  return panoramaProjectionState({ sourceYaw, sourcePitch, sourceHorizontalFov }, sourceControls);
}

/**
 * Turns a syntax error into the same refusal as any other bad placement.
 */
function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw refused();
  }
}
