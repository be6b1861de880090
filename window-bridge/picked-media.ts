// Reads a file that the user has picked.
import { CHANNELS } from '../config/contracts/ipc-channels.ts';
import type { MediaBytes, PickedMediaFile } from '../config/contracts/media/desktop-media.ts';
import type { Messaging } from './messaging.ts';

export async function readPickedMedia(
  { invoke, takeLentFile }: Pick<Messaging, 'invoke' | 'takeLentFile'>,
  path: string,
): Promise<MediaBytes> {
  const picked = (await invoke(CHANNELS.readMediaBytes, path)) as PickedMediaFile;
  const { size, lastModified, lentFile } = picked;
  // The browser refuses a file that was written since it was lent.
  const bytes = await takeLentFile(lentFile)
    ?.arrayBuffer()
    .catch(() => undefined);
  if (bytes?.byteLength !== size) throw new Error('WAVEFORM_MEDIA_CHANGED');
  return { bytes: new Uint8Array(bytes), size, lastModified };
}
