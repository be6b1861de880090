// Choosing files, a folder, or the name under which to save.
import { basename, dirname, isAbsolute, join } from 'node:path';
import type { DialogRequest } from './dialog-window.ts';
import { type FileDialogKind, type FileDialogOptions, fileDialogPage } from './file-dialog-page.ts';
import { createFolder, exists, isFolder, listFolder, nearestFolder, places } from './file-listing.ts';

export interface OpenFilesOptions extends FileDialogOptions {
  multiple?: boolean;
}

/** A name may have dots of its own: "cut v1.2", "Dr. No". */
const ENDING = /[^\\/]\.(?=\d*[a-z])[a-z\d]+$/i;

export async function fileRequest(
  kind: FileDialogKind,
  options: FileDialogOptions,
): Promise<DialogRequest<string[]>> {
  const saving = kind === 'save';
  const proposed = saving && options.path ? basename(options.path) : '';
  const wished = saving && options.path ? dirname(options.path) : options.path;
  // A bare file name says nothing about the place.
  const folder = await nearestFolder(wished && isAbsolute(wished) ? wished : undefined);
  return {
    size: { width: 800, height: 540 },
    minimum: { width: 600, height: 400 },
    page: String(fileDialogPage),
    values: { kind, options, proposed, folder, places: await places() },
    dismissed: [],
    channels(channels, finish) {
      channels.handle('list', (_, path, extensions) =>
        listFolder(String(path), (extensions as string[] | undefined) ?? []),
      );
      channels.handle('create-folder', (_, parent, name) => createFolder(String(parent), String(name)));
      channels.handle('accept', async (_, paths) => {
        const chosen = (paths as unknown[]).map(String);
        const folders = await Promise.all(chosen.map(isFolder));
        const wantsFolder = kind === 'folder';
        if (!chosen.length || folders.some((each) => each !== wantsFolder)) return false;
        finish(chosen);
        return true;
      });
      // Answers the file that would be replaced, or takes the name and answers nothing. The name may have changed since the
      // user agreed to replace one.
      channels.handle('save', async (_, parent, name, extension, replaced) => {
        const typed = String(name).trim();
        const target = isAbsolute(typed) ? typed : join(String(parent), typed);
        const path = ENDING.test(target) || !extension ? target : `${target}.${extension}`;
        if (!typed || (await isFolder(path)) || !(await isFolder(dirname(path)))) return '';
        if (replaced !== basename(path) && (await exists(path))) return basename(path);
        finish([path]);
        return null;
      });
    },
  };
}
