// Finds where the film of a video page really lies.
import { failure, failureOf, messageOf } from '../../../config/contracts/failure.ts';
import type { ReferenceVideoLink } from '../../../config/contracts/media/vexlo-video-input.ts';
import { publicLookup } from '../../network/public-lookup.ts';
import { bareHost, validateRemoteUrl } from '../../network/remote-url.ts';
import { isReaderLacking, type LaunchOptions, type PublicVideoRuntime } from './public-video-runtime.ts';

export interface PublicVideoOptions extends Omit<LaunchOptions, 'timeout'> {
  /** The film with its sound, which may come apart; otherwise its picture is enough. */
  readonly complete?: boolean;
}

export type ResolvePublicVideoSource = typeof resolvePublicVideoSource;

const TIMEOUT_MS = 60_000;
const PICTURE = 'best[protocol=https]/bestvideo[protocol=https]';
const WHOLE_FILM = [
  'best[protocol=https][ext=mp4]',
  'bestvideo[protocol=https][ext=mp4][vcodec^=avc1]+bestaudio[protocol=https][ext=m4a]',
  'best[protocol=https]',
].join('/');
/** Some pages hide their films behind scripts; it looks for another program to run them than the one that is here. */
const SCRIPTS = ['--js-runtimes', `node:${process.execPath}`];
const OLDER = /no such option/i;
const RESTRAINED = [
  ...['--ignore-config', '--no-playlist', '--no-cache-dir'],
  ...['--socket-timeout', '15', '--retries', '1', '--extractor-retries', '1'],
];

/** Answers one address, or for a whole film those of its picture and of its sound. */
export async function resolvePublicVideoSource(
  link: Pick<ReferenceVideoLink, 'url'>,
  runtime: PublicVideoRuntime,
  { complete = false, ...options }: PublicVideoOptions = {},
): Promise<string[]> {
  const page = validateRemoteUrl(link.url);
  await publicLookup(bareHost(page));
  options.signal?.throwIfAborted();
  try {
    const args = [...RESTRAINED, '--format', complete ? WHOLE_FILM : PICTURE, '--get-url', '--', page.href];
    const ask = (more: readonly string[]) =>
      runtime.launch('yt_dlp', [...more, ...args], { ...options, timeout: TIMEOUT_MS });
    const { stdout } = await ask(SCRIPTS).catch((error) => {
      if (OLDER.test(messageOf(error))) return ask([]);
      throw error;
    });
    const addresses = stdout.trim().split(/\r?\n/);
    if (addresses.length > (complete ? 2 : 1)) throw failure('PUBLIC_VIDEO_SELECTION_NOT_UNIQUE');
    return addresses.map((address) => validateRemoteUrl(address).href);
  } catch (cause) {
    options.signal?.throwIfAborted();
    if (isReaderLacking(failureOf(cause))) throw cause;
    throw failure('PUBLIC_VIDEO_PLATFORM_UNAVAILABLE', {}, { cause });
  }
}
