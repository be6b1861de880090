import { type AcquireAddress, projectAssetUrls } from '../use-project-asset-url.ts';
import { acquireStreamAddress } from '../use-project-media-stream.ts';
import { createThumbnailDatabase } from './thumbnail-database.ts';
import { createThumbnailMemoryCache } from './thumbnail-memory-cache.ts';
import type { ThumbnailKind } from './thumbnail-request.ts';
import {
  createThumbnailGenerator,
  createThumbnailService,
  type ThumbnailService,
} from './thumbnail-service.ts';

const RETENTION_MS = 2000;

const acquireFileAddress: AcquireAddress = (wanted, settle) =>
  projectAssetUrls.acquire(wanted, RETENTION_MS, settle).release;

const services = new WeakMap<Document, ThumbnailService>();

/** One service for each document, so that a picture is made once however often it is shown. */
export function thumbnailsOf(page: Document): ThumbnailService {
  let service = services.get(page);
  if (!service) {
    const memory = createThumbnailMemoryCache((url) => {
      const picture = page.createElement('img');
      picture.src = url;
      return picture;
    });
    const database = createThumbnailDatabase(page.defaultView?.indexedDB);
    // A film of the page's own server needs only its first pieces; what comes from elsewhere can't be drawn.
    const isServed = page.location.protocol.startsWith('http');
    const wayTo = (type: ThumbnailKind) =>
      isServed && type === 'video' ? acquireStreamAddress : acquireFileAddress;
    service = createThumbnailService(memory, database, createThumbnailGenerator(page, wayTo));
    services.set(page, service);
  }
  return service;
}
