// Whether a program was signed with the very certificate that signed the running installation: nothing else is trusted.
import { createHash, X509Certificate } from 'node:crypto';
import { fail } from '../../../config/contracts/release/fail.ts';
import {
  OFFICIAL_SELF_SIGNED_SHA256,
  RELEASE_CONTRACT,
} from '../../../config/contracts/release/release-contract.ts';
import type { ReleaseSignature } from '../../../config/contracts/release/release-manifest.ts';
import { inspectWindowsSignature, type SignatureReport } from './windows-signature.ts';

/** What Windows says of a sound signature whose certificate it doesn't know. */
const TRUST_UNTRUSTED_ROOT = '800B0109';

/** The digests of a certificate, in upper-case hex. */
export interface PublisherIdentity {
  readonly sha256: string;
  readonly sha1: string;
}

export interface SignatureQuestion {
  filePath: string;
  signature: ReleaseSignature;
  version: string;
}

export interface WindowsReleaseTrust {
  /** Fails with "UPDATE_INSTALLED_PUBLISHER_UNVERIFIED" when the installation itself isn't trusted. */
  requireTrustedPublisher(): Promise<PublisherIdentity>;
  verifySignature(question: SignatureQuestion): Promise<boolean>;
}

export function createWindowsReleaseTrust({
  installedExecutable,
  inspect = inspectWindowsSignature,
  selfSigned = OFFICIAL_SELF_SIGNED_SHA256,
}: {
  installedExecutable: string;
  inspect?: (filePath: string) => Promise<SignatureReport>;
  /** The digest of the maker's own certificate, which no system knows. */
  selfSigned?: string;
}): WindowsReleaseTrust {
  let installed: PublisherIdentity | undefined;

  async function requireTrustedPublisher(): Promise<PublisherIdentity> {
    installed ??= publisherIdentity(await inspect(installedExecutable), selfSigned);
    return installed ?? fail('UPDATE_INSTALLED_PUBLISHER_UNVERIFIED');
  }

  return Object.freeze({
    requireTrustedPublisher,
    async verifySignature({ filePath, signature, version }: SignatureQuestion) {
      const anchor = await requireTrustedPublisher();
      const report = await inspect(filePath);
      const found = publisherIdentity(report, selfSigned);
      return (
        found !== undefined &&
        isOfVersion(report.productVersion, version) &&
        found.sha256 === anchor.sha256 &&
        [found.sha1, found.sha256].includes(signature.certificateThumbprint)
      );
    },
  });
}

/** Nothing unless the file is the maker's, and its signature trusted. */
function publisherIdentity(report: SignatureReport, selfSigned: string): PublisherIdentity | undefined {
  const { publisher, productName } = RELEASE_CONTRACT;
  if (report.publisher !== publisher || report.productName !== productName || !report.certificate) {
    return undefined;
  }
  let certificate: X509Certificate;
  try {
    certificate = new X509Certificate(Buffer.from(report.certificate, 'base64'));
  } catch {
    return undefined;
  }
  const digest = (algorithm: string) =>
    createHash(algorithm).update(certificate.raw).digest('hex').toUpperCase();
  const sha256 = digest('sha256');
  const isOwnCertificate =
    report.nativeTrust === TRUST_UNTRUSTED_ROOT &&
    sha256 === selfSigned &&
    certificate.issuer === certificate.subject;
  if (report.status !== 'Valid' && !isOwnCertificate) return undefined;
  return Object.freeze({ sha256, sha1: digest('sha1') });
}

/** Windows gives a program's version four parts. */
const isOfVersion = (found: string, version: string): boolean =>
  found === version || (!version.includes('-') && found === `${version}.0`);
