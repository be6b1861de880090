// Asks a model for the same subject from another side, in the words of both languages that models were trained on.
import { failure } from '../../../config/contracts/failure.ts';
import { isFiniteNumber, textOf } from '../../../config/contracts/json-values.ts';
import type { StoryboardSettings } from './storyboard-grid.ts';

/**
 * Both limits are still eye level: 15 is "eye level" and 16 is "high angle looking down".
 */
const TILT = 15;
/**
 * Shared by the view words and the sentence about the hidden surface, so that the two can't
 * disagree about which views are from behind.
 */
const BEHIND = 157.5;

/**
 * The degrees are written into the text as they were given, while the view words come from the
 * same angle brought into one turn. Both angles are checked before any text is built.
 */
export function multiAngleViewInstruction(settings: StoryboardSettings): string {
  const horizontal = angleOf(settings.angle, 'storyboard_angle_invalid');
  const vertical = angleOf(settings.verticalAngle, 'storyboard_tilt_invalid');
  // Brings any angle into -180 up to but not including 180. 210 gives 390, then 30, then -150,
  // which is a view from the left. The second remainder is needed because % keeps the sign in
  // JavaScript: -190 gives -10, then 350, then 170.
  const turn = ((((horizontal + 180) % 360) + 360) % 360) - 180;
  const [view, chineseView] = viewWords(turn);
  const [elevation, chineseElevation] = elevationWords(vertical);
  const isBehind = Math.abs(turn) >= BEHIND;
  const prompt = textOf(settings.prompt).trim();
  return [
    "Create a new view of the same subject, retaining the reference image's visual style and medium: ",
    `${view}, ${elevation}. Move the viewpoint around the subject by ${horizontal} degrees horizontally and `,
    `${vertical} degrees vertically. Preserve the identity, materials and proportions; `,
    'reveal the surfaces visible from this new viewpoint.',
    isBehind
      ? ' The previously hidden opposite surface faces the viewer; the original front surface faces away.'
      : '',
    ' 以参考图中的主体为同一对象，将相机移动到新的机位，呈现主体的',
    `${chineseView}${chineseElevation}视图；相对参考机位水平视角 ${horizontal}°、垂直视角 ${vertical}°、`,
    shotWords(settings.shotSize),
    '。保留参考图的画风与媒介、主体身份、形状与材质，依据新机位呈现对应的可见表面和遮挡关系',
    prompt && `。${prompt}`,
  ].join('');
}

/**
 * A missing or null angle counts as 0, the reference viewpoint. Anything else that isn't a finite
 * number throws the given fault, so a numeric string is refused too.
 */
function angleOf(value: unknown, fault: string): number {
  const angle = value ?? 0;
  if (!isFiniteNumber(angle)) throw failure(fault);
  return angle;
}

/**
 * Expects a turn already brought within -180 to 180. The sign picks the side and the size picks
 * the band; a limit belongs to the band above it, so 22.5 is already a three-quarter view.
 */
function viewWords(turn: number): readonly [string, string] {
  const away = Math.abs(turn);
  const [side, chineseSide] = turn < 0 ? ['left', '左'] : ['right', '右'];
  if (away < 22.5) return ['front view', '正面'];
  if (away < 67.5) return [`${side} front three-quarter view`, `${chineseSide}前侧`];
  if (away < 112.5) return [`${side} side view`, `${chineseSide}侧面`];
  if (away < BEHIND) return [`${side} rear three-quarter view`, `${chineseSide}后侧`];
  return ['rear view, viewed from directly behind', '背面'];
}

function elevationWords(vertical: number): readonly [string, string] {
  if (vertical > TILT) return ['high angle looking down', '俯视'];
  return vertical < -TILT ? ['low angle looking up', '仰视'] : ['eye level', '平视'];
}

/**
 * Any other value, a missing one included, is taken as the medium shot.
 */
function shotWords(shotSize: unknown): string {
  if (shotSize === 'wide') return '远景';
  return shotSize === 'close' ? '特写' : '中景';
}
