// A storyboard begins with the shots of the canvas: those that a script was cut into, or else those that a script there tells of.
import { parseShotScript } from '../../../config/canvas-model/story/shot-marks.ts';
import { shotScriptOf } from '../../../config/canvas-model/story/shot-script.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { compareClipStartTime } from '../../../config/contracts/media/clip-timeline-order.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { storyboardConfiguration } from './storyboard-grid.ts';
import { suggestedStoryboardShot } from './storyboard-shots.ts';

const { maximumColumns, maximumRows, planMaximumLength } = storyboardConfiguration;
const MOST = maximumColumns * maximumRows;
const MAX_WORDS = Math.floor(planMaximumLength / MOST);
/** Between the words of two shots, which may hold anything that can be typed. */
const BETWEEN = '\0';

/** As one text, so that it is the same as long as the words are. */
export function scriptedShots({ nodes }: CanvasDocument): string {
  const clips = nodes.filter(({ type }) => type === 'clip').toSorted(compareClipStartTime);
  const told = clips.map((clip) => dataOf(clip).prompt?.trim() ?? '').filter(Boolean);
  const script =
    told.length > 0 ? undefined : nodes.find((node) => node.type === 'text' && shotScriptOf(node));
  const words = script ? parseShotScript(shotScriptOf(script)).map(({ text }) => text) : told;
  return words
    .slice(0, MOST)
    .map((text) => text.slice(0, MAX_WORDS))
    .join(BETWEEN);
}

/** The same settings where their user has chosen shots or a grid already. */
export function withScriptedShots(settings: JsonObject, scripted: string): JsonObject {
  if (
    !scripted ||
    [settings.storyboardShots, settings.columns, settings.rows].some((each) => each !== undefined)
  ) {
    return settings;
  }
  const words = scripted.split(BETWEEN);
  const { columns, rows } = gridFor(words.length);
  const storyboardShots = Array.from({ length: columns * rows }, (_, index) => {
    const shot = suggestedStoryboardShot(index, Math.floor(index / columns) + 1, (index % columns) + 1);
    return { ...shot, description: words[index] ?? '' };
  });
  return { ...settings, columns, rows, storyboardShots };
}

/** With as few empty cells as there can be, and as square as that allows. */
function gridFor(count: number): { columns: number; rows: number } {
  const grids = Array.from({ length: maximumColumns }, (_, at) => {
    const columns = at + 1;
    return { columns, rows: Math.ceil(count / columns) };
  }).filter(({ rows }) => rows <= maximumRows);
  const cost = ({ columns, rows }: { columns: number; rows: number }) =>
    (columns * rows - count) * 2 + Math.abs(columns - rows);
  return grids.reduce((best, grid) => (cost(grid) <= cost(best) ? grid : best));
}
