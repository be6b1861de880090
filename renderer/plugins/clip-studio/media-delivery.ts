// Brings the files of a clip project to the page that edits it.
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  listOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type { HostMessageBody } from '../../../config/contracts/plugins/clip-editor-messages.ts';
import type { TimelineMediaEntry } from '../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { readProjectAssetBlob } from '../../media/resources/read-project-asset.ts';
import {
  acquireProjectMediaStream,
  type MediaStream,
  readMediaStream,
} from '../../media/use-project-media-stream.ts';
import { registerExitGuard } from '../../persistence/persistence-registry.ts';
import type { DeliveredMedia } from './align-project.ts';

/** Larger ones stay where they are, and are read piece by piece. */
const LARGE = 128 * 1024 * 1024;

type Medium = Pick<TimelineMediaEntry, 'id' | 'assetId' | 'name' | 'type'>;

export type MediaDelivery = ReturnType<typeof createMediaDelivery>;

export function createMediaDelivery(
  projectId: string,
  send: (message: HostMessageBody) => boolean,
  /** What is said in a sound. */
  wordsOf: (assetId: string) => string | undefined,
) {
  const delivered = new Map<string, DeliveredMedia>();
  /** What the page in the frame has. */
  const sent = new Set<string>();
  const streams: MediaStream[] = [];
  let takesAddresses = false;

  const note = ({ id, assetId, name }: Omit<Medium, 'type'>, size: number) => {
    sent.add(`${id} ${assetId}`);
    delivered.set(id, { assetId, name, size });
  };

  async function fileOf({ assetId, type }: Medium) {
    const stream =
      takesAddresses && type !== 'image'
        ? await acquireProjectMediaStream(projectId, assetId).catch(() => undefined)
        : undefined;
    if (stream && stream.size > LARGE) {
      streams.push(stream);
      return { size: stream.size, content: { address: stream.url, mimeType: stream.mimeType } };
    }
    const file =
      (stream && (await readMediaStream(stream))) ??
      (await readProjectAssetBlob({ projectId, assetKey: assetId }));
    return { size: file.size, content: { file } };
  }

  /** Once: a medium that the page has stays there. */
  async function deliver(medium: Medium): Promise<void> {
    const { id: mediaId, assetId, name } = medium;
    const version = `${mediaId} ${assetId}`;
    if (sent.has(version)) return;
    sent.add(version);
    const release = registerExitGuard('clip_editor_media_loading');
    try {
      const file = await fileOf(medium);
      const words = wordsOf(assetId);
      if (send({ type: 'host.asset', mediaId, name, ...(words && { words }), ...file.content }))
        note(medium, file.size);
    } catch (error) {
      sent.delete(version);
      throw error;
    } finally {
      release();
    }
  }

  return Object.freeze({
    delivered: delivered as ReadonlyMap<string, DeliveredMedia>,
    /** A page has been loaded, and has nothing yet. */
    begin(takes: boolean): void {
      sent.clear();
      takesAddresses = takes;
    },
    /** It came from there. */
    note,
    deliver,
    /** Each by itself: one that can't be read holds up no other. */
    async deliverAll({ mediaLibrary }: JsonObject): Promise<void> {
      const media = listOf(mediaLibrary)
        .filter(isObject)
        .filter(({ assetId }) => isNonEmptyText(assetId));
      const ends = await Promise.allSettled(
        media.map((item) =>
          deliver({ ...(item as TimelineMediaEntry), id: String(item.id), name: textOf(item.name) }),
        ),
      );
      const failed = ends.find((end) => end.status === 'rejected');
      if (failed) throw failed.reason;
    },
    dispose(): void {
      for (const stream of streams) stream.release();
    },
  });
}
