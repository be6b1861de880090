// A project's name as a part of the names of its files.
import { textOf } from '../../../config/contracts/json-values.ts';

const FORBIDDEN_IN_NAMES = /[<>:/\\|?*"\p{Cc}]/gu;
const MAX_FILE_NAME = 100;

/** No rule says that a stored title is a text. */
export const nameInFiles = (title: unknown, otherwise: string): string =>
  textOf(title).replace(FORBIDDEN_IN_NAMES, '_').slice(0, MAX_FILE_NAME).trim() || otherwise;
