// Remembers across starts which large model files have been checked against their digest. A record counts for one
// digest and for the file exactly as it was then.
import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { objectOf } from '../../config/contracts/json-values.ts';
import { discardFile } from './atomic-file.ts';
import { sha256 as digestOf } from './catalog-files.ts';
import { privateTemporaryFolder } from './private-temporary-folder.ts';

/** Changes whenever the file is replaced or written; nothing for what has no lasting identity. */
export function fileIdentity(file: string): string | null {
  const found = statSync(file, { bigint: true });
  if (!found.isFile() || found.ino === 0n || found.ctimeNs === 0n) return null;
  const { dev, ino, size, birthtimeNs, ctimeNs, mtimeNs } = found;
  return [dev, ino, size, birthtimeNs, ctimeNs, mtimeNs].join('-');
}

export function alreadyVerified(sha256: string, identity: string | null): boolean {
  if (!identity) return false;
  try {
    const record = objectOf(JSON.parse(readFileSync(recordPath(sha256, identity), 'utf8')));
    return record.sha256 === sha256 && record.identity === identity;
  } catch {
    return false;
  }
}

/** `before` is the identity from before the file was hashed: one that changed meanwhile is not recorded. */
export function rememberVerified(file: string, sha256: string, before: string | null): void {
  let temporary: string | undefined;
  try {
    if (!before || fileIdentity(file) !== before) return;
    const target = recordPath(sha256, before);
    mkdirSync(recordFolder(), { recursive: true });
    temporary = `${target}.${randomUUID()}`;
    writeFileSync(temporary, JSON.stringify({ sha256, identity: before }), { flag: 'wx' });
    renameSync(temporary, target);
  } catch {
    // The file is hashed again next time.
    if (temporary) discardFile(temporary);
  }
}

const recordPath = (sha256: string, identity: string) =>
  join(recordFolder(), `${digestOf(`${sha256}:${identity}`)}.json`);

function recordFolder(): string {
  const local = process.env.LOCALAPPDATA;
  const own = local ? join(local, 'Fabrio') : privateTemporaryFolder('Fabrio');
  return join(own, 'verified-speech-files');
}
