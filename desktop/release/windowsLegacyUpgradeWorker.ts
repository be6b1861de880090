// Started by an installer, with its own path and that of the installation that is there.
import { upgradeExistingWindowsInstallation, upgradeExitCode } from './legacy-upgrade.ts';
import { codeOf } from './updates/update-installation.ts';

const [installer = '', installationRoot = ''] = process.argv.slice(2);
try {
  process.exitCode = upgradeExitCode(await upgradeExistingWindowsInstallation(installer, installationRoot));
} catch (error) {
  const code = codeOf(error);
  console.error(code);
  process.exitCode = upgradeExitCode({ error: code });
}
