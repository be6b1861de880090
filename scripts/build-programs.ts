// Builds the desktop application and the local server. A start that reads a few large files takes half the time of one that
// reads a thousand small ones.
import { dirname, join, relative, sep } from 'node:path';
import { build, type Plugin } from 'vite';

const root = join(import.meta.dirname, '..');
const folder = 'dist/programs';
const THREAD = /new URL\('(\.\/[\w-]+\.ts)', import\.meta\.url\)/g;

/**
 * What a module looks for beside itself lies beside its source, wherever the application is put; the threads that it starts
 * are built along.
 */
const placesOfSources: Plugin = {
  name: 'places-of-sources',
  enforce: 'pre',
  transform(code, id) {
    if (!code.includes('import.meta.')) return;
    const way = (path: string) => relative(join(root, folder), path).split(sep).join('/');
    const built = (_all: string, file: string) =>
      `import.meta.ROLLUP_FILE_URL_${this.emitFile({ type: 'chunk', id: `${dirname(id)}/${file}` })}`;
    return {
      code: code
        .replace(THREAD, built)
        .replace(/import\.meta\.(dirname|url)/g, (_all, member) =>
          member === 'url'
            ? `new URL(${JSON.stringify(way(id))}, import.meta.url).href`
            : `(import.meta.dirname + ${JSON.stringify(`/${way(dirname(id))}`)})`,
        ),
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
      outDir: folder,
      emptyOutDir: false,
      rolldownOptions: {
        input: {
          desktop: join(root, 'desktop', 'main.ts'),
          agentBridge: join(root, 'server', 'agentBridge.ts'),
          runtimeUpdateWorker: join(root, 'desktop', 'release', 'windowsRuntimeUpdateWorker.ts'),
          legacyUpgradeWorker: join(root, 'desktop', 'release', 'windowsLegacyUpgradeWorker.ts'),
          phoneGateway: join(root, 'server', 'phoneGateway.ts'),
        },
        output: { entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js' },
      },
    },
  });
