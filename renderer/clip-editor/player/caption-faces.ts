// The faces of captions, as the exported film has them: each is a Chinese one and one for its Latin letters.

import caveat from '@expo-google-fonts/caveat/400Regular/Caveat_400Regular.ttf?url';
import fredoka from '@expo-google-fonts/fredoka/400Regular/Fredoka_400Regular.ttf?url';
import maShanZheng from '@expo-google-fonts/ma-shan-zheng/400Regular/MaShanZheng_400Regular.ttf?url';
import oswald from '@expo-google-fonts/oswald/400Regular/Oswald_400Regular.ttf?url';
import sourceSans from '@expo-google-fonts/source-sans-3/400Regular/SourceSans3_400Regular.ttf?url';
import sourceSerif from '@expo-google-fonts/source-serif-4/400Regular/SourceSerif4_400Regular.ttf?url';
import kuaiLe from '@expo-google-fonts/zcool-kuaile/400Regular/ZCOOLKuaiLe_400Regular.ttf?url';
import qingKe from '@expo-google-fonts/zcool-qingke-huangyou/400Regular/ZCOOLQingKeHuangYou_400Regular.ttf?url';
import '@fontsource/noto-serif-sc/400.css';

interface Metrics {
  readonly ascent: number;
  readonly descent: number;
  readonly unitsPerEm: number;
}

interface CaptionFace {
  /** For a style. */
  readonly family: string;
  readonly metrics?: Metrics & { readonly latin?: Metrics };
}

/** Those of the page's own face come with its style sheet. */
const FACES: Readonly<Record<string, readonly [latin: string, chinese: string]>> = {
  Fabrio磐黑: [sourceSans, ''],
  Fabrio疾风: [oswald, qingKe],
  Fabrio砚宋: [sourceSerif, ''],
  Fabrio竹楷: [caveat, maShanZheng],
  Fabrio童趣: [fredoka, kuaiLe],
};
const FROM_STYLES: Readonly<Record<string, string>> = {
  Fabrio磐黑: 'Noto Sans SC',
  Fabrio砚宋: 'Noto Serif SC',
};
const ASCII = 'U+0-7F';

export const CAPTION_FONTS: readonly string[] = Object.keys(FACES);

/** Written when the application is prepared, beside the faces that exports use. */
const [catalog] = Object.values(
  import.meta.glob<{ families: Readonly<Record<string, CaptionFace['metrics']>> }>(
    '../../../public/fonts/fabrio/font-catalog.json',
    { eager: true, import: 'default' },
  ),
);

/** They are fetched when a caption is drawn in them; then it is drawn again. */
export function installCaptionFaces(onArrival: () => void): void {
  for (const [name, [latin, chinese]] of Object.entries(FACES)) {
    if (chinese) document.fonts.add(new FontFace(name, `url(${chinese})`));
    document.fonts.add(new FontFace(`${name} Latin`, `url(${latin})`, { unicodeRange: ASCII }));
  }
  document.fonts.addEventListener('loadingdone', onArrival);
}

export function captionFace(name: string): CaptionFace {
  const family = `"${name} Latin", "${FROM_STYLES[name] ?? name}", "Noto Sans SC", sans-serif`;
  const metrics = catalog?.families[name];
  return { family, ...(metrics && { metrics }) };
}

/** Of a line with these words, from its base up and down, in heights of its letters. */
export function lineHeights({ metrics }: CaptionFace, words: string): { above: number; below: number } {
  if (!metrics) return { above: 1.16, below: 0.29 };
  const { latin = metrics } = metrics;
  const isPlain = /^[\0-\x7f]*$/.test(words);
  const used = isPlain ? [latin] : /[\0-\x7f]/.test(words) ? [latin, metrics] : [metrics];
  return {
    above: Math.max(...used.map(({ ascent, unitsPerEm }) => ascent / unitsPerEm)),
    below: Math.max(...used.map(({ descent, unitsPerEm }) => -descent / unitsPerEm)),
  };
}
