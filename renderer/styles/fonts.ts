import '@infolektuell/noto-color-emoji/index.css';
import '@fontsource/noto-sans-sc/400.css';
import '@fontsource/noto-sans-sc/600.css';

export type FontChoice = 'panhei' | 'jifeng' | 'yansong' | 'zhukai';

/** The page's own face comes with its style sheet; the others only when someone chose them. */
const FACES: Record<FontChoice, () => Promise<unknown>> = {
  panhei: async () => undefined,
  jifeng: () => import('@fontsource/zcool-qingke-huangyou/400.css'),
  yansong: () =>
    Promise.all([import('@fontsource/noto-serif-sc/400.css'), import('@fontsource/noto-serif-sc/600.css')]),
  zhukai: () =>
    Promise.all([import('@fontsource/lxgw-wenkai/500.css'), import('@fontsource/lxgw-wenkai/700.css')]),
};

export function loadFont(font: FontChoice): void {
  // Without the face the page shows the next one of its list.
  FACES[font]().catch(() => undefined);
}
