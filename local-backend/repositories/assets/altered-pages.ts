// A saved page runs as its project opens. One whose file was changed in the folder of the project may come from anybody, as when that
// folder comes back from somebody: it counts as an agent's, and stands still until its user has it run.
import { isByAgent, type ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { hashFile } from '../../files/file-identity.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { usableArtifact } from './own-files.ts';

export function noteAlteredPages(store: ProjectStore): void {
  const { db } = store.image;
  const pages = db.all<{ id: string; text: string }>(
    `SELECT asset_id AS id, metadata_json AS text FROM assets
     WHERE json_valid(metadata_json) AND metadata_json ->> '$.mimeType' LIKE '%html%'`,
  );
  for (const { id, text } of pages) {
    const page = JSON.parse(text) as ProjectAsset;
    if (isByAgent(page) || !isAltered(store, page)) continue;
    const noted = JSON.stringify({ ...page, writtenByAgent: true });
    db.run('UPDATE assets SET metadata_json = ? WHERE asset_id = ?', noted, id);
  }
}

function isAltered(store: ProjectStore, { artifactPath, size, sha256 }: ProjectAsset): boolean {
  const path = usableArtifact(store, artifactPath);
  if (!path || !sha256) return false;
  // Only what is as long as before has to be read.
  return !usableArtifact(store, artifactPath, size) || hashFile(path).sha256 !== sha256.toLowerCase();
}
