// A 3D stage seen from above, as its card shows it: what is taken back on the canvas can be seen there.
import { isFiniteNumber, listOf, objectOf } from '../../../../config/contracts/json-values.ts';
import {
  type DirectorScene,
  PRIMARY_CAMERA,
  type Vector,
} from '../../../../config/contracts/plugins/director/scene.ts';
import { isVector } from '../../../../config/contracts/plugins/director/scene-data.ts';

export interface PlanMark {
  readonly id: string;
  readonly kind: 'figure' | 'thing' | 'camera';
  /** In metres; y runs towards the viewer. */
  readonly x: number;
  /**
   * Taken from z in the scene; the height has no place in a plan.
   */
  readonly y: number;
  /** In degrees, clockwise: 0 looks to the back of the stage. */
  readonly turn: number;
}

export interface StagePlan {
  readonly marks: readonly PlanMark[];
  readonly box: { readonly x: number; readonly y: number; readonly width: number; readonly height: number };
  /**
   * From the last entry of the operation history; undefined when there is none or its time isn't a
   * number.
   */
  readonly changedAt: number | undefined;
}

/**
 * What markOf needs from an entry. Stored lists are cast to this without a check, so markOf tests
 * the position itself.
 */
interface Placed {
  readonly id: string;
  readonly position: Vector;
  readonly rotationY?: number;
  readonly visible?: boolean;
}

/**
 * The least width and height of the box, in metres, so that a single mark isn't blown up to fill
 * the card.
 */
const SMALLEST = 6;
/**
 * Room on each side beyond the outermost marks, which are points when the box is measured.
 */
const MARGIN = 1;

export function stagePlan(scene: Partial<DirectorScene>): StagePlan {
  const { cameraPos, cameraTarget } = scene;
  const cameras = listOf(scene.cameras) as DirectorScene['cameras'] & object;
  // The primary camera can be in the list or be given only by cameraPos and cameraTarget. It is
  // added from those two only when the list lacks it; otherwise it would appear twice under one
  // id.
  const hasMain = cameras.some(({ id }) => id === PRIMARY_CAMERA);
  const main = { id: PRIMARY_CAMERA, position: cameraPos as Vector, lookAt: cameraTarget as Vector };
  const things = [scene.props, scene.models, scene.codeModels].flatMap((each) => listOf(each) as Placed[]);
  // The order is the order of painting: SVG draws later marks over earlier ones, so figures cover
  // things and cameras cover both.
  const marks = [
    ...things.flatMap(markOf('thing')),
    ...(listOf(scene.actors) as Placed[]).flatMap(markOf('figure')),
    ...(hasMain ? cameras : [main, ...cameras]).flatMap(({ id, position, lookAt }) => {
      // A camera without a usable target still gets a mark, turned to 0. The minus on the next
      // line cancels the one in markOf, since turnTowards already counts clockwise.
      const turn = isVector(position) && isVector(lookAt) ? turnTowards(position, lookAt) : 0;
      return markOf('camera')({ id, position, rotationY: -turn });
    }),
  ];
  const { createdAt } = objectOf(listOf(scene.operationHistory).at(-1));
  return { marks, box: boxAround(marks), changedAt: isFiniteNumber(createdAt) ? createdAt : undefined };
}

/**
 * Gives a list of one mark or none, for flatMap. Only visible: false hides an entry; a missing
 * flag counts as visible. rotationY runs against the clockwise turn, hence the minus, and "|| 0"
 * makes a plain 0 of -0.
 */
const markOf =
  (kind: PlanMark['kind']) =>
  ({ id, position, rotationY = 0, visible }: Placed): PlanMark[] =>
    visible === false || !isVector(position)
      ? []
      : [{ id, kind, x: position[0], y: position[2], turn: -rotationY || 0 }];

/**
 * The angle on the floor, in whole degrees. From [0, 1, 5] to [5, 1, 0] both differences are 5,
 * which gives 45. A camera looking straight down has two zeros and gets 0.
 */
const turnTowards = ([x, , z]: Vector, [toX, , toZ]: Vector): number =>
  Math.round((Math.atan2(toX - x, z - toZ) * 180) / Math.PI);

function boxAround(marks: readonly PlanMark[]): StagePlan['box'] {
  // Centres the length on the marks. Places 0 and 12 give length 14 and start -1, so the span ends
  // at 13; a single place 3 gives length 6 and start 0.
  const span = (places: readonly number[]) => {
    const [least, most] = [Math.min(...places), Math.max(...places)];
    const length = Math.max(SMALLEST, most - least + 2 * MARGIN);
    return { start: (least + most - length) / 2, length };
  };
  // Without marks the least and the most would be infinite and the start NaN, so an empty stage
  // gets a fixed box around the origin.
  if (marks.length === 0) return { x: -SMALLEST / 2, y: -SMALLEST / 2, width: SMALLEST, height: SMALLEST };
  const [across, along] = [span(marks.map(({ x }) => x)), span(marks.map(({ y }) => y))];
  return { x: across.start, y: along.start, width: across.length, height: along.length };
}
