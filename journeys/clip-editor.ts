// The clip editor that stands in for one of the user's own.
import { cpSync } from 'node:fs';
import { join } from 'node:path';
import type { Frame, Page } from 'puppeteer-core';
import type { Answer } from '../server/test-server.ts';
import { until } from './until.ts';

/** Into the folder that the plug-ins of the user lie in. */
export function installEditor(plugins: string): void {
  const folder = join(import.meta.dirname, '../stand-ins/clip-editor');
  cpSync(folder, join(plugins, 'clip-studio'), { recursive: true });
}

/** Once it has its project. */
export async function editorFrame(page: Page): Promise<Frame> {
  const frame = await until(
    () => page.frames().find((each) => each.url().includes('/api/plugins/clip-studio/')),
    'the frame of the clip editor',
  );
  await frame!.waitForFunction(() => 'editor' in window && (window as Answer).editor.project);
  return frame!;
}
