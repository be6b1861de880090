// Files that a back end has left in the work folder and wants kept beside the result: how a selection was found, and what a
// later one can go on from.
import { lstat, readFile, realpath } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { objectOf } from '../../../../config/contracts/json-values.ts';
import { pngSize } from './png-header.ts';

export interface ImageProcessingAttachment {
  readonly path: string;
  readonly role: string;
  readonly mimeType: 'image/png' | 'application/json';
  /** Of a picture: those of the source. */
  readonly width?: number;
  readonly height?: number;
}

const MOST = 16;
const ROLE = /^[a-z][a-z0-9-]{0,63}$/;
/** What the action writes itself. */
const RESERVED: readonly string[] = ['foreground', 'background', 'foreground-mask', 'editable-image-recipe'];
const TYPES = {
  'image/png': { extension: '.png', maxBytes: 16 * 1024 ** 2 },
  'application/json': { extension: '.json', maxBytes: 512 * 1024 },
} as const;

export async function imageProcessingAttachments(
  attachments: unknown,
  workDir: string,
  width: number,
  height: number,
): Promise<ImageProcessingAttachment[]> {
  if (attachments === undefined) return [];
  if (!Array.isArray(attachments) || attachments.length > MOST) {
    throw new Error('IMAGE_PROCESSING_ATTACHMENTS_INVALID');
  }
  const folder = await realpath(workDir);
  const roles = new Set<unknown>(RESERVED);
  const checked: ImageProcessingAttachment[] = [];
  for (const given of attachments) {
    const { file, role, mimeType } = objectOf(given);
    const type = typeof mimeType === 'string' && Object.hasOwn(TYPES, mimeType) ? mimeType : undefined;
    const isNamed =
      typeof file === 'string' &&
      basename(file) === file &&
      !/[\\/]|^\.\.?$/.test(file) &&
      typeof role === 'string' &&
      ROLE.test(role) &&
      !roles.has(role);
    if (!isNamed || !type) throw new Error('IMAGE_PROCESSING_ATTACHMENT_INVALID');
    roles.add(role);
    const path = join(folder, file);
    const { extension, maxBytes } = TYPES[type as keyof typeof TYPES];
    const found = await lstat(path);
    const isSound = found.isFile() && found.size >= 1 && found.size <= maxBytes && file.endsWith(extension);
    if (!isSound) throw new Error('IMAGE_PROCESSING_ATTACHMENT_INVALID');
    if (type === 'application/json') {
      JSON.parse(await readFile(path, 'utf8'));
      checked.push({ path: join(workDir, file), role, mimeType: type });
      continue;
    }
    const size = await pngSize(path);
    if (size?.width !== width || size.height !== height) {
      throw new Error('IMAGE_PROCESSING_ATTACHMENT_GEOMETRY_INVALID');
    }
    checked.push({ path: join(workDir, file), role, mimeType: 'image/png', width, height });
  }
  return checked;
}
