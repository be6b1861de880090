// For tests: a registry of packages on this machine, reached over https as the real one is.
import { createHash } from 'node:crypto';
import { globSync, readFileSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { pack } from 'tar-stream';
import { createHttpsServer } from '../../../stand-ins/https/loopback.ts';

/**
 * Packs packages as gzipped tar archives, from given texts or from what is installed under
 * `node_modules`, and serves them from an https server on this machine. Each archive is published
 * under the path that `pathOf` derives, and its integrity is taken over the gzipped bytes, so
 * these must be served unchanged. The server records every path it is asked for and runs until
 * `close`.
 */
const root = join(import.meta.dirname, '../../..');

export interface TestPackage {
  name: string;
  version: string;
  integrity: string;
  archive: Buffer;
}

/**
 * An entry without a type is a plain file, and one without text gets an empty body.
 */
interface Entry {
  name: string;
  type?: 'symlink';
  linkname?: string;
  text?: string;
}

export async function archiveOf(entries: readonly Entry[]): Promise<Buffer> {
  const tar = pack();
  for (const { text = '', ...header } of entries) tar.entry(header, text);
  // Without this the stream would not end, and the loop below would wait forever.
  tar.finalize();
  const chunks: Buffer[] = [];
  for await (const chunk of tar) chunks.push(chunk as Buffer);
  return gzipSync(Buffer.concat(chunks));
}

/** As a publisher packs it: its files by their names. */
export async function packageOf(
  name: string,
  version: string,
  files: Record<string, string>,
  more: readonly Entry[] = [],
): Promise<TestPackage> {
  const archive = await archiveOf([
    { name: 'package/package.json', text: JSON.stringify({ name, version, type: 'module' }) },
    ...Object.entries(files).map(([path, text]) => ({ name: `package/${path}`, text })),
    ...more,
  ]);
  return { name, version, archive, integrity: integrityOf(archive) };
}

/** As a project locks them: packages that lie in this folder's own `node_modules`, with all that they need. */
export async function installedPackages(names: readonly string[], isShared: (name: string) => boolean) {
  const published: TestPackage[] = [];
  const packages: Record<string, object> = {};
  async function add(name: string): Promise<void> {
    const place = `node_modules/${name}`;
    // A shared package is skipped along with its own dependencies, unless another package leads to
    // them.
    if (place in packages || isShared(name)) return;
    // Only the top level of `node_modules` is looked at; a copy nested inside another package is
    // not packed.
    const folder = join(root, place);
    const described = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
    const { version, dependencies = {}, peerDependencies, peerDependenciesMeta } = described;
    // Only scripts and JSON are taken, since the files are read and packed as text.
    const scripts = globSync('**/*.{js,cjs,mjs,json}', {
      cwd: folder,
      exclude: ['node_modules', 'examples', 'src', 'native'],
    });
    const archive = await archiveOf(
      scripts.map((path) => ({
        name: `package/${path.replaceAll('\\', '/')}`,
        text: readFileSync(join(folder, path), 'utf8'),
      })),
    );
    const integrity = integrityOf(archive);
    published.push({ name, version, integrity, archive });
    // Recorded before the children are visited, so packages that need each other do not recurse
    // without end.
    packages[place] = { version, integrity, dependencies, peerDependencies, peerDependenciesMeta };
    // An optional peer may well not be installed, and reading its `package.json` would then fail.
    const peers = Object.keys(peerDependencies ?? {}).filter(
      (peer) => !peerDependenciesMeta?.[peer]?.optional,
    );
    // One after another: a place is recorded only after its archive is awaited, so parallel walks
    // could pack the same package twice.
    for (const child of [...Object.keys(dependencies), ...peers]) await add(child);
  }
  for (const name of names) await add(name);
  return { published, packages };
}

export const integrityOf = (bytes: Uint8Array): string =>
  `sha512-${createHash('sha512').update(bytes).digest('base64')}`;

export const pathOf = ({ name, version }: Pick<TestPackage, 'name' | 'version'>): string =>
  `/${name}/-/${name.split('/').at(-1)}-${version}.tgz`;

export async function openTestRegistry() {
  const answers = new Map<string, (request: IncomingMessage, response: ServerResponse) => void>();
  const asked: string[] = [];
  const server = createHttpsServer((request, response) => {
    // Decoded, so that a scoped name asked for with '%2F' still finds its answer.
    const path = decodeURIComponent(request.url!);
    asked.push(path);
    // Looked up for each request, so a test can publish or replace answers while the server runs.
    const answer = answers.get(path);
    if (answer) answer(request, response);
    else response.writeHead(404).end();
  });
  let connections = 0;
  server.on('connection', () => {
    connections += 1;
  });
  // Port 0 lets the system choose a free one, so the address can be read only once the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    address: `https://localhost:${(server.address() as AddressInfo).port}/`,
    asked,
    /** Those of whoever distrusts its certificate, too. */
    connections: () => connections,
    answers,
    publish(...packages: readonly TestPackage[]) {
      for (const each of packages)
        answers.set(pathOf(each), (_request, response) => response.end(each.archive));
    },
    // Connections kept alive would otherwise hold the server open after `close`.
    close: () => void server.close(() => {}).closeAllConnections(),
  };
}
