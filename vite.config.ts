import { relative } from 'node:path';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';
import { buildScript } from './scripts/build-bridge.ts';

// The gallery shows every shared piece of the page; it is built only when asked for.
const gallery = process.env.FABRIO_GALLERY ? { rolldownOptions: { input: 'renderer/gallery.html' } } : {};

/** Every browser that runs the page reads woff2; the older copies would double the build. */
const oneFontFormat: Plugin = {
  name: 'one-font-format',
  enforce: 'pre',
  transform: (code, id) =>
    /@fontsource.*\.css/.test(id) ? code.replaceAll(/, url\([^)]*\.woff\) format\('woff'\)/g, '') : undefined,
};

/** `import text from './file.ts?bundled'`: the file as a script of its own, for documents that this page writes. */
const bundledScripts: Plugin = {
  name: 'bundled-scripts',
  async load(id) {
    if (!id.endsWith('?bundled')) return undefined;
    const script = await buildScript(relative(import.meta.dirname, id.slice(0, -'?bundled'.length)));
    // Neither may stand in a script element.
    const text = script.replaceAll('</script', '<\\/script').replaceAll('<!--', '<\\!--');
    return `export default ${JSON.stringify(text)}`;
  },
};

/**
 * The entry of the page asks for the application when it runs, and for its way to the server. Their files are named in the page, with
 * all that they import, and so come along with it.
 */
const announcedApplication: Plugin = {
  name: 'announced-application',
  transformIndexHtml: {
    order: 'post',
    handler(_html, { bundle }) {
      const chunks = Object.values(bundle ?? {}).filter((file) => file.type === 'chunk');
      const named = (...names: string[]) => chunks.filter(({ fileName }) => names.includes(fileName));
      const announced = new Set(
        ['/backend/local-backend-client.ts', '/shell/app.tsx'].flatMap((module) =>
          chunks.filter(({ facadeModuleId }) => facadeModuleId?.endsWith(module)),
        ),
      );
      for (const { imports } of announced) for (const chunk of named(...imports)) announced.add(chunk);
      const files = [...announced].filter(({ isEntry }) => !isEntry);
      const styles = new Set(files.flatMap(({ viteMetadata }) => [...(viteMetadata?.importedCss ?? [])]));
      const link = (rel: string, file: string) => ({
        tag: 'link',
        // Behind the script that sets the page's policy.
        injectTo: 'head' as const,
        // A phone has an application of its own, and leaves these out.
        attrs: { rel, crossorigin: true, href: `./${file}`, 'data-desktop': true },
      });
      return [
        ...files.map(({ fileName }) => link('modulepreload', fileName)),
        ...[...styles].map((file) => link('stylesheet', file)),
      ];
    },
  },
};

export default defineConfig({
  root: 'renderer',
  base: './',
  plugins: [react(), oneFontFormat, bundledScripts, announcedApplication],
  build: {
    outDir: '../dist/page',
    emptyOutDir: false,
    target: 'chrome120',
    chunkSizeWarningLimit: 4000,
    ...gallery,
  },
});
