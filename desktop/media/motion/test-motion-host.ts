// For tests: a window with a drawing, and a store that keeps the films that come in.
import { execFileSync } from 'node:child_process';
import { copyFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { zipSync } from 'fflate';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { DRAWING_ANIMATION_PRESET } from '../../../config/contracts/drawing/drawing-scene.ts';
import { sha256BytesHexNow } from '../../../config/contracts/values/sha256.ts';
import { type MotionScriptHost, registerMotionScriptIpc } from './motionScriptIpc.ts';

/**
 * Registers the real motion handler with a faked channel, store and page, so that tests send
 * requests through `render` and find the films in `imports`. `packMotion` builds archives for such
 * requests, and `colourAt` reads one pixel of a film. Films are copied to a temporary folder that
 * `close` deletes, so they must be looked at before. Filming and reading both need an `ffmpeg` on
 * the path, unless the options name another for filming.
 */
export const textBytes = (value: string): Uint8Array => new TextEncoder().encode(value);

/**
 * With the gap of 40, a film of this drawing is imported at x 150 (10 + 100 + 40) and y 20.
 */
const drawing = {
  id: 'drawing',
  type: 'file',
  position: { x: 10, y: 20 },
  size: { width: 100, height: 80 },
  data: { customNodeTypeId: DRAWING_ANIMATION_PRESET.id },
} as CanvasNode;
const place = { projectId: 'film', canvasId: 'film', sourceNodeId: 'drawing' };

export function openTestMotionHost(
  options: Pick<MotionScriptHost, 'pageScript' | 'closing'> &
    Partial<MotionScriptHost & Pick<MotionScriptHost['packages'], 'registry' | 'fetch'>>,
) {
  // These two belong inside `packages`, so they are taken out here; the rest of the options
  // override the defaults where `given` is spread last.
  const { registry = 'https://registry.invalid/', fetch = globalThis.fetch, ...given } = options;
  const folder = mkdtempSync(join(tmpdir(), 'motion-films-'));
  const imports: { path: string; items: { sourcePath: string; position: object }[] }[] = [];
  // Replaced during registration, when the handler is passed to `handle` below.
  let handle: (sender: never, request: unknown) => Promise<Record<string, unknown>> = async () => ({});
  // The same array is handed to the tests and to each `openProject`, so a test can remove or
  // change the drawing while a film is being made.
  const nodes = [drawing];
  registerMotionScriptIpc({
    ipc: {
      handle(_channel, answer) {
        handle = answer as typeof handle;
        return () => {};
      },
    },
    projectStore: {
      openProject: async () => ({ document: { nodes, edges: [] } }),
      getAsset: async () => null,
      async importAssets(_id: string, { items }: never) {
        const [item] = items as { sourcePath: string; position: object }[];
        const path = join(folder, `film-${imports.length}.mp4`);
        // The handler removes its work folder once the import has answered, so the film has to be
        // copied now.
        copyFileSync(item!.sourcePath, path);
        imports.push({ path, items });
        return { ok: true, revision: 2, ledgerId: 3, placements: [] };
      },
    } as never,
    storage: { resolveAsset: () => '' } as never,
    ffmpeg: () => 'ffmpeg',
    compositionRuntime: () => '',
    packages: { registry, cache: join(folder, 'packages'), fetch },
    ...given,
  });
  const listeners: (() => void)[] = [];
  // One page serves all renders of this host, so a second render during the first meets
  // `motion_render_busy`.
  const page = {
    destroyed: false,
    // The name of the event is ignored and nothing is ever taken off the list, so `leave` also
    // calls listeners of finished renders, which merely abort their old signals.
    on(_name: string, listener: () => void) {
      listeners.push(listener);
      return () => {};
    },
  };
  return {
    imports,
    nodes,
    render: (request: object) => handle({ page } as never, { ...place, ...request }),
    leave() {
      for (const listener of listeners) listener();
    },
    close: () => rmSync(folder, { recursive: true }),
  };
}

/** A script that tries all ways out of its page. */
export const reaching = (address: string): string => `
  const tries = [
    () => fetch('${address}/fetch'),
    () => new WebSocket('${address.replace('http', 'ws')}'),
    () => new RTCPeerConnection(),
    () => { const frame = document.createElement('iframe'); frame.src = '${address}/frame'; document.body.append(frame); },
    () => { const image = new Image(); image.src = '${address}/image'; },
    () => window.open('${address}/window'),
    () => navigator.sendBeacon('${address}/beacon'),
    () => navigator.serviceWorker.register('${address}/worker'),
  ];
  for (const attempt of tries) try { await attempt(); } catch {}`;

/**
 * The manifest lists path, size and hash of each member but not itself. It is spread in last, so
 * it replaces a member of the same name.
 */
export function packMotion(members: Record<string, Uint8Array>, projectType = 'standard'): Uint8Array {
  const files = Object.entries(members).map(([path, bytes]) => ({
    path,
    size: bytes.length,
    sha256: sha256BytesHexNow(bytes),
  }));
  const manifest = { format: 'fabrio-motion-project', version: 2, projectType, files };
  return zipSync({ ...members, 'manifest.json': textBytes(JSON.stringify(manifest)) });
}

export function colourAt(film: string, time: number, x = 160, y = 90): number[] {
  // One pixel in rgb24 makes three bytes: red, green and blue, from 0 to 255. The default point is
  // the middle of a picture of 320 by 180.
  const filters = `crop=1:1:${x}:${y},format=rgb24`;
  const args = ['-v', 'error', '-ss', String(time), '-i', film, '-frames:v', '1', '-vf', filters];
  return [...execFileSync('ffmpeg', [...args, '-f', 'rawvideo', '-'])];
}
