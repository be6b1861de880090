// Builds the desktop application and the local server. A start that reads a few large files takes half the time of one that
// reads a thousand small ones.
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build, type Plugin } from 'vite';

const root = join(import.meta.dirname, '..');
const THREAD = /new URL\('(\.\/[\w-]+\.ts)', import\.meta\.url\)/g;

/** What a module looks for beside itself lies beside its source; the threads that it starts are built along. */
const placesOfSources: Plugin = {
  name: 'places-of-sources',
  enforce: 'pre',
  transform(code, id) {
    if (!code.includes('import.meta.')) return;
    const folder = dirname(id);
    const built = (_all: string, file: string) =>
      `import.meta.ROLLUP_FILE_URL_${this.emitFile({ type: 'chunk', id: `${folder}/${file}` })}`;
    return {
      code: code
        .replace(THREAD, built)
        .replaceAll('import.meta.dirname', JSON.stringify(folder))
        .replaceAll('import.meta.url', JSON.stringify(pathToFileURL(id).href)),
      map: null,
    };
  },
  resolveFileUrl: ({ fileName }) => `new URL('./${fileName}', import.meta.url)`,
};

/** The packages stay where they are. */
export const buildPrograms = (): Promise<unknown> =>
  build({
    root,
    configFile: false,
    logLevel: 'warn',
    publicDir: false,
    plugins: [placesOfSources],
    build: {
      ssr: true,
      target: 'esnext',
      minify: false,
      outDir: 'dist/programs',
      emptyOutDir: false,
      rolldownOptions: {
        input: {
          desktop: join(root, 'desktop', 'main.ts'),
          agentBridge: join(root, 'server', 'agentBridge.ts'),
          phoneGateway: join(root, 'server', 'phoneGateway.ts'),
        },
        output: { entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js' },
      },
    },
  });
