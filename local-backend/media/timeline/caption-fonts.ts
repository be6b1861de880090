// The faces in which captions are drawn into a film. They come with the application: what a machine has installed differs.
import { existsSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { DEFAULT_CAPTION_FONT } from '../../../config/contracts/media/clip-caption-presentation.ts';

interface FontMetrics {
  /** Its name inside the file, by which the renderer finds it. */
  readonly nativeFamily: string;
  readonly ascent: number;
  /** Negative: it lies below the line. */
  readonly descent: number;
  readonly unitsPerEm: number;
}

export interface CaptionFontCatalog {
  /** By the names that timelines store. */
  readonly families: Readonly<Record<string, FontMetrics & { readonly latin?: FontMetrics }>>;
}

export interface CaptionFont {
  readonly family: string;
  readonly assFamily: string;
  readonly assSize: number;
  /** For letters, digits and signs of ASCII. */
  readonly latinFamily?: string;
  readonly latinSize?: number;
}

export type CaptionFonts = ReturnType<typeof createCaptionFonts>;

const DEFAULT_FACE = 'native/G1-sc.ttf';
const APPLICATION_ROOT = resolve(import.meta.dirname, '../../..');

export function createCaptionFonts(resourceRoot?: string) {
  const folders = [
    ...(resourceRoot === undefined ? [] : [join(resourceRoot, 'app-resources/fonts/fabrio')]),
    join(APPLICATION_ROOT, 'public/fonts/fabrio'),
  ];
  const folderWith = (file: string) => folders.find((folder) => existsSync(join(folder, file)));
  let catalog: CaptionFontCatalog | undefined;

  function readFontCatalog(): CaptionFontCatalog {
    if (catalog) return catalog;
    const folder = folderWith('font-catalog.json');
    if (folder === undefined) throw new Error('clip_caption_font_catalog_missing');
    catalog = JSON.parse(readFileSync(join(folder, 'font-catalog.json'), 'utf8')) as CaptionFontCatalog;
    return catalog;
  }

  return Object.freeze({
    readFontCatalog,

    /** The folder that ffmpeg loads its faces from. */
    nativeCaptionFontDirectory(): string {
      const folder = folderWith('native/G5-sc.ttf');
      if (folder === undefined) throw new Error('clip_caption_native_fonts_missing');
      return join(folder, 'native');
    },

    /** A face with all common letters, Chinese and Latin; nothing where the application came without its fonts. */
    defaultCaptionFontFile(): string | undefined {
      const folder = folderWith(DEFAULT_FACE);
      return folder && join(folder, DEFAULT_FACE);
    },

    /** `emSize` is what timelines store; a subtitle script measures from the top of a face to its bottom. */
    resolveCaptionFont(given: unknown, emSize: number): CaptionFont {
      const { families } = readFontCatalog();
      const family =
        String(given ?? '')
          .replaceAll(/[,\r\n{}\\]/g, '')
          .trim() || DEFAULT_CAPTION_FONT;
      const found = Object.hasOwn(families, family) ? families[family] : undefined;
      if (!found) return { family, assFamily: family, assSize: emSize };
      const { latin } = found;
      return {
        family,
        assFamily: found.nativeFamily || family,
        assSize: scriptSize(found, emSize),
        ...(latin && { latinFamily: latin.nativeFamily, latinSize: scriptSize(latin, emSize) }),
      };
    },
  });
}

const scriptSize = ({ ascent, descent, unitsPerEm }: FontMetrics, emSize: number): number =>
  Number(((emSize * (ascent - descent)) / unitsPerEm).toFixed(6));
