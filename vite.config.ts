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

export default defineConfig({
  root: 'renderer',
  base: './',
  plugins: [react(), oneFontFormat, bundledScripts],
  build: {
    outDir: '../dist/page',
    emptyOutDir: false,
    target: 'chrome120',
    chunkSizeWarningLimit: 4000,
    ...gallery,
  },
});
