// Proves that an installer is the announced one: its size, its digest and its signature, and that it stayed the same
// meanwhile.
import { createHash, hash } from 'node:crypto';
import { lstat, open } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { fail } from '../../../config/contracts/release/fail.ts';
import {
  type ReleaseArtifact,
  type ReleaseSignature,
  type ValidatedManifest,
  validateManifestShape,
} from '../../../config/contracts/release/release-manifest.ts';

export type VerifiedRelease = ValidatedManifest & { readonly verified: true };

type SignatureInput = { readonly filePath: string } | { readonly bytes: Buffer };

export type VerifySignature<Input = SignatureInput> = (
  question: Input & { signature: ReleaseSignature; appId: string; version: string },
) => Promise<boolean> | boolean;

const BLOCK_BYTES = 1024 * 1024;

/** A record with the same members that was made elsewhere proves nothing. */
const verified = new WeakSet<object>();

export const isVerifiedRelease = (value: unknown): value is VerifiedRelease =>
  typeof value === 'object' && value !== null && verified.has(value);

/**
 * Rejects a relative path, whose meaning would depend on the working directory, and leaves the
 * rest to verifyReleaseSource. The match is passed as a function because the file is read twice,
 * before and after its signature is checked.
 */
export async function verifyReleaseArtifactFile({
  manifest,
  filePath,
  verifySignature,
}: {
  manifest: unknown;
  filePath: string;
  verifySignature?: VerifySignature<{ filePath: string }> | undefined;
}): Promise<VerifiedRelease> {
  if (typeof filePath !== 'string' || !isAbsolute(filePath)) return fail('RELEASE_ARTIFACT_PATH_INVALID');
  return verifyReleaseSource({
    manifest,
    matches: (artifact) => matchesReleaseArtifactFile(filePath, artifact),
    verifySignature,
    signatureInput: { filePath },
  });
}

/** The same for an installer in memory. */
export const verifyReleaseArtifact = ({
  manifest,
  bytes,
  verifySignature,
}: {
  manifest: unknown;
  bytes: Buffer;
  verifySignature?: VerifySignature<{ bytes: Buffer }> | undefined;
}): Promise<VerifiedRelease> =>
  verifyReleaseSource({
    manifest,
    // The length is compared before hashing, so a buffer of the wrong size is refused without
    // being digested.
    matches: ({ size, sha256 }) =>
      Buffer.isBuffer(bytes) && bytes.length === size && hash('sha256', bytes) === sha256,
    verifySignature,
    signatureInput: { bytes },
  });

/**
 * The order shared by files and buffers: manifest shape, contents, signature, contents again. The
 * signature authority is asked only about contents that already match the manifest.
 */
export async function verifyReleaseSource<Input>({
  manifest,
  matches,
  verifySignature,
  signatureInput,
}: {
  manifest: unknown;
  matches(artifact: ReleaseArtifact): Promise<boolean> | boolean;
  verifySignature: VerifySignature<Input> | undefined;
  signatureInput: Input;
}): Promise<VerifiedRelease> {
  const { artifact, signature, ...release } = validateManifestShape(manifest);
  if (!(await matches(artifact))) return fail('RELEASE_ARTIFACT_HASH_MISMATCH');
  if (!verifySignature) return fail('SIGNATURE_AUTHORITY_UNAVAILABLE');
  const { appId, version } = release;
  // Only the boolean true passes, so a truthy answer such as a string or an object is a refusal.
  if ((await verifySignature({ ...signatureInput, signature, appId, version })) !== true) {
    return fail('RELEASE_SIGNATURE_INVALID');
  }
  // Whoever changed it while its signature was read gains nothing.
  if (!(await matches(artifact))) return fail('RELEASE_ARTIFACT_HASH_MISMATCH');
  // Object.freeze reaches one level only, so the artifact and the signature are frozen separately.
  const answer = Object.freeze({
    ...release,
    artifact: Object.freeze(artifact),
    signature: Object.freeze(signature),
    verified: true as const,
  });
  verified.add(answer);
  return answer;
}

/** Whether the path holds the installer, and held it all the while that it was read. */
export async function matchesReleaseArtifactFile(
  filePath: string,
  { size, sha256 }: Pick<ReleaseArtifact, 'size' | 'sha256'>,
): Promise<boolean> {
  // Unlike stat, lstat doesn't follow a symbolic link, so a link is answered with false. A missing
  // path rejects instead. The bigint form is needed for mtimeNs and keeps large inode numbers
  // exact.
  const seen = await lstat(filePath, { bigint: true });
  if (!seen.isFile() || seen.size !== BigInt(size)) return false;
  // Device and inode say that it is the same file, size and modification time that it wasn't
  // rewritten.
  const isSame = (found: typeof seen) =>
    found.dev === seen.dev &&
    found.ino === seen.ino &&
    found.size === seen.size &&
    found.mtimeNs === seen.mtimeNs;
  const file = await open(filePath);
  try {
    // The path may have come to name another file between lstat and open, so the opened handle is
    // compared with what was seen first.
    if (!isSame(await file.stat({ bigint: true }))) return false;
    const digest = createHash('sha256');
    const block = Buffer.allocUnsafe(BLOCK_BYTES);
    // Reads at an explicit position until nothing more comes, so a short read does no harm. A file
    // of 2.5 MiB takes full blocks at 0 and 1 MiB, half a block at 2 MiB, and a last read of 0
    // bytes.
    for (let at = 0; ; ) {
      const { bytesRead } = await file.read(block, 0, BLOCK_BYTES, at);
      if (bytesRead === 0) break;
      // Only the bytes just read are hashed. The rest of the block holds leftovers from the
      // previous read or from unsafe allocation.
      digest.update(block.subarray(0, bytesRead));
      at += bytesRead;
    }
    // The handle shows whether the file changed while it was read, and the path whether it still
    // leads to that file.
    return (
      digest.digest('hex') === sha256 &&
      isSame(await file.stat({ bigint: true })) &&
      isSame(await lstat(filePath, { bigint: true }))
    );
  } finally {
    await file.close();
  }
}
