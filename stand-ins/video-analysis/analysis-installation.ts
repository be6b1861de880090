// An installation with a small program in place of the one that reads video pages.
import { cpSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { copyShippedConfiguration } from '../shipped-configuration.ts';

export interface AnalysisInstallation {
  readonly env: NodeJS.ProcessEnv;
  readonly root: string;
  /** The addresses of films by the page that shows them. */
  setPages(pages: Record<string, readonly string[]>): void;
  remove(): void;
}

export function installVideoAnalysis(): AnalysisInstallation {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-analysis-'));
  copyShippedConfiguration(root);
  const folder = join(root, 'vexlo-video');
  const site = join(folder, 'site-packages');
  mkdirSync(join(folder, 'python'), { recursive: true });
  // The link has the name of a Windows interpreter but leads to the system's Python 3.
  symlinkSync('/usr/bin/python3', join(folder, 'python', 'python.exe'));
  const reader = join(site, 'yt_dlp');
  mkdirSync(reader, { recursive: true });
  writeFileSync(join(reader, '__init__.py'), '');
  cpSync(join(import.meta.dirname, 'yt_dlp.py'), join(reader, '__main__.py'));
  // Each call writes the whole map anew, so pages from an earlier call are gone unless they are
  // given again.
  const setPages = (pages: Record<string, readonly string[]>) =>
    writeFileSync(join(site, 'pages.json'), JSON.stringify(pages));
  // With this, `pages.json` exists from the start, even where nobody calls `setPages`.
  setPages({});
  return {
    root,
    env: { QUILLION_RESOURCE_ROOT: root },
    setPages,
    remove: () => rmSync(root, { recursive: true, force: true }),
  };
}
