// The program that shortcuts start, and that outlives all versions. It makes sure that there is an application, and runs it.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { errorCode } from '../../local-backend/files/error-code.ts';
import { CURRENT, INSTALLER_NAME } from './runtime-layout.ts';
import { cleanWorkerEnvironment } from './updates/update-installation.ts';
import { reportCleanup } from './updates/update-retention.ts';
import { recoverInterruptedSwap } from './windowsRuntimeSwap.ts';
import { discardDeployment } from './windowsRuntimeUpdate.ts';

const POLL_MS = 250;

/** Lives as long as the application does, and answers its exit code. */
export async function launchInstalledApplication(root: string, args: readonly string[]): Promise<number> {
  const failed = await recovered(root);
  const application = spawn(join(root, CURRENT, INSTALLER_NAME), args, {
    stdio: 'inherit',
    env: cleanWorkerEnvironment(),
  });
  const ended = once(application, 'exit');
  if (failed) discardDeployment(root, failed).catch(reportCleanup);
  const [code] = await ended;
  return (code as number | null) ?? 1;
}

/** An update that is being put in place is waited for; one that was cut short is undone. */
async function recovered(root: string): Promise<string | undefined> {
  for (;;) {
    try {
      return await recoverInterruptedSwap(root);
    } catch (error) {
      if (errorCode(error) !== 'INSTALLATION_DEPLOYMENT_BUSY') {
        console.error('UPDATE_RECOVERY_FAILED', errorCode(error));
        return undefined;
      }
      await sleep(POLL_MS);
    }
  }
}
