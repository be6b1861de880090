// Which workflows came as a file, from wherever. What they run as code, their user has not written: he reads it first.
import { ownMarks } from '../files/own-marks.ts';

/** By the digests of their files. */
export const importedWorkflows = ownMarks('imported-workflows');
