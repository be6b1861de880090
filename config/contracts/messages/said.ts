import type { Failure } from '../failure.ts';

/** Something to say in whichever language: a text of the interface, or a failure. */
export type Said = string | Failure;
