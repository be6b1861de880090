// What several tools take.
import { closed } from '../../../config/contracts/schema.ts';
import { COORDINATE } from '../../../config/contracts/values/place.ts';

/** A place on the canvas. */
export const POSITION = closed({ x: COORDINATE, y: COORDINATE });
