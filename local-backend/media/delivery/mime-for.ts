// The type under which a stored file is sent.

import { extname } from 'node:path';
import { mimeEssence } from '../../../config/contracts/values/mime-essence.ts';

const MIME: ReadonlyMap<string, string> = new Map([
  ['.html', 'text/html; charset=utf-8'],
  ['.htm', 'text/html; charset=utf-8'],
  ['.css', 'text/css; charset=utf-8'],
  ['.js', 'text/javascript; charset=utf-8'],
  ['.mjs', 'text/javascript; charset=utf-8'],
  ['.wasm', 'application/wasm'],
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.webp', 'image/webp'],
  ['.gif', 'image/gif'],
  ['.svg', 'image/svg+xml'],
  ['.mp4', 'video/mp4'],
  ['.webm', 'video/webm'],
  ['.mp3', 'audio/mpeg'],
  ['.wav', 'audio/wav'],
  ['.m4a', 'audio/mp4'],
  ['.ogg', 'audio/ogg'],
  ['.txt', 'text/plain; charset=utf-8'],
  ['.md', 'text/markdown; charset=utf-8'],
  ['.json', 'application/json; charset=utf-8'],
  ['.glb', 'model/gltf-binary'],
  ['.gltf', 'model/gltf+json'],
  ['.obj', 'model/obj'],
  ['.stl', 'model/stl'],
]);

export const UNKNOWN_TYPE = 'application/octet-stream';

/** `declared` is what a record or an upload says. */
export function mimeFor(filePath: string, declared?: unknown): string {
  const inferred = MIME.get(extname(filePath).toLowerCase());
  const type = typeof declared === 'string' && declared.includes('/') ? declared : undefined;
  const isGeneric = !type || mimeEssence(type) === UNKNOWN_TYPE;
  // A model that came in without a type is still shown as one.
  if (isGeneric && inferred?.startsWith('model/')) return inferred;
  return type ?? inferred ?? UNKNOWN_TYPE;
}
