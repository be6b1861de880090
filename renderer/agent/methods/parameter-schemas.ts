// What several tools take.
import { between, closed } from '../../../config/contracts/schema.ts';

const COORDINATE = between(-1_000_000, 1_000_000);
/** A place on the canvas. */
export const POSITION = closed({ x: COORDINATE, y: COORDINATE });
