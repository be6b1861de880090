// Puts the faces of captions where the application looks for them, and writes down how they are named and measured.
import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const root = join(import.meta.dirname, '..');
const target = join(root, 'public/fonts/fabrio');

/** A Chinese face and one for its Latin letters, each as its package and file. */
const FAMILIES: Readonly<Record<string, readonly [sc: string, latin: string]>> = {
  Fabrio磐黑: ['noto-sans-sc/400Regular/NotoSansSC', 'source-sans-3/400Regular/SourceSans3'],
  Fabrio疾风: ['zcool-qingke-huangyou/400Regular/ZCOOLQingKeHuangYou', 'oswald/400Regular/Oswald'],
  Fabrio砚宋: ['noto-serif-sc/400Regular/NotoSerifSC', 'source-serif-4/400Regular/SourceSerif4'],
  Fabrio竹楷: ['ma-shan-zheng/400Regular/MaShanZheng', 'caveat/400Regular/Caveat'],
  Fabrio童趣: ['zcool-kuaile/400Regular/ZCOOLKuaiLe', 'fredoka/400Regular/Fredoka'],
};

mkdirSync(join(target, 'native'), { recursive: true });
const families = Object.entries(FAMILIES).map(([label, [sc, latin]], index) => {
  const stem = `G${index + 1}`;
  return [label, { ...placed(sc, `${stem}-sc`), latin: placed(latin, `${stem}-latin`) }];
});
// Last: whoever finds it finds the faces, too.
const catalog = JSON.stringify({ families: Object.fromEntries(families) }, null, 2);
writeFileSync(join(target, 'font-catalog.json'), `${catalog}\n`);

function placed(source: string, name: string) {
  const file = join(root, 'node_modules/@expo-google-fonts', `${source}_400Regular.ttf`);
  copyFileSync(file, join(target, 'native', `${name}.ttf`));
  return metricsOf(readFileSync(file));
}

/** Of a TrueType file. The renderer of subtitles goes by the heights that Windows uses, not by those of the `hhea` table. */
function metricsOf(font: Buffer) {
  const tables = new Map<string, number>();
  for (let index = 0; index < font.readUInt16BE(4); index += 1) {
    const at = 12 + 16 * index;
    tables.set(font.toString('latin1', at, at + 4), font.readUInt32BE(at + 8));
  }
  const [head, os2, name] = [tables.get('head')!, tables.get('OS/2')!, tables.get('name')!];
  return {
    nativeFamily: familyName(font.subarray(name)),
    ascent: font.readUInt16BE(os2 + 74),
    descent: -font.readUInt16BE(os2 + 76),
    unitsPerEm: font.readUInt16BE(head + 18),
  };
}

function familyName(table: Buffer): string {
  const [WINDOWS, ENGLISH, FAMILY] = [3, 0x409, 1];
  for (let index = 0; index < table.readUInt16BE(2); index += 1) {
    const [platform, , language, kind, length, offset] = Array.from({ length: 6 }, (_, field) =>
      table.readUInt16BE(6 + 12 * index + 2 * field),
    ) as [number, number, number, number, number, number];
    if (platform !== WINDOWS || language !== ENGLISH || kind !== FAMILY) continue;
    const start = table.readUInt16BE(4) + offset;
    return Buffer.from(table.subarray(start, start + length))
      .swap16()
      .toString('utf16le');
  }
  throw new Error('A font has no name.');
}
