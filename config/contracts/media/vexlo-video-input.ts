// Which links lead to a video that the program can fetch: a file, or a page of a known platform.

export type VideoPlatform = 'youtube' | 'bilibili' | 'douyin' | 'tiktok';

export type ReferenceVideoLink =
  { url: string; kind: 'file' } | { url: string; kind: 'platform'; platform: VideoPlatform };

/**
 * A page fits when its host equals one of the hosts exactly and its path passes the pattern;
 * subdomains must therefore be listed one by one.
 */
interface PlatformPages {
  platform: VideoPlatform;
  hosts: readonly string[];
  path: RegExp;
}

const MAX_LENGTH = 8192;
const VIDEO_FILE = /\.(mp4|m4v|mov|webm|mkv)$/i;
/**
 * One path segment with an optional closing slash: "/abc" and "/abc/" fit, "/abc/d" does not.
 */
const ONE_SEGMENT = /^\/[\w-]+\/?$/;
const WATCH_PAGE = '/watch';
const WATCHED = /^[\w-]{11}$/;

/** The first that fits counts. */
const PAGES: readonly PlatformPages[] = [
  {
    platform: 'youtube',
    hosts: ['youtube.com', 'www.youtube.com', 'm.youtube.com'],
    path: /^\/(?:watch$|shorts\/|live\/)/,
  },
  { platform: 'youtube', hosts: ['youtu.be'], path: ONE_SEGMENT },
  { platform: 'bilibili', hosts: ['bilibili.com', 'www.bilibili.com'], path: /^\/video\/(?:bv|av)/i },
  { platform: 'bilibili', hosts: ['b23.tv'], path: ONE_SEGMENT },
  { platform: 'douyin', hosts: ['douyin.com', 'www.douyin.com'], path: /^\/video\/\d/ },
  { platform: 'douyin', hosts: ['v.douyin.com'], path: ONE_SEGMENT },
  { platform: 'tiktok', hosts: ['tiktok.com', 'www.tiktok.com'], path: /^\/@[^/]+\/video\/\d/ },
  { platform: 'tiktok', hosts: ['vm.tiktok.com', 'vt.tiktok.com'], path: ONE_SEGMENT },
];

/** The link without what only tracks people, so that two links to one video are alike. */
export function identifyVexloVideoLink(value: unknown): ReferenceVideoLink | undefined {
  if (typeof value !== 'string' || value.length > MAX_LENGTH) return undefined;
  const url = URL.parse(value);
  // The parser leaves the port empty when it is the default of the protocol, so ":443" on https
  // passes while ":8443" is refused.
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password || url.port) return undefined;
  url.hash = '';
  // Tested before the platforms, so a file on a platform's host counts as a file. Its query stays,
  // as the file may not be served without it.
  if (VIDEO_FILE.test(url.pathname)) return { url: url.href, kind: 'file' };
  const pages = PAGES.find(({ hosts, path }) => hosts.includes(url.hostname) && path.test(url.pathname));
  if (!pages) return undefined;
  const watched = url.searchParams.get('v') ?? '';
  const isWatchPage = url.pathname === WATCH_PAGE;
  if (isWatchPage && !WATCHED.test(watched)) return undefined;
  // Only the watch page names its video in the query: "?t=3&v=abcdefghijk&list=x" shrinks to
  // "?v=abcdefghijk". Elsewhere the path names it and the whole query goes.
  url.search = isWatchPage ? `v=${watched}` : '';
  return { url: url.href, kind: 'platform', platform: pages.platform };
}
