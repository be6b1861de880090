// The shots of a storyboard: one camera with its description for each cell.
import { failure } from '../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isObject,
  isTextUpTo,
  type JsonObject,
  listOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { scopeStoryboardInstructions } from '../../../config/contracts/models/storyboard/storyboard-instructions.ts';
import {
  gridCount,
  type StoryboardGridLayout,
  type StoryboardSettings,
  storyboardConfiguration,
  storyboardGridLayout,
} from './storyboard-grid.ts';

/**
 * A shot carries its own cell, so its place in an array says nothing about where it belongs.
 */
export interface StoryboardShot {
  /** Both count from 1. */
  readonly row: number;
  readonly column: number;
  readonly description: string;
  /** In degrees around the subject. */
  readonly angle: number;
  readonly verticalAngle: number;
  /**
   * One of the values listed in the configuration's shotSizes.
   */
  readonly shotSize: string;
}

const { maximumColumns, maximumRows, shotSizes, planMaximumLength } = storyboardConfiguration;

/**
 * Builds a new object from the known fields only, so extra keys in stored data are left behind.
 */
export function checkStoryboardShot(shot: unknown): StoryboardShot {
  if (!isObject(shot)) throw failure('storyboard_shot_invalid');
  const { descriptionMaximumLength, horizontalRange, verticalRange } = storyboardConfiguration;
  const { description, angle, verticalAngle, shotSize } = shot;
  // Measured against the largest grid allowed, not the present one. That is what lets a shot
  // outside a shrunken grid stay stored.
  const row = gridCount(shot.row, maximumRows);
  const column = gridCount(shot.column, maximumColumns);
  if (!isTextUpTo(description, descriptionMaximumLength)) throw failure('storyboard_shot_words_too_long');
  if (!isWithin(horizontalRange, angle) || !isWithin(verticalRange, verticalAngle)) {
    throw failure('storyboard_shot_angle_invalid');
  }
  const size = shotSizes.find(({ value }) => value === shotSize);
  if (!size) throw failure('storyboard_shot_size_unknown');
  return { row, column, description, angle, verticalAngle, shotSize: size.value };
}

/**
 * Both ends are included. A bound that the configuration leaves out counts as 0.
 */
const isWithin = ([lowest = 0, highest = 0]: readonly number[], value: unknown): value is number =>
  isFiniteNumber(value) && value >= lowest && value <= highest;

/**
 * Checks the shots by themselves: that there is at least one, no more than the largest grid holds,
 * and no two in one cell. Whether they fill the present grid is for storyboardShotPlan to say.
 */
export function checkStoryboardShots(shots: unknown): StoryboardShot[] {
  if (!Array.isArray(shots) || shots.length < 1 || shots.length > maximumRows * maximumColumns) {
    throw failure('storyboard_shots_incomplete');
  }
  const checked = shots.map(checkStoryboardShot);
  // Equal cells fall together in the set, so a smaller set means that two shots claim one cell.
  if (new Set(checked.map(({ row, column }) => `${row}:${column}`)).size !== checked.length) {
    throw failure('storyboard_shots_overlap');
  }
  return checked;
}

/** Cells are counted from 0, row by row. */
export const suggestedStoryboardShot = (index: number, row: number, column: number): StoryboardShot => ({
  ...(storyboardConfiguration.suggestedShots[index] ?? storyboardConfiguration.defaultShot),
  row,
  column,
});

/**
 * Gives exactly one shot for each cell, row by row. Stored shots are looked up by their cell and
 * replace the suggestions altogether: a gap among them throws instead of being filled. Use
 * resizeStoryboardShots first when a grid changes.
 */
export function storyboardShotPlan(settings: StoryboardSettings): StoryboardShot[] {
  const stored = storedShots(settings);
  const shots = cellsOf(storyboardGridLayout(settings)).map(({ row, column }, index) => {
    const shot = stored ? shotAt(stored, row, column) : suggestedStoryboardShot(index, row, column);
    if (!shot) throw failure('storyboard_shots_missing');
    return shot;
  });
  // Counts only shots inside the present grid; words kept for cells outside it don't use up the
  // limit.
  const length = shots.reduce((sum, { description }) => sum + description.length, 0);
  if (length > planMaximumLength) throw failure('storyboard_words_too_long');
  return shots;
}

/**
 * Only undefined means that nothing was stored. Null is checked like any other value and throws.
 */
const storedShots = ({ storyboardShots }: StoryboardSettings) =>
  storyboardShots === undefined ? undefined : checkStoryboardShots(storyboardShots);

const shotAt = (shots: readonly StoryboardShot[], row: number, column: number) =>
  shots.find((shot) => shot.row === row && shot.column === column);

/**
 * With 3 columns, index 4 becomes row 2, column 2. The order matters, because the suggested shots
 * are picked by this index.
 */
const cellsOf = ({ columns, rows }: StoryboardGridLayout) =>
  Array.from({ length: columns * rows }, (_, index) => ({
    row: Math.floor(index / columns) + 1,
    column: (index % columns) + 1,
  }));

export function storyboardPlanText(settings: StoryboardSettings): StoryboardGridLayout & { plan: string } {
  const lines = storyboardShotPlan(settings).map(
    (shot) => `第 ${shot.row} 行第 ${shot.column} 列：${shotText(shot)}`,
  );
  // The layout comes along with the text, and both are read from the same settings, so the cell
  // positions in the words match the returned columns and rows.
  return { ...storyboardGridLayout(settings), plan: lines.join('；') };
}

/**
 * A blank description gives way to a sentence that asks for the cell's own framing and camera, so
 * the text has no empty beginning.
 */
function shotText({ description, angle, verticalAngle, shotSize }: StoryboardShot): string {
  const size = shotSizes.find(({ value }) => value === shotSize)?.label;
  const camera = `相对参考机位水平 ${angle}°、垂直 ${verticalAngle}°`;
  return `${description.trim() || '按本格的景别与机位拍摄'}；${size}；${camera}`;
}

/**
 * For a model that makes each cell as a picture of its own: what was asked of the whole sheet is asked of each. One that was
 * trained on angles takes the camera by itself.
 */
export function storyboardCells(settings: StoryboardSettings) {
  // Settings without stored shots are treated as the older form. The instructions are then scoped
  // under that flag, and the shots below are the suggested ones.
  const legacySequence = settings.storyboardShots === undefined;
  const scope = scopeStoryboardInstructions(textOf(settings.prompt).trim(), { legacySequence });
  const { sequenceInstruction, sharedCreativeDirection } = scope;
  // Empty parts are dropped before joining, so no stray full stop appears: "猫" with "水彩" gives
  // "猫。水彩", and with nothing shared just "猫".
  const withShared = (text: string) => [text, sharedCreativeDirection].filter(Boolean).join('。');
  // Two texts for each cell: prompt spells out size and camera in words, while creativePrompt
  // leaves them out, for a model that takes them from the camera field.
  const shots = storyboardShotPlan(settings).map((shot) => {
    const { angle: horizontal, verticalAngle: vertical, shotSize, description } = shot;
    return {
      ...shot,
      prompt: withShared(shotText(shot)),
      creativePrompt: withShared(description.trim()),
      camera: { horizontal, vertical, shotSize },
    };
  });
  return { ...storyboardGridLayout(settings), sequenceInstruction, sharedCreativeDirection, shots };
}

/** A shot outside the new grid stays: a larger one finds it again. */
export function resizeStoryboardShots(
  settings: StoryboardSettings,
  columns: number,
  rows: number,
): StoryboardSettings {
  const next = { ...settings, columns, rows };
  // Throws if the new grid or the ratio in the settings is not allowed, before any shot is added.
  const cells = cellsOf(storyboardGridLayout(next));
  // Reads the old settings, not the new grid. A suggestion depends on the cell's index, and row 2,
  // column 1 is index 2 in two columns but 3 in three. Fixing the old suggestions first lets the
  // existing cells keep their shots.
  const shots = storedShots(settings) ?? storyboardShotPlan(settings);
  const added = cells.flatMap(({ row, column }, index) =>
    shotAt(shots, row, column) ? [] : suggestedStoryboardShot(index, row, column),
  );
  // New shots go at the end, so the stored order need not be row by row. Readers must look shots
  // up by cell.
  return { ...next, storyboardShots: [...shots, ...added] };
}

export function updateStoryboardShot(
  settings: StoryboardSettings,
  row: number,
  column: number,
  patch: JsonObject,
): StoryboardSettings {
  const { columns, rows } = storyboardGridLayout(settings);
  // Written as a negation so that NaN, which fails every comparison, is refused too.
  if (!(row >= 1 && row <= rows && column >= 1 && column <= columns)) {
    throw failure('storyboard_cell_unknown');
  }
  // Same grid, but now each of its cells has a stored shot. Without this there might be no shot
  // for the patch to change.
  const whole = resizeStoryboardShots(settings, columns, rows);
  const shots = listOf(whole.storyboardShots) as StoryboardShot[];
  // The patched shot is checked as a whole, so one wrong value throws and the settings given stay
  // untouched. Only that shot is checked here; two shots in one cell would be found when the plan
  // is next read.
  const storyboardShots = shots.map((shot) =>
    shot.row === row && shot.column === column ? checkStoryboardShot({ ...shot, ...patch }) : shot,
  );
  return { ...whole, storyboardShots };
}
