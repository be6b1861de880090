import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';

// The gallery shows every shared piece of the page; it is built only when asked for.
const gallery = process.env.FABRIO_GALLERY ? { rolldownOptions: { input: 'renderer/gallery.html' } } : {};

/** Every browser that runs the page reads woff2; the older copies would double the build. */
const oneFontFormat: Plugin = {
  name: 'one-font-format',
  enforce: 'pre',
  transform: (code, id) =>
    /@fontsource.*\.css/.test(id) ? code.replaceAll(/, url\([^)]*\.woff\) format\('woff'\)/g, '') : undefined,
};

export default defineConfig({
  root: 'renderer',
  base: './',
  plugins: [react(), oneFontFormat],
  build: {
    outDir: '../dist/page',
    emptyOutDir: true,
    target: 'chrome120',
    chunkSizeWarningLimit: 4000,
    ...gallery,
  },
});
