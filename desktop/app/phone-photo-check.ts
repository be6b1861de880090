// Part of the check of a release: a photo of a phone comes into a project as a picture that pages can show. It takes an ffmpeg that
// reads HEVC, and not every build does.
import { messageOf } from '../../config/contracts/failure.ts';
import type { AppWindow } from '../runtime/desktop-runtime.ts';

/** As phones write it: HEIC, of two tiles, held on its side, in colours of its own. */
const PHOTO = [
  'AAAAGGZ0eXBoZWljAAAAAG1pZjFoZWljAAAByW1ldGEAAAAAAAAAIWhkbHIAAAAAAAAAAHBpY3QAAAAAAAAAAAAAAAAAAAAA',
  'DnBpdG0AAAAAAAMAAAA6aWxvYwAAAABEAAADAAEAAAABAAAB6QAAABgAAgAAAAEAAAIBAAAAJAADAAAAAQAAAiUAAAAMAAAA',
  'TWlpbmYAAAAAAAMAAAAVaW5mZQIAAAAAAQAAaHZjMQAAAAAVaW5mZQIAAAAAAgAAaHZjMQAAAAAVaW5mZQIAAAAAAwAAZ3Jp',
  'ZAAAAAAcaXJlZgAAAAAAAAAQZGltZwADAAIAAQACAAAA62lwcnAAAADDaXBjbwAAAHdodmNDAQAAAAAAAAAAAAAAAAAAAAAA',
  'AAAAAwMgAAEAGEABDAH//wQIAAADAJ+oAAADAAAeugJAACEAAQAqQgEBBAgAAAMAn6gAAAMAAB6gIIEFlupJMrwFuBAQMCAA',
  'AAMAIAAABkEAIgABAAdEAcFysCJAAAAAFGlzcGUAAAAAAAAAQAAAAEAAAAAUaXNwZQAAAAAAAABgAAAAQAAAAAlpcm90AQAA',
  'ABNjb2xybmNseAAMAA0ABoAAAAAgaXBtYQAAAAAAAAADAAECAQIAAgIBAgADAwMEBQAAAFBtZGF0AAAAFCgBr3jrAgH/vCaD',
  'fIz/DB1FR5wAAAAAICgBrxuA4wmj/99PEHbse/0O0F//xh9j/V+FfVl9EX/gAAEAAQAAAGAAAABA',
].join('');
const SHOWN = 'image/jpeg';

/** Why it doesn't; nothing where it does. */
export async function phonePhotoFault(
  window: Pick<AppWindow, 'page'>,
  projectId: string,
): Promise<string | undefined> {
  try {
    const mimeType = await window.page.evaluate(`(${bringIn})(${JSON.stringify([projectId, PHOTO])})`);
    return mimeType === SHOWN ? undefined : `it came in as ${mimeType}`;
  } catch (error) {
    return messageOf(error).split('\n', 1)[0];
  }
}

/** Runs in the page, and takes nothing along. */
async function bringIn([projectId, dataBase64]: [string, string]): Promise<unknown> {
  const backend = window.localBackend!;
  const { revision: expectedRevision } = await backend.projectOpen!({ projectId });
  const item = { kind: 'image', nodeId: 'phone-photo', name: 'IMG_0001.HEIC', dataBase64 };
  const answer = await backend.projectImportAssetsBytes!({ projectId, expectedRevision, items: [item] });
  const [placement] = (answer as { placements: { assetId: string }[] }).placements;
  const { assetId } = placement!;
  return (await backend.projectReadAssetBytes!({ projectId, assetId })).mimeType;
}
