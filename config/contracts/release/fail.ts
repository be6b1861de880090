import { failure } from '../failure.ts';

/** Whoever reads the text gets the detail too: "RUNTIME_REPARSE_POINT_DENIED:C:\\x". */
export function fail(code: string, detail?: string | number): never {
  throw failure(code, detail === undefined ? {} : { text: `${code}:${detail}` });
}
