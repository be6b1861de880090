import { decodedText } from '../../../config/contracts/values/decoded-text.ts';

/** The words of a text file. `most` is the number of bytes to read. */
export async function textIn(file: Blob, most = file.size): Promise<string> {
  return decodedText(new Uint8Array(await file.slice(0, most).arrayBuffer()), most < file.size);
}
