import { bareHost } from '../../network/remote-url.ts';
import { isWithinDomain, VIDEO_PLATFORM } from '../../network/video-platform.ts';

const MEDIA_DOMAINS = [...VIDEO_PLATFORM.videoDomains, ...VIDEO_PLATFORM.imageDomains];

/** How media of the video platform are asked for, which only hands them to its own pages. */
export function platformAccess(
  sourceUrl: string,
  mediaUrl: string,
): { referer: string; userAgent: 'browser' } | undefined {
  const [page, media] = [sourceUrl, mediaUrl].map((address) => bareHost(new URL(address))) as [
    string,
    string,
  ];
  const isOwnMedia =
    isWithinDomain(page, VIDEO_PLATFORM.domain) &&
    MEDIA_DOMAINS.some((domain) => isWithinDomain(media, domain));
  return isOwnMedia ? { referer: VIDEO_PLATFORM.homePage, userAgent: 'browser' } : undefined;
}
