// Proves that a model file is the one that was reviewed. Weights are large: each state of a file is read once.
import { hashInBlocks } from '../../files/metered-copy.ts';
import { alreadyVerified, fileIdentity, rememberVerified } from '../../files/verified-files.ts';

/** "changed" while it was read: the digest is of neither content. */
export type ModelFileProof = 'proven' | 'different' | 'changed';

export type ProveModelFile = (file: string, sha256: string) => Promise<ModelFileProof>;

/** Fails as the system does for a file that isn't there. */
export function createModelDigests(): ProveModelFile {
  /** Where the user's own record of it can't be written. */
  const proven = new Map<string, string>();
  return async (file, sha256) => {
    const before = fileIdentity(file);
    const key = `${sha256}:${file}`;
    if (before !== null && (proven.get(key) === before || alreadyVerified(sha256, before))) return 'proven';
    if ((await hashInBlocks(file)).sha256 !== sha256) return 'different';
    if (fileIdentity(file) !== before) return 'changed';
    rememberVerified(file, sha256, before);
    if (before !== null) proven.set(key, before);
    return 'proven';
  };
}
