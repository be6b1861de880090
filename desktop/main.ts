/*
 * Starts the desktop application: it trims the arguments, turns on the compile cache and starts
 * the application only if `openRuntime` returns an opening.
 */
import { enableCompileCache } from 'node:module';
import { join } from 'node:path';
import '../local-backend/processes/light-http.ts';
import { COMPILED_CODE, userDataDirectory } from './app/application-folders.ts';
import { upToAddress } from './app/own-program.ts';

process.argv = upToAddress(process.argv);
const args = process.argv.slice(2);
// What the first start has compiled shortens all later ones.
enableCompileCache(join(userDataDirectory(args), COMPILED_CODE));
/**
 * Imported only now, because static imports load before the first statement and would miss the
 * cache.
 */
const { openRuntime } = await import('./app/opening.ts');
const opening = await openRuntime(args);
if (opening) {
  const { startDesktopApplication } = await import('./app/application.ts');
  await startDesktopApplication(opening);
}
