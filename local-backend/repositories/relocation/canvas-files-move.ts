// The list of canvases and the copies of their documents, when their project gets another folder or id.
import { existsSync, lstatSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { isObject, isSameText, listOf, parsedJson } from '../../../config/contracts/json-values.ts';
import { replaceFileSync } from '../../files/atomic-file.ts';
import { rewriteProjectPaths } from '../../files/project-paths.ts';
import type { ProjectRelocation } from './database-paths.ts';

export interface CanvasFilesMove {
  /** A project may not take the id of one of its own canvases: both would lie in the same file. */
  requireFreeId(): void;
  /** Once the id is known to be free; may be repeated when it was cut short. */
  apply(): void;
}

const CANVAS_FILE = /^[a-zA-Z0-9][a-zA-Z0-9_-]{0,63}\.json$/;
const INDEX = 'index.json';

/** `storage` is the folder in which the project's files lie now. Changes nothing yet. */
export function prepareCanvasFilesMove(storage: string, relocation: ProjectRelocation): CanvasFilesMove {
  const { source, target, projectId, nextProjectId } = relocation;
  const folder = join(storage, 'canvases');
  const files = readCanvasFiles(folder);
  return {
    requireFreeId() {
      if (projectId === nextProjectId) return;
      const index: unknown = JSON.parse(files.get(INDEX)?.toString() ?? '{}');
      const canvases = isObject(index) ? listOf(index.canvases) : [];
      const isCanvas = canvases.some((entry) => isObject(entry) && entry.canvasId === nextProjectId);
      if (isCanvas || files.has(`${nextProjectId}.json`)) throw new Error('canvas_id_conflicts_with_project');
    },
    apply() {
      for (const [name, bytes] of files) {
        const nextName = name === `${projectId}.json` ? `${nextProjectId}.json` : name;
        const before = parsedJson(bytes.toString());
        const after = rewriteProjectPaths(before, source, target, projectId, nextProjectId);
        // A damaged copy goes along as it is.
        if (nextName !== name || !isSameText(after, before))
          replaceFileSync(join(folder, nextName), before === undefined ? bytes : JSON.stringify(after));
        if (nextName !== name) rmSync(join(folder, name));
      }
    },
  };
}

function readCanvasFiles(folder: string): Map<string, Buffer> {
  if (!existsSync(folder)) return new Map();
  if (lstatSync(folder).isSymbolicLink()) throw new Error('project_archive_symlink_forbidden');
  const names = readdirSync(folder).filter((name) => CANVAS_FILE.test(name));
  return new Map(
    names.map((name) => {
      const path = join(folder, name);
      if (!lstatSync(path).isFile()) throw new Error('project_archive_symlink_forbidden');
      return [name, readFileSync(path)];
    }),
  );
}
