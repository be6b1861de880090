// Who a release is by, and what only its maker can say: an empty value is one that nobody has yet, and what depends on it
// is refused.
import authority from './release-authority.json' with { type: 'json' };

export const RELEASE_CONTRACT = Object.freeze({
  schemaVersion: 1,
  appId: 'com.quillion.app',
  productName: 'Fabrio',
  publisher: 'Quillion Studio',
  userDataNamespace: 'Quillion',
  projectDataNamespace: 'Fabrio',
  signatureAlgorithm: 'sha256',
} as const);

/** Of the whole certificate that signs the releases, in upper-case hex. */
export const OFFICIAL_SELF_SIGNED_SHA256: string = authority.selfSignedCertificateSha256;

/** Of the one archive program that unpacks installers, by its files. */
export const EXTRACTOR_SHA256: Readonly<Record<string, string>> = authority.extractorSha256;

/** Where the newest release for a processor is announced; nothing while releases have no address. */
export const defaultFeedUrl = (arch: string, origin: string = authority.feedOrigin): string | undefined =>
  origin ? new URL(`/download/latest-${arch}.json`, origin).href : undefined;
