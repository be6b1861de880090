// A result that could not be put on the canvas stays as a file. The node that it was made for says where.
import { type JsonObject, objectOf, textOf } from '../json-values.ts';

/** Older nodes have nothing but the text of the error. */
const TOLD = /^MEDIA_OUTPUT_RECOVERABLE:[A-Z_]+；生成结果已保留：([^\r\n\0]+?)；恢复导入该文件，/;
const MAX_PATH_LENGTH = 4096;

export const keptOutputText = (code: string, path: string): string =>
  `MEDIA_OUTPUT_RECOVERABLE:${code}；生成结果已保留：${path}；恢复导入该文件，不要再次付费生成。`;

export function keptOutputPathOfNode(data: JsonObject): string | undefined {
  const failure = objectOf(data.generationFailure);
  const path =
    failure.status === 'recoverable-output'
      ? textOf(failure.recoverableOutputPath)
      : TOLD.exec(textOf(data.errorMessage))?.[1];
  return path && path.length < MAX_PATH_LENGTH && !/[\r\n\0]/.test(path) ? path : undefined;
}
