/** The video platform whose media are only handed out to its own pages. */
export const VIDEO_PLATFORM = {
  domain: 'bilibili.com',
  homePage: 'https://www.bilibili.com/',
  videoDomains: ['bilivideo.com', 'bilivideo.cn'],
  imageDomains: ['hdslb.com', 'biliimg.com'],
} as const;

export function isWithinDomain(host: string, domain: string): boolean {
  return host === domain || host.endsWith(`.${domain}`);
}
