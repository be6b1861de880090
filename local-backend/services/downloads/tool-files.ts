// What Fabrio's own tools lack: the enlarger of films, and the model that fills holes in pictures. Their addresses and
// digests stand in `media-tools.json`; what comes lies beside the projects, and outlasts an update.
import { chmod, mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { unzipSync } from 'fflate';
import type { License } from '../../../config/contracts/downloads/download-offer.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import { count, loose, type Of, optional, read, record, text } from '../../../config/contracts/schema.ts';
import { isLoopbackHost } from '../../../config/contracts/values/loopback-url.ts';
import { isFile, isFolder } from '../../files/path-facts.ts';
import { REPAIR_CATEGORY } from '../../media/runtimes/images/repair-model.ts';
import { ENGINE, readPinnedRelease } from '../../media/runtimes/upscaler/upscaler-files.ts';
import { createPinnedDownload } from '../../models/sources/pinned-download.ts';
import { mediaToolsSection } from '../../processes/media-binaries.ts';
import type { DownloadPlan, DownloadSource, DownloadStep } from './downloads.ts';

/** A file at a fixed address, known by its digest. */
const PINNED = record({ url: text, size: count, sha256: text, license: optional(loose<License>()) });
type PinnedAddress = Of<typeof PINNED>;

export interface ToolFolders {
  readonly configRoot: string;
  readonly toolRoot: string;
}

export function createToolFileSource({ configRoot, toolRoot }: ToolFolders): DownloadSource {
  const plans: Readonly<Record<string, () => DownloadPlan | undefined>> = {
    upscaler() {
      const section = mediaToolsSection('superResolution', configRoot);
      const archive = read(PINNED, objectOf(section.archive)[process.platform]);
      const release = readPinnedRelease(configRoot);
      if (!archive || !release) return undefined;
      const folder = join(toolRoot, ENGINE);
      const license = section.license as License | undefined;
      const step = pinnedStep({ ...archive, ...(license && { license }) }, folder, (packed) =>
        unpackProgram(packed, folder, release.executable.fileName),
      );
      return { label: '视频放大', folder, steps: isFolder(folder) ? [] : [step] };
    },
    'picture-repair'() {
      const { repair } = mediaToolsSection('burnedSubtitles', configRoot);
      const file = read(PINNED, repair);
      const { fileName } = objectOf(repair);
      if (!file || typeof fileName !== 'string' || basename(fileName) !== fileName) return undefined;
      const folder = join(toolRoot, 'models', REPAIR_CATEGORY);
      const place = join(folder, fileName);
      const step = pinnedStep(file, folder, async (fetched) => {
        await mkdir(folder, { recursive: true });
        await rename(fetched, place);
      });
      return { label: '图片修补模型', folder, steps: isFile(place) ? [] : [step] };
    },
  };
  return {
    plan: async (name) => (Object.hasOwn(plans, name) ? plans[name]!() : undefined),
  };
}

/** `place` gets the proven file, which it may take away. */
function pinnedStep(
  { url, size, sha256, license }: PinnedAddress,
  folder: string,
  place: (file: string) => Promise<void>,
): DownloadStep {
  const { protocol, hostname, pathname, origin } = new URL(url);
  if (protocol !== 'https:' && !isLoopbackHost(hostname)) throw failure('download_unknown', { id: url });
  const name = basename(pathname);
  return {
    name,
    bytes: size,
    page: `${origin}${dirname(pathname).replace('/releases/download/', '/releases/tag/')}`,
    ...(license && { license }),
    async fetch(signal, tell) {
      const fetchUntilStopped: typeof fetch = (address, { signal: own, ...init } = {}) =>
        fetch(address, { ...init, signal: own ? AbortSignal.any([signal, own]) : signal });
      const file = join(dirname(folder), `.${name}`);
      await mkdir(dirname(folder), { recursive: true });
      const pin = { bytes: size, sha256: sha256.toLowerCase(), anonymous: true };
      await createPinnedDownload(fetchUntilStopped)(url, file, pin, ({ receivedBytes }) =>
        tell(receivedBytes),
      );
      await place(file);
      await rm(file, { force: true });
    },
  };
}

/** The program, what it links to and its models; the samples of an archive stay out. */
async function unpackProgram(archive: string, folder: string, program: string): Promise<void> {
  const entries = unzipSync(await readFile(archive), {
    filter: ({ name }) => !name.endsWith('/') && !name.split('/').includes('..'),
  });
  const found = Object.keys(entries).find((name) => basename(name) === program);
  if (!found) throw failure('MODEL_SOURCE_HASH_MISMATCH');
  const top = found.slice(0, -program.length);
  const next = `${folder}.next`;
  await rm(next, { recursive: true, force: true });
  for (const [name, content] of Object.entries(entries)) {
    const place = name.startsWith(top) ? name.slice(top.length) : '';
    const isNeeded = place === program || place.startsWith('models/') || /^[^/]+\.dll$/i.test(place);
    if (!isNeeded) continue;
    const file = join(next, ...place.split('/'));
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, content);
  }
  await chmod(join(next, program), 0o755);
  await rename(next, folder);
}
