// Words of an answer that a person points at, with what he says about them.
import { listOf } from '../json-values.ts';
import { type Of, read, record, text } from '../schema.ts';

const ANNOTATION = record({ id: text, quote: text, note: text, targetMessageId: text });
export type ResponseAnnotation = Of<typeof ANNOTATION>;

export const MAX_QUOTE = 500;
export const MAX_ANNOTATIONS = 120;
const MAX_NOTE = 4000;

export const responseAnnotations = (stored: unknown): ResponseAnnotation[] =>
  listOf(stored)
    .flatMap((value) => read(ANNOTATION, value) ?? [])
    .slice(0, MAX_ANNOTATIONS)
    .map(({ id, quote, note, targetMessageId }) => ({
      id,
      quote: quote.slice(0, MAX_QUOTE),
      note: note.slice(0, MAX_NOTE),
      targetMessageId,
    }));
