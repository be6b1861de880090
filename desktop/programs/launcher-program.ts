/*
 * Starts the installed application from the folder of the running executable, hands on the command
 * line's arguments, and exits with the resulting code.
 */
import { dirname } from 'node:path';
import { launchInstalledApplication } from '../release/launcher.ts';

process.exit(await launchInstalledApplication(dirname(process.execPath), process.argv.slice(2)));
