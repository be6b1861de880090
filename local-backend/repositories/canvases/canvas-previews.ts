// One small picture of each canvas for the gallery, kept beside the canvas documents: storing one raises no revision.
import {
  type CanvasPicture,
  type CanvasPreview,
  type CanvasPreviewSummary,
  MAX_PREVIEW_BASE64,
  MAX_PREVIEW_BYTES,
  type StoredCanvasPreview,
} from '../../../config/contracts/canvas-preview.ts';
import { PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import {
  isFiniteNumber,
  isObject,
  type JsonObject,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { databaseFile } from '../database/database-image.ts';
import { savedWrite } from '../database/saved-write.ts';
import { withSqlitePageReader } from '../database/sqlite-pages.ts';
import type { ProjectStore } from '../projects/project-store.ts';

/**
 * Checks the id and the picture before the write begins, so refused input leaves an earlier
 * preview as it was. A canvas has one row at most: storing again replaces both picture and time.
 */
export function setCanvasPreview(store: ProjectStore, canvasId: unknown, preview: unknown) {
  if (!isCanvasId(canvasId)) throw new Error('canvas_preview_invalid');
  const record = normalizePreview(preview);
  const updatedAt = Date.now();
  savedWrite(store, () =>
    store.image.db.run(
      `INSERT INTO canvas_previews (canvas_id, preview_json, updated_at) VALUES (?, ?, ?)
       ON CONFLICT (canvas_id) DO UPDATE SET preview_json = excluded.preview_json, updated_at = excluded.updated_at`,
      canvasId,
      JSON.stringify(record),
      updatedAt,
    ),
  );
  // Only a blank record has this member at all, so its presence is enough to tell.
  return { ok: true as const, projectId: store.projectId, canvasId, updatedAt, blank: 'blank' in record };
}

/**
 * Gives the gallery all but the picture text, by canvas id. A canvas without a readable preview
 * has no entry.
 */
export function listCanvasPreviews(store: ProjectStore): Record<string, CanvasPreviewSummary> {
  const summaries: [string, CanvasPreviewSummary][] = [];
  for (const row of store.image.db.all<PreviewRow>('SELECT * FROM canvas_previews')) {
    const preview = readRow(row);
    if (!preview) continue;
    // A blank record has no data, which makes hasData false below.
    const { data, ...summary } = preview as Partial<CanvasPicture>;
    summaries.push([row.canvas_id, { ...summary, hasData: Boolean(data) } as CanvasPreviewSummary]);
  }
  return Object.fromEntries(summaries);
}

/** Read from the file: a list shows many projects, and none of them is opened for its picture. */
export function getCanvasPreview(projectDirectory: string, canvasId: unknown): StoredCanvasPreview | null {
  const file = databaseFile(projectDirectory);
  // A malformed id gets the same answer as a canvas without a preview.
  if (file === undefined || !isCanvasId(canvasId)) return null;
  return withSqlitePageReader(file, ({ tables, rows }) => {
    const table = tables.get('canvas_previews');
    // The numbers are column positions: id, JSON, time. No SQL runs here, so the rows are searched
    // in turn. A database without the table simply has no preview.
    const row = table === undefined ? undefined : rows(table, [0, 1, 2]).find(([id]) => id === canvasId);
    if (!row) return null;
    const [, preview, updatedAt] = row;
    return (
      readRow({ canvas_id: canvasId, preview_json: String(preview), updated_at: Number(updatedAt) }) ?? null
    );
  });
}

/**
 * The answer tells whether the id was well formed, not whether there was a row to delete.
 */
export function deleteCanvasPreview(store: ProjectStore, canvasId: unknown): { ok: boolean } {
  if (!isCanvasId(canvasId)) return { ok: false };
  savedWrite(store, () => store.image.db.run('DELETE FROM canvas_previews WHERE canvas_id = ?', canvasId));
  return { ok: true };
}

/** The preview as it is stored: members that no reader knows are dropped. */
export function normalizePreview(value: unknown, now: number = Date.now()): CanvasPreview {
  // Blank previews need a revision too, so it is checked before they return.
  if (!isObject(value) || !Number.isInteger(value.revision) || (value.revision as number) < 0) refuse();
  const revision = value.revision as number;
  // A missing or negative time is no reason to refuse; the present one takes its place.
  const capturedAt = isFiniteNumber(value.capturedAt) && value.capturedAt >= 0 ? value.capturedAt : now;
  // Picture members that were sent along with a blank one are neither checked nor kept.
  if (value.blank === true) return { blank: true, revision, capturedAt };
  const { format, data, width, height, sourceNodeId } = value;
  if ((format !== 'png' && format !== 'jpeg') || typeof data !== 'string' || data === '') refuse();
  // Four base64 characters stand for three bytes, so the size is known without decoding: 400
  // characters count as 300 bytes, padding included.
  if (data.length > MAX_PREVIEW_BASE64 || Math.floor((data.length * 3) / 4) > MAX_PREVIEW_BYTES) {
    throw new Error('canvas_preview_too_large');
  }
  if (!isLength(width) || !isLength(height)) refuse();
  return {
    format,
    data,
    width,
    height,
    fit: value.fit === 'contain' ? 'contain' : 'cover',
    crop: requireCrop(value.crop),
    sourceNodeId: typeof sourceNodeId === 'string' && sourceNodeId !== '' ? sourceNodeId : null,
    revision,
    capturedAt,
  };
}

/**
 * Rows from SQL and rows from the file's pages both take this shape, so readRow treats them alike.
 */
interface PreviewRow {
  canvas_id: string;
  preview_json: string;
  updated_at: number;
}

/** Nothing for a row that can't be read: one damaged picture must not empty the gallery. */
function readRow(row: PreviewRow): StoredCanvasPreview | undefined {
  try {
    const preview: unknown = JSON.parse(row.preview_json);
    // Valid JSON may still be a number or null, which is no preview. The column's time comes last
    // and so wins over a member of the same name.
    return isObject(preview) ? ({ ...preview, updatedAt: row.updated_at } as StoredCanvasPreview) : undefined;
  } catch {
    return undefined;
  }
}

/**
 * The corner may lie outside the picture, as with x at -5, but both sides must be above zero. A
 * missing crop is refused as well, since none of its members is a number.
 */
function requireCrop(value: unknown): CanvasPicture['crop'] {
  const { x, y, width, height }: JsonObject = objectOf(value);
  if (!isFiniteNumber(x) || !isFiniteNumber(y) || !isLength(width) || !isLength(height)) refuse();
  return { x, y, width, height };
}

function isLength(value: unknown): value is number {
  return isFiniteNumber(value) && value > 0;
}

function isCanvasId(value: unknown): value is string {
  return typeof value === 'string' && PROJECT_ID.test(value);
}

/**
 * Returning never lets the compiler narrow the types of whatever was checked before the call.
 */
function refuse(): never {
  throw new Error('canvas_preview_invalid');
}
