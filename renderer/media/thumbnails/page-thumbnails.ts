import { projectAssetUrls } from '../use-project-asset-url.ts';
import { createThumbnailDatabase } from './thumbnail-database.ts';
import { createThumbnailMemoryCache } from './thumbnail-memory-cache.ts';
import {
  createThumbnailGenerator,
  createThumbnailService,
  type ThumbnailService,
} from './thumbnail-service.ts';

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
    service = createThumbnailService(memory, database, createThumbnailGenerator(page, projectAssetUrls));
    services.set(page, service);
  }
  return service;
}
