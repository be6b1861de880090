import type { Failure } from '../failure.ts';

export type Language = 'zh' | 'en';

/** A value's place looks like `{name}`. */
export type Sentence = readonly [zh: string, en: string];

/** What people read, by the code of the failure. */
export type MessageTable = Readonly<Record<string, Sentence>>;

/** Something to say in whichever language: a text of the interface, or a failure. */
export type Said = string | Failure;
