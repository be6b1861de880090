// The handles under which players read the films and sounds of a project: where pages get them and give them back, and the
// address of each.

export const MEDIA_STREAM_HANDLES = '/api/media/project-streams';

const FOLDER = '/files/project-streams/';
const STREAM_ID = /^[0-9a-f]{64}$/;

export const isMediaStreamId = (value: unknown): value is string =>
  typeof value === 'string' && STREAM_ID.test(value);

export const mediaStreamPath = (streamId: string): string => FOLDER + streamId;

/** Nothing for any other path. */
export const mediaStreamIdOf = (path: string): string | undefined =>
  path.startsWith(FOLDER) ? path.slice(FOLDER.length) : undefined;
