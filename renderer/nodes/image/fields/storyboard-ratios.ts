// The shapes that a cell of a storyboard may have.
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import {
  storyboardConfiguration,
  storyboardGridLayout,
} from '../../../media-actions/storyboard/storyboard-grid.ts';

/** Of a cell where one is chosen, else of the whole sheet. */
export function shownRatio(settings: JsonObject): string {
  try {
    const { cellRatio, ratio } = storyboardGridLayout(settings);
    return cellRatio ?? ratio;
  } catch {
    return storyboardConfiguration.defaultRatio;
  }
}
