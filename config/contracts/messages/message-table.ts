export type Language = 'zh' | 'en';

/** A value's place looks like `{name}`. */
export type Sentence = readonly [zh: string, en: string];

/** What people read, by the code of the failure. */
export type MessageTable = Readonly<Record<string, Sentence>>;
