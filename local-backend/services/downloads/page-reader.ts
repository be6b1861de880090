// What reads the pages of video platforms. Nothing of it is pinned: only the newest understands them, so pip fetches that, from
// its own registry and by the digests there, into a folder that no other program uses.
import { rename, rm } from 'node:fs/promises';
import { isPageReaderOld, PIP, pageReaderFolder } from '../../media/public-video/public-video-runtime.ts';
import type { FindPython } from '../../media/runtimes/find-python.ts';
import { runTool } from '../../models/installs/run-tool.ts';
import type { DownloadPlan, DownloadStep } from './downloads.ts';

const LIMITS = { timeout: 10 * 60_000, maxBytes: 4 * 1024 ** 2 };
const INSTALL = ['-I', '-m', 'pip', 'install', '--disable-pip-version-check', '--no-cache-dir'];
const ABOUT_BYTES = 12_000_000;

export async function pageReaderPlan(
  toolRoot: string,
  findPython: FindPython,
): Promise<DownloadPlan | undefined> {
  const folder = pageReaderFolder(toolRoot);
  const python = await findPython({ modules: PIP });
  if (!python) return undefined;
  const step: DownloadStep = {
    name: 'yt-dlp',
    bytes: ABOUT_BYTES,
    license: { name: 'Unlicense' },
    async fetch(signal) {
      const next = `${folder}.next`;
      await rm(next, { recursive: true, force: true });
      const wanted = ['--only-binary', ':all:', '--target', next, 'yt-dlp[default]'];
      await runTool(python, [...INSTALL, ...wanted], { ...LIMITS, signal });
      await rm(folder, { recursive: true, force: true });
      await rename(next, folder);
    },
  };
  return { label: '视频网站读取程序', folder, steps: isPageReaderOld(toolRoot) ? [step] : [] };
}
