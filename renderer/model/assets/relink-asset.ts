/*
 * Hands a picked file to the first relink method that the backend offers: the file itself, then
 * its path, then its bytes as base64 text. A path that can't be found, or an empty answer to one,
 * falls through to the bytes.
 */
import type { LocalBackend, RelinkRequest } from '../../../config/contracts/local-backend-api.ts';
import { toBase64 } from '../../backend/binary-read.ts';
import { requireUploadable, uploadName } from '../../backend/web-file-import.ts';

/** Gives an asset the content of a file, by the way that carries the largest. Nothing where there is none. */
export async function relinkAssetToFile(
  authority: LocalBackend,
  { file, ...target }: RelinkRequest,
): Promise<unknown> {
  for (const direct of ['projectRelinkAssetFromFile', 'projectRelinkAsset'] as const) {
    if (authority.offers(direct)) return authority[direct]({ ...target, file });
  }
  if (authority.offers('projectRelinkAssetPath')) {
    // A failed lookup counts as no path, so the bytes still get their turn.
    const sourcePath = await authority.resolveSelectedFilePath(file).catch(() => undefined);
    const answer = sourcePath && (await authority.projectRelinkAssetPath({ ...target, sourcePath }));
    if (answer) return answer;
  }
  if (!authority.offers('projectRelinkAssetBytes')) return undefined;
  const isUpload = authority.runtimeKind === 'web-local-backend';
  // Checked before the whole file is read into memory as text.
  if (isUpload) requireUploadable(file);
  return authority.projectRelinkAssetBytes({
    ...target,
    name: isUpload ? uploadName(file) : file.name,
    dataBase64: await toBase64(file),
  });
}
