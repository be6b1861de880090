// Puts a draft where its editor finds it: packed into an archive, or straight among the drafts of a Jianying on this
// machine. Either it is there whole, or nothing of it.
import { randomUUID } from 'node:crypto';
import { constants, realpathSync, statSync } from 'node:fs';
import { copyFile, mkdir, mkdtemp, open, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { discardFile, renameSyncWithSharingRetry, renameWithSharingRetry } from '../../files/atomic-file.ts';
import { isInside } from '../../files/contained-path.ts';
import { errorCode } from '../../files/error-code.ts';
import { makeFolderIn } from '../../files/folder-in.ts';
import { buildJianyingDraft, type JianyingDraftPackage } from './editing-draft.ts';
import type { DocumentPlan } from './export-plan.ts';
import type { NormalizedClipTimeline } from './export-timeline.ts';
import { planStoredZip, writeStoredZip } from './stored-zip.ts';

/**
 * The exportRoot matters only for an archive; an installed draft never touches it.
 */
export interface JianyingDraftExportRequest {
  readonly timeline: NormalizedClipTimeline;
  readonly assetPaths: ReadonlyMap<string, string>;
  readonly exportRoot: string;
  readonly flavor?: string;
  readonly subtitles?: DocumentPlan;
  /**
   * A wish rather than an order: it takes effect only for the flavor jianying and where its draft
   * folder is found. Otherwise an archive is made.
   */
  readonly installLocally?: boolean;
}

/**
 * The partial fields come with an archive only; an installation returns the identity, the counts
 * and its folder.
 */
export interface JianyingDraftExportResult
  extends Pick<JianyingDraftPackage, 'draftId' | 'mediaCount' | 'entryNames'>,
    Partial<Pick<JianyingDraftPackage, 'title' | 'duration' | 'draftContent' | 'draftMeta'>> {
  /** The archive, or the main file of the installed draft. */
  readonly output: string;
  readonly draftDirectory?: string;
}

/** Nothing where there is no Jianying. */
export function defaultJianyingDraftRoot(
  platform: string = process.platform,
  local = process.env.LOCALAPPDATA,
): string | undefined {
  if (platform !== 'win32' || !local) return undefined;
  try {
    // Links are resolved here, so the paths written into the draft name the real folder.
    const root = realpathSync(join(local, 'JianyingPro/User Data/Projects/com.lveditor.draft'));
    return statSync(root).isDirectory() ? root : undefined;
  } catch (error) {
    // A missing folder just means that there is nothing to install to. Other errors, such as a
    // denied access, are passed on instead of quietly turning into an archive.
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

export async function exportJianyingDraft({
  timeline,
  assetPaths,
  exportRoot,
  flavor = 'jianying',
  subtitles,
  installLocally = false,
}: JianyingDraftExportRequest): Promise<JianyingDraftExportResult> {
  const draftRoot = installLocally && flavor === 'jianying' ? defaultJianyingDraftRoot() : undefined;
  const draft = buildJianyingDraft(timeline, assetPaths, flavor, subtitles, draftRoot);
  if (draftRoot !== undefined) return installJianyingDraft(draft, draftRoot);
  // Leaves out what only serves the writing, so the result doesn't carry the data of all entries.
  const { entries, prefix: _, directory: __, ...described } = draft;
  // Planned before anything is created: a source that can't be packed, such as a folder, fails
  // with no trace on the disk.
  const plan = await planStoredZip(entries);
  await makeFolderIn(dirname(exportRoot), basename(exportRoot));
  const exportId = randomUUID();
  // Lies in the same folder as the final file, so that the renaming stays within one file system
  // and the archive appears under its name only when it is complete.
  const temporary = join(exportRoot, `.${exportId}.tmp.zip`);
  const output = join(exportRoot, `clip-${exportId}.${flavor}-draft.zip`);
  try {
    const archive = await open(temporary, 'wx');
    try {
      await writeStoredZip(archive.fd, plan);
    } finally {
      // Has to come before the renaming and the discarding, as Windows may refuse both for an open
      // file.
      await archive.close();
    }
    renameSyncWithSharingRetry(temporary, output);
  } catch (error) {
    discardFile(temporary);
    throw error;
  }
  return { output, ...described };
}

/** Takes a package that was built for this root. */
export async function installJianyingDraft(
  { directory, entries, prefix, draftId, mediaCount, entryNames }: JianyingDraftPackage,
  draftRoot: string,
): Promise<JianyingDraftExportResult> {
  // Made inside the root, so that the draft can be moved to its place by renaming instead of
  // copying.
  const stage = await mkdtemp(join(draftRoot, '.fabrio-'));
  try {
    // A package built without a root has no directory, and its media paths would be relative, so
    // it can't be installed.
    if (!directory || dirname(resolve(stage)) !== resolve(draftRoot)) {
      throw new Error('clip_draft_stage_outside_root');
    }
    // A folder within the stage: it is moved away at the end, and the stage stays behind to be
    // removed in either case.
    const assembly = join(stage, 'draft');
    await mkdir(assembly);
    for (const { name, data = '', sourcePath } of entries) {
      // The README tells how to unpack an archive.
      if (!name.startsWith(prefix)) continue;
      const target = resolve(assembly, name.slice(prefix.length));
      // Checked before anything is created for the entry. A name of "../out" behind the prefix
      // would land in the stage beside the draft, and one that is the prefix alone would be the
      // draft folder itself.
      if (target === assembly || !isInside(assembly, target)) {
        throw new Error('clip_draft_entry_outside_stage');
      }
      await mkdir(name.endsWith('/') ? target : dirname(target), { recursive: true });
      if (name.endsWith('/')) continue;
      // Both ways refuse to overwrite, so two entries of one name fail instead of one silently
      // replacing the other. Where the file system can, the copy shares its blocks with the
      // source; elsewhere it is an ordinary copy.
      if (sourcePath === undefined) await writeFile(target, data, { flag: 'wx' });
      else await copyFile(sourcePath, target, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
    }
    // Until here the editor's folder holds only the stage; this one step makes the finished draft
    // appear.
    await renameWithSharingRetry(assembly, directory);
  } finally {
    await rm(stage, { recursive: true, force: true });
  }
  const output = join(directory, 'draft_content.json');
  return { output, draftId, mediaCount, entryNames, draftDirectory: directory };
}
