// The digests of large files, without holding up whoever else is served: a file is hashed in small pieces, once, and again
// only after it has changed.
import type { FileIdentity } from './file-identity.ts';
import { hashInBlocks } from './metered-copy.ts';
import { fileIdentity } from './verified-files.ts';

export interface FileDigests {
  digestOf(path: string): Promise<FileIdentity>;
}

const MAX_REMEMBERED = 2000;

export function createFileDigests(maxRemembered = MAX_REMEMBERED): FileDigests {
  // By what tells one state of a file from any other; the oldest go first.
  const known = new Map<string, Promise<FileIdentity>>();

  return Object.freeze({
    async digestOf(path: string): Promise<FileIdentity> {
      const state = fileIdentity(path);
      const hashed = () => hashInBlocks(path);
      if (state === null) return hashed();
      const remembered = known.get(state);
      if (remembered) return remembered;
      const digest = hashed().then((found) => {
        // Written while it was read: the digest is of neither content.
        if (fileIdentity(path) !== state) known.delete(state);
        return found;
      });
      digest.catch(() => known.delete(state));
      known.set(state, digest);
      if (known.size > maxRemembered) known.delete(known.keys().next().value!);
      return digest;
    },
  });
}
