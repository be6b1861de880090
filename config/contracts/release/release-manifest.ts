// The document by which a release is announced. It is checked anew before every step that trusts it.
import { isObject, type JsonObject } from '../json-values.ts';
import { closed, either, holds, type Of, oneOf, text, textLike, where, wholeBetween } from '../schema.ts';
import { fail } from './fail.ts';
import { RELEASE_CONTRACT } from './release-contract.ts';
import { parseVersion, type ReleaseChannel } from './release-version.ts';

export const SAFE_NAME = /^[A-Za-z\d][A-Za-z\d._-]{0,127}$/;
export const SHA256 = /^[\da-f]{64}$/;
/** Of a certificate, by either digest that Windows shows. */
export const THUMBPRINT = /^[\dA-F]{40,64}$/;

const { schemaVersion, appId, productName, publisher, signatureAlgorithm } = RELEASE_CONTRACT;
const ARCHITECTURES = ['x64', 'arm64'] as const;
export type ReleaseArch = (typeof ARCHITECTURES)[number];

const ARTIFACT = closed({
  fileName: textLike(SAFE_NAME),
  size: wholeBetween(1, Number.MAX_SAFE_INTEGER),
  sha256: textLike(SHA256),
});

const SIGNATURE = closed({
  algorithm: oneOf(signatureAlgorithm),
  publisher: oneOf(publisher),
  certificateThumbprint: textLike(THUMBPRINT),
  /** Only told: what counts is the signature in the file. */
  signedAt: either(oneOf(null), where(text, isExactTime)),
});

export type ReleaseSignature = Of<typeof SIGNATURE>;

export interface WindowsReleaseManifest {
  readonly schemaVersion: typeof schemaVersion;
  readonly appId: typeof appId;
  readonly productName: typeof productName;
  readonly version: string;
  readonly channel: ReleaseChannel;
  readonly artifact: Of<typeof ARTIFACT>;
  readonly signature: ReleaseSignature;
}

export type ReleaseArtifact = WindowsReleaseManifest['artifact'] & { readonly arch: ReleaseArch };
export type ValidatedManifest = WindowsReleaseManifest & { readonly artifact: ReleaseArtifact };

const KEYS = ['schemaVersion', 'appId', 'productName', 'version', 'channel', 'artifact', 'signature'];

/** Fails unless the value is a record of these members, no more and no fewer. */
export function exactKeys(
  value: unknown,
  keys: readonly string[],
  code: string,
): asserts value is JsonObject {
  const isExact =
    isObject(value) &&
    Object.keys(value).length === keys.length &&
    keys.every((key) => Object.hasOwn(value, key));
  if (!isExact) fail(code);
}

/** The document with the processor that its installer is for; or the code of the first rule that it breaks. */
export function validateManifestShape(manifest: unknown): ValidatedManifest {
  exactKeys(manifest, KEYS, 'RELEASE_MANIFEST_FIELDS_INVALID');
  const isOurs =
    manifest.schemaVersion === schemaVersion &&
    manifest.appId === appId &&
    manifest.productName === productName;
  if (!isOurs) return fail('RELEASE_IDENTITY_MISMATCH');
  const { raw: version, channel } = parseVersion(manifest.version);
  if (manifest.channel !== channel) return fail('RELEASE_CHANNEL_MISMATCH');
  const { artifact, signature } = manifest;
  if (!holds(ARTIFACT, artifact)) return fail('RELEASE_ARTIFACT_MANIFEST_INVALID');
  const arch = ARCHITECTURES.find((each) => artifact.fileName === `${productName}-${version}-${each}.exe`);
  if (!arch) return fail('RELEASE_ARTIFACT_MANIFEST_INVALID');
  if (!holds(SIGNATURE, signature)) return fail('RELEASE_SIGNATURE_METADATA_INVALID');
  return {
    schemaVersion,
    appId,
    productName,
    version,
    channel,
    artifact: { ...artifact, arch },
    signature: { ...signature },
  };
}

function isExactTime(value: string): boolean {
  const time = Date.parse(value);
  return !Number.isNaN(time) && new Date(time).toISOString() === value;
}
