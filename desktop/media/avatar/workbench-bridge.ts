// What the page of the avatar tool has of the host: the picture, and a way to hand back what it made of it.
import type { PageBridge } from '../../runtime/desktop-runtime.ts';

export interface AvatarSource {
  bytes: ArrayBuffer;
  mimeType: string;
}

/** The host lends the file: no message has to carry it. */
export interface LentSource {
  lentFile: number;
  mimeType: string;
}

/** Handed over as text: it uses nothing from outside itself. */
export function workbenchBridge(bridge: PageBridge): void {
  Object.defineProperty(globalThis, 'fabrioAvatar', {
    value: Object.freeze({
      async source(): Promise<AvatarSource> {
        const { lentFile, mimeType } = (await bridge.invoke('avatar-workbench:source')) as LentSource;
        const file = bridge.takeLentFile(lentFile);
        if (!file) throw new Error('AVATAR_SOURCE_GONE');
        return { bytes: await file.arrayBuffer(), mimeType };
      },
      finish: (bytes: unknown) =>
        bridge.invoke('avatar-workbench:finish', bytes instanceof ArrayBuffer ? bytes : null),
    }),
    enumerable: true,
  });
}
