// What a removal of files would take away, as one reads it before saying yes.
import {
  isObject,
  isText,
  isWrittenDigest,
  type JsonObject,
  listOf,
} from '../../../config/contracts/json-values.ts';

/** As the files were found when the removal was planned. */
export interface RemovedFile {
  readonly path: string;
  /** Under which it can be read: the whole path of a project's own file can't. */
  readonly requestedPath?: string;
  readonly name: string;
  readonly directory: string;
  readonly kind: 'file' | 'directory';
  /** By which its user knows it, or what lies in it. */
  readonly formerNames?: readonly string[];
  /** It was deleted before: nobody can take it back then. */
  readonly isForGood?: true;
}

export interface RemovedFolder {
  readonly directory: string;
  readonly name: string;
  /** The folder around it. */
  readonly parent: string;
  readonly files: readonly RemovedFile[];
}

/** Nothing for a plan that can't be trusted. */
export function removedFiles({ fingerprint, targets }: JsonObject): RemovedFile[] {
  if (!isWrittenDigest(fingerprint)) return [];
  return listOf(targets).filter(
    (target): target is RemovedFile & JsonObject =>
      isObject(target) && isText(target.path) && isText(target.name),
  );
}

/** In the order in which the folders come first. */
export function byFolder(files: readonly RemovedFile[]): RemovedFolder[] {
  return [...Map.groupBy(files, ({ directory }) => directory)].map(([directory, own]) => {
    const path = directory.replace(/(?<![\\/])[\\/]+$/, '');
    const name = path.split(/[\\/]/).at(-1) ?? path;
    const parent = path.slice(0, path.length - name.length).replace(/(?<=[^\\/])[\\/]+$/, '');
    return { directory, name, parent: /^[a-z]:$/i.test(parent) ? `${parent}\\` : parent, files: own };
  });
}
