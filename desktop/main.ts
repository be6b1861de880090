import { enableCompileCache } from 'node:module';
import { join } from 'node:path';
import { COMPILED_CODE, userDataDirectory } from './app/application-folders.ts';

// What the first start has compiled shortens all later ones.
enableCompileCache(join(userDataDirectory(process.argv.slice(2)), COMPILED_CODE));
const { startDesktopApplication } = await import('./app/application.ts');
await startDesktopApplication();
