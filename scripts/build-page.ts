// Builds the workspace page, the script that joins it to the host, and what motion scripts run on.
import { randomUUID } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'vite';
import { COMPOSITION_RUNTIME_FILE } from '../config/contracts/motion/composition-runtime.ts';
import {
  createMotionScriptDocument,
  MOTION_PAGE_SCRIPT,
  MOTION_PREVIEW_PAGE,
} from '../config/contracts/motion/script-page.ts';
import { buildBridge, buildModule, buildScript } from './build-bridge.ts';

const root = join(import.meta.dirname, '..');

export async function buildPage(): Promise<void> {
  // A root given here outweighs the one in the configuration.
  await build({ root: join(root, 'renderer'), logLevel: 'warn', configFile: join(root, 'vite.config.ts') });
  writeFileSync(join(root, 'dist', 'window-bridge.js'), await buildBridge());
  const motionPage = await buildScript('motion-runtime/page/motion-page.ts');
  writeFileSync(join(root, 'dist', MOTION_PAGE_SCRIPT), motionPage);
  const runtime = await buildModule('motion-runtime/composition/runtime.ts');
  writeFileSync(join(root, 'dist', COMPOSITION_RUNTIME_FILE), runtime);
  const preview = createMotionScriptDocument(motionPage, randomUUID());
  writeFileSync(join(root, 'dist', 'page', MOTION_PREVIEW_PAGE), preview);
}
