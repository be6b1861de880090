// Handles under which players read a sound or a video: they can't send a session token, so the handle is the permission.
// It lasts until it is released, lies idle for hours, or its file changes.
import { randomBytes } from 'node:crypto';
import { requirePayload, requireProjectId } from '../../../config/contracts/identifiers.ts';
import { isMediaStreamId, mediaStreamPath } from '../../../config/contracts/media/media-streams.ts';
import type { MediaDeliveryService, MediaStreamDescriptor } from './media-delivery-service.ts';

export interface ProjectMediaStreamHandle {
  projectId: string;
  assetId: string;
  streamId: string;
  streamPath: string;
  mimeType: string;
  size: number;
  /** Milliseconds since the epoch; every read puts it off. */
  expiresAt: number;
}

interface Entry {
  /** The phone that it was given to, and nothing for this machine. Nobody else reads it. */
  phone: string | undefined;
  projectId: string;
  assetId: string;
  filePath: string;
  version: string;
  expiresAt: number;
  /** What ends the reads that are under way. */
  readers: Set<() => void>;
}

export interface StreamAuthorityOptions {
  now?(): number;
  randomId?(): string;
  idleMs?: number;
  maxStreams?: number;
}

export type ProjectMediaStreamAuthority = ReturnType<typeof createProjectMediaStreamAuthority>;

export const STREAM_IDLE_MS = 6 * 60 * 60_000;
const MAX_STREAMS = 512;

export function createProjectMediaStreamAuthority(
  mediaService: Pick<MediaDeliveryService, 'streamDescriptor'>,
  {
    now = Date.now,
    randomId = () => randomBytes(32).toString('hex'),
    idleMs = STREAM_IDLE_MS,
    maxStreams = MAX_STREAMS,
  }: StreamAuthorityOptions = {},
) {
  const entries = new Map<string, Entry>();

  function remove(streamId: string): void {
    const entry = entries.get(streamId);
    entries.delete(streamId);
    for (const stop of entry?.readers ?? []) stop();
    entry?.readers.clear();
  }

  function live(streamId: string): Entry {
    const entry = entries.get(streamId);
    if (entry && entry.expiresAt > now()) return entry;
    remove(streamId);
    throw new Error('project_media_stream_unavailable');
  }

  return Object.freeze({
    async acquire(payload: unknown, phone?: string): Promise<ProjectMediaStreamHandle> {
      for (const [streamId, { expiresAt }] of entries) if (expiresAt <= now()) remove(streamId);
      const refuseTooMany = () => {
        if (entries.size >= maxStreams) throw new Error('project_media_stream_limit');
      };
      refuseTooMany();
      const described = await mediaService.streamDescriptor(payload);
      // Others were served meanwhile.
      refuseTooMany();
      const { projectId, assetId, filePath, version, mimeType, size } = described;
      const streamId = randomId();
      if (!isMediaStreamId(streamId) || entries.has(streamId)) {
        throw new Error('project_media_stream_id_invalid');
      }
      const expiresAt = now() + idleMs;
      entries.set(streamId, { phone, projectId, assetId, filePath, version, expiresAt, readers: new Set() });
      return {
        projectId,
        assetId,
        streamId,
        streamPath: mediaStreamPath(streamId),
        mimeType,
        size,
        expiresAt,
      };
    },

    /** The file as it is now, for one read. */
    async resolve(streamId: string, phone?: string): Promise<MediaStreamDescriptor> {
      const entry = live(streamId);
      if (entry.phone !== phone) throw new Error('project_media_stream_unavailable');
      const { projectId, assetId } = entry;
      const described = await mediaService.streamDescriptor({ projectId, assetId });
      if (entries.get(streamId) !== entry) throw new Error('project_media_stream_unavailable');
      if (described.filePath !== entry.filePath || described.version !== entry.version) {
        remove(streamId);
        throw new Error('project_media_changed');
      }
      entry.expiresAt = now() + idleMs;
      return described;
    },

    /** Answers what forgets the read once it has ended. */
    track(streamId: string, stop: () => void): () => void {
      const { readers } = live(streamId);
      readers.add(stop);
      return () => void readers.delete(stop);
    },

    release(payload: unknown): { ok: true } {
      const { projectId, streamId } = requirePayload(payload);
      requireProjectId(projectId);
      if (!isMediaStreamId(streamId)) throw new Error('project_media_stream_id_invalid');
      const entry = entries.get(streamId);
      if (entry && entry.projectId !== projectId) throw new Error('project_media_scope_mismatch');
      remove(streamId);
      return { ok: true };
    },
  });
}
