// The service that announces releases: one document, and the installer beside it, over HTTPS.
import type { RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { createHttpsServer } from '../https/loopback.ts';

export interface ReleaseFeed {
  /** Of the document. */
  url: string;
  close(): void;
}

export async function openReleaseFeed(answer: RequestListener): Promise<ReleaseFeed> {
  const server = createHttpsServer(answer);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  return {
    url: `https://127.0.0.1:${port}/download/latest-${process.arch}.json`,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

/** What the maker announces of an installer. */
export const releaseManifest = (version: string, artifact = { size: 7, sha256: 'a'.repeat(64) }) => ({
  schemaVersion: 1,
  appId: 'com.quillion.app',
  productName: 'Fabrio',
  version,
  channel: 'stable',
  artifact: { fileName: `Fabrio-${version}-${process.arch}.exe`, ...artifact },
  signature: {
    algorithm: 'sha256',
    publisher: 'Quillion Studio',
    certificateThumbprint: 'A'.repeat(64),
    signedAt: null as string | null,
  },
});
