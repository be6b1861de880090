// An installation with the Python that reads video pages and takes films apart, and small programs in place of its packages.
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
  symlinkSync('/usr/bin/python3', join(folder, 'python', 'python.exe'));
  for (const module of ['vexlo_video', 'yt_dlp']) {
    mkdirSync(join(site, module), { recursive: true });
    writeFileSync(join(site, module, '__init__.py'), '');
    cpSync(join(import.meta.dirname, `${module}.py`), join(site, module, '__main__.py'));
  }
  const setPages = (pages: Record<string, readonly string[]>) =>
    writeFileSync(join(site, 'pages.json'), JSON.stringify(pages));
  setPages({});
  return {
    root,
    env: { QUILLION_RESOURCE_ROOT: root },
    setPages,
    remove: () => rmSync(root, { recursive: true, force: true }),
  };
}
