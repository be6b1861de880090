/*
 * Runs the real launcher on an installation's root and ends with the code it answers.
 */
import { basename } from 'node:path';
import { launchInstalledApplication } from '../../desktop/release/launcher.ts';

export async function launch(root: string): Promise<void> {
  process.title = basename(root);
  process.exitCode = await launchInstalledApplication(root, process.argv.slice(2));
}
