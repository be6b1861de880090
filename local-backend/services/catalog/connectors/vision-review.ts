// An older review script in projects takes paths below its project only: the ids of pictures become such paths for it.
import { realpathSync } from 'node:fs';
import { isAbsolute, relative, sep } from 'node:path';
import { isNonEmptyText, type JsonObject, textOf } from '../../../../config/contracts/json-values.ts';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { isInside, passesLink } from '../../../files/contained-path.ts';

const SCRIPT = /(?:^|[/\\])tools[/\\]codex_vision_review\.cjs$/i;

export interface ReviewedProjects {
  projectDirectory(projectId: string): string;
  getAsset(projectId: string, assetId: string): Promise<ProjectAsset | null | undefined>;
  /** The lower-case digest of a file. */
  digestOf(path: string): Promise<string>;
}

export async function compatibleVisionReviewArgs(
  { method, args, values }: { method: string; args: readonly string[]; values: JsonObject },
  projectId: unknown,
  projects: ReviewedProjects | undefined,
): Promise<JsonObject> {
  const { images } = values;
  const isAsset = (image: unknown): image is string => textOf(image).startsWith('asset:');
  if (method !== 'review_images' || !args.some((argument) => SCRIPT.test(argument))) return values;
  if (!Array.isArray(images) || !images.some(isAsset)) return values;
  if (!projects || !isNonEmptyText(projectId)) throw new Error('VISION_IMAGE_PROJECT_REQUIRED');
  const folder = realpathSync.native(projects.projectDirectory(projectId));

  const pathOf = async (assetId: string) => {
    const asset = await projects.getAsset(projectId, assetId);
    const path = asset?.artifactPath;
    const isUsable =
      asset?.kind === 'image' && (asset as { available?: boolean }).available !== false && !asset.tombstoned;
    if (!isUsable || !path || !isAbsolute(path)) throw new Error('VISION_IMAGE_ASSET_UNAVAILABLE');
    if (path === folder || !isInside(folder, path)) throw new Error('VISION_IMAGE_OUTSIDE_PROJECT');
    if (passesLink(folder, path)) throw new Error('VISION_IMAGE_SYMLINK_DENIED');
    if (asset.sha256 && (await projects.digestOf(path)) !== asset.sha256.toLowerCase()) {
      throw new Error('VISION_SOURCE_CHANGED');
    }
    return relative(folder, path).split(sep).join('/');
  };
  return {
    ...values,
    images: await Promise.all(images.map((image) => (isAsset(image) ? pathOf(image) : image))),
  };
}
