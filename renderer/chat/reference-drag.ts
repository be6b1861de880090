// Something of the project that is dragged into the chat to be named there.
import {
  type ComposerReference,
  isComposerReference,
} from '../../config/contracts/agents/composer-references.ts';
import { parsedJson } from '../../config/contracts/json-values.ts';

/**
 * Kept in lower case, because browsers lower the case of a format that is given to setData, while
 * `types.includes` compares exactly.
 */
export const REFERENCE_DRAG_TYPE = 'application/x-fabrio-reference';

/**
 * The code of a refusal tells which of the three checks failed.
 */
export type ReferenceDrop =
  | { readonly ok: true; readonly reference: ComposerReference }
  | { readonly ok: false; readonly code: string };

/**
 * `files` needs no more than a length, so a plain array will do in place of a FileList.
 */
type Dragged = Pick<DataTransfer, 'types' | 'getData'> & { readonly files: ArrayLike<File> };

export const dragReference = (data: DataTransfer, reference: ComposerReference): void =>
  data.setData(REFERENCE_DRAG_TYPE, JSON.stringify(reference));

/**
 * Files are refused first, even when a reference comes along with them. The payload is read last
 * and must pass isComposerReference, since any page can set this type with data of its own.
 */
export function checkReferenceDrop(data: Dragged): ReferenceDrop {
  if (data.files.length > 0) return { ok: false, code: 'FILE_MUST_BE_IMPORTED_TO_PROJECT' };
  if (!data.types.includes(REFERENCE_DRAG_TYPE)) return { ok: false, code: 'REFERENCE_DROP_UNSUPPORTED' };
  const reference = parsedJson(data.getData(REFERENCE_DRAG_TYPE));
  return isComposerReference(reference)
    ? { ok: true, reference }
    : { ok: false, code: 'REFERENCE_DROP_INVALID' };
}
