// Started by the application of the version before, in the program of the new one, with a plan and its digest.
import { codeOf } from './updates/update-installation.ts';
import { runWindowsRuntimeUpdate } from './updates/update-worker.ts';

const [planFile = '', expectedPlanSha256 = ''] = process.argv.slice(2);
try {
  await runWindowsRuntimeUpdate(planFile, expectedPlanSha256);
} catch (error) {
  console.error(codeOf(error));
  process.exitCode = 1;
}
