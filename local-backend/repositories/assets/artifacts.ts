// Pictures that the program itself makes for a project: frames of the director's stage, previews of a timeline, waveforms.
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { ArtifactWrite, ArtifactWritten } from '../../../config/contracts/asset-operations.ts';
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { RevisionConflict } from '../../../config/contracts/project-answers.ts';
import { replaceFileSync } from '../../files/atomic-file.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { recordedWrite } from '../writes/revisioned-write.ts';
import { writeAssetRow } from './asset-rows.ts';

interface Format {
  extension: string;
  /** Before the picture's bytes in its data URL. */
  prefix: string;
  /**
   * The decoded bytes must begin with exactly these, so a data URL whose prefix claims the type is
   * still refused when its content is something else.
   */
  signature: Buffer;
  /**
   * Counted on the decoded bytes, not on the base64 text; a picture of exactly this length passes.
   */
  minBytes: number;
  codes: { id: string; dataUrl: string; picture: string };
}

interface Artifact {
  format: Format;
  /**
   * Stands before the colon in the asset id and may differ from the kind: a director_capture with
   * id "frame" becomes the asset "capture:frame".
   */
  key: string;
  summary: string;
}

/**
 * Without dots, slashes or colons the id can be used as a file name in the asset directory without
 * leading out of it.
 */
const ARTIFACT_ID = /^[a-zA-Z0-9_-]{1,120}$/;
/**
 * 16 MiB, or 16,777,216 decoded bytes, which is itself still accepted.
 */
const MAX_BYTES = 16 * 1024 ** 2;

const JPEG: Format = {
  extension: '.jpg',
  prefix: 'data:image/jpeg;base64,',
  signature: Buffer.from([0xff, 0xd8]),
  minBytes: 16,
  codes: {
    id: 'jpeg_artifact_asset_id_invalid',
    dataUrl: 'jpeg_artifact_requires_jpeg_data_url',
    picture: 'jpeg_artifact_invalid_jpeg',
  },
};
const PNG: Format = {
  extension: '.png',
  prefix: 'data:image/png;base64,',
  signature: Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
  minBytes: 32,
  codes: {
    id: 'waveform_asset_id_invalid',
    dataUrl: 'waveform_requires_png_data_url',
    picture: 'waveform_invalid_png',
  },
};

const ARTIFACTS = {
  director_capture: { format: JPEG, key: 'capture', summary: '保存 director_capture JPEG artifact' },
  timeline_preview: { format: JPEG, key: 'timeline_preview', summary: '保存 timeline_preview JPEG artifact' },
  waveform: { format: PNG, key: 'waveform', summary: '保存 waveform PNG' },
} satisfies Record<string, Artifact>;

type ArtifactKind = keyof typeof ARTIFACTS;

export const writeDirectorCapture = (store: ProjectStore, request: ArtifactWrite) =>
  writeArtifact(store, 'director_capture', request);
export const writeTimelinePreview = (store: ProjectStore, request: ArtifactWrite) =>
  writeArtifact(store, 'timeline_preview', request);
export const writeWaveformArtifact = (store: ProjectStore, request: ArtifactWrite) =>
  writeArtifact(store, 'waveform', request);

/**
 * The id and the picture are checked before the recorded write begins, so bad input throws with
 * neither folder, file nor row touched. Writing the same id again replaces its file and its row. A
 * revision conflict is handed back as it came, without path or asset id.
 */
function writeArtifact(
  store: ProjectStore,
  kind: ArtifactKind,
  { assetId: id, dataUrl, metadata, expectedRevision }: ArtifactWrite,
): ArtifactWritten | RevisionConflict {
  const { format, key, summary } = ARTIFACTS[kind];
  if (typeof id !== 'string' || !ARTIFACT_ID.test(id)) throw new Error(format.codes.id);
  const bytes = pictureFrom(dataUrl, format);
  const { sourceNodeId, sourceMediaId, label } = objectOf(metadata);
  const assetId = `${key}:${id}`;
  const artifactPath = join(store.assetDirectory, `${id}${format.extension}`);
  const answer = recordedWrite(store, expectedRevision, ({ now }) => {
    // Has to come before the file is replaced: afterwards the other asset's bytes would already be
    // lost.
    requireOwnPlace(store, id, artifactPath);
    mkdirSync(store.assetDirectory, { recursive: true });
    replaceFileSync(artifactPath, bytes);
    // Only a waveform keeps the media it was drawn from; for the other kinds the spread of false
    // adds nothing.
    const source = { sourceNodeId, ...(kind === 'waveform' && { sourceMediaId }) };
    const shown = { artifactPath, available: true, hidden: false, updatedAt: now };
    writeAssetRow(
      store.image.db,
      assetId,
      { assetId, ...source, kind, label: textOf(label) || id, ...shown },
      now,
    );
    return { action: `${kind}.write`, summary: `${summary} ${id}`, payload: { assetId, ...source } };
  });
  return answer.ok ? { ...answer, artifactPath, assetId } : answer;
}

/**
 * Node's base64 decoder skips characters it does not know instead of throwing, so broken text
 * shows only in the length and the first bytes. A JPEG of 16 bytes beginning with ff d8 passes,
 * one of 15 does not.
 */
function pictureFrom(dataUrl: unknown, { prefix, signature, minBytes, codes }: Format): Buffer {
  if (typeof dataUrl !== 'string' || !dataUrl.startsWith(prefix)) throw new Error(codes.dataUrl);
  const bytes = Buffer.from(dataUrl.slice(prefix.length), 'base64');
  const isPicture = bytes.subarray(0, signature.length).equals(signature);
  if (bytes.length < minBytes || bytes.length > MAX_BYTES || !isPicture) throw new Error(codes.picture);
  return bytes;
}

/** The id comes from outside: it must not name the file of somebody's imported media. */
function requireOwnPlace({ image }: ProjectStore, id: string, path: string): void {
  // For the id "frame" these are capture:frame, timeline_preview:frame and waveform:frame. Rows
  // under them do not count as foreign, or a second capture of the same id would be refused.
  const own = Object.values(ARTIFACTS).map(({ key }) => `${key}:${id}`);
  // The file is taken if another asset's metadata names this very path or if a stored blob lies
  // there. json_valid is asked because ->> raises an error on malformed JSON, and json_each lets
  // one placeholder carry the whole list of own ids.
  const owner = image.db.get(
    `SELECT 1 FROM assets WHERE json_valid(metadata_json) AND metadata_json ->> '$.artifactPath' = ?
       AND asset_id NOT IN (SELECT value FROM json_each(?))
     UNION ALL SELECT 1 FROM asset_blobs WHERE artifact_path = ?`,
    path,
    JSON.stringify(own),
    path,
  );
  if (owner) throw new Error('artifact_file_taken');
}
