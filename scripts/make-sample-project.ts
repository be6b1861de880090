// Draws the pictures and films of the sample project, and puts them onto its canvas. `node scripts/make-sample-project.ts`
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import puppeteer from 'puppeteer-core';
import { installedBrowser } from '../desktop/runtime/installed-browser.mjs';

/**
 * The same place twice: the files are written to this folder, and the canvas names them by the
 * address below. Both must change together.
 */
const FOLDER = join(import.meta.dirname, '../renderer/public/nimbra-playground-2');
const ADDRESS = '/nimbra-playground-2';
const PICTURE = { width: 640, height: 360 };
/**
 * At 16 frames a second this makes films of three seconds.
 */
const FRAMES = 48;
const FPS = 16;

/**
 * Both ends are included: from 5 to 11 gives seven numbers.
 */
const numbers = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, index) => from + index);
const named = (number: number, extension: string) => `${String(number).padStart(2, '0')}.${extension}`;

const FILMS = [1, 2, 25, ...numbers(30, 35), ...numbers(55, 59)].map((number) => named(number, 'mp4'));
const STILLS = [...numbers(5, 11), ...numbers(18, 23), ...numbers(40, 54)].map((number) =>
  named(number, 'jpg'),
);
/**
 * The position in this list is the seed of the picture, so a name put in between changes the look
 * of all that follow. The last frame must stay directly behind the first, whose seed it takes
 * over.
 */
const PICTURES = ['03(1).jpg', '04(2).jpg', '17.png', ...STILLS, '参考图.png', '首帧.png', '尾帧.png'];
const SOUND = '36.mp3';

/** Runs in the page: hills under a sky, seen at a moment between 0 and 1. */
function drawLandscape(seed: number, moment: number, type: string): string {
  // Written out again because the function is sent to the page as text and cannot see the
  // constants of this module.
  const [width, height] = [640, 360];
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const brush = canvas.getContext('2d')!;
  // A number from 0 up to 1 that depends only on the seed and the index. The same seed gives the
  // same landscape in each frame and each run; each index stands for one decision, so a new one
  // needs an index of its own.
  const chance = (index: number) => {
    const value = Math.sin(seed * 127.1 + index * 311.7) * 43758.5453;
    return value - Math.floor(value);
  };
  const hue = chance(1) * 360;
  const isNight = chance(2) < 0.3;
  const sky = brush.createLinearGradient(0, 0, 0, height);
  sky.addColorStop(0, `hsl(${hue} 45% ${isNight ? 14 : 62}%)`);
  sky.addColorStop(1, `hsl(${hue + 40} 60% ${isNight ? 34 : 86}%)`);
  brush.fillStyle = sky;
  brush.fillRect(0, 0, width, height);
  // The sun rises by a quarter of the height, 90 pixels, while the moment goes from 0 to 1.
  const [sunX, sunY] = [width * (0.2 + chance(3) * 0.6), height * (0.5 - 0.25 * moment - chance(4) * 0.1)];
  brush.fillStyle = `hsl(${hue + 50} 90% ${isNight ? 88 : 95}%)`;
  brush.beginPath();
  // 7 is a little more than a full turn, so the circle is closed.
  brush.arc(sunX, sunY, 22 + chance(5) * 18, 0, 7);
  brush.fill();
  // Painted from the farthest hills to the nearest, each layer lower and darker and over the one
  // before. By day the lightness falls from 62 to 22, by night from 30 to 10.
  for (let layer = 0; layer < 5; layer += 1) {
    const lightness = (isNight ? 30 : 62) - layer * (isNight ? 5 : 10);
    brush.fillStyle = `hsl(${hue + 20 - layer * 8} ${30 + layer * 5}% ${lightness}%)`;
    brush.beginPath();
    brush.moveTo(0, height);
    for (let x = 0; x <= width; x += 4) {
      // Near hills move faster than far ones: over the whole film the farthest layer shifts by 36
      // pixels and the nearest by 180, which gives depth.
      const at = x + moment * (layer + 1) * 36;
      const rise =
        Math.sin(at / (90 - layer * 9) + chance(10 + layer) * 6) * (26 - layer * 3) +
        Math.sin(at / (31 + layer * 4) + chance(20 + layer) * 6) * 7;
      brush.lineTo(x, height * (0.48 + layer * 0.11) - rise);
    }
    brush.lineTo(width, height);
    brush.fill();
  }
  // The quality counts for JPEG; PNG ignores it.
  return canvas.toDataURL(type, 0.82);
}

/**
 * Needs `ffmpeg` on the path. It overwrites what is there and throws when the command fails, which
 * ends the script after the cleaning up. No shell is involved, so arguments need no quotes.
 */
const encode = (...args: string[]) =>
  execFileSync('ffmpeg', ['-v', 'error', '-y', ...args], { stdio: 'inherit' });

const temporary = mkdtempSync(join(tmpdir(), 'fabrio-sample-'));
const browser = await puppeteer.launch({ executablePath: installedBrowser()!, args: ['--no-sandbox'] });
try {
  const page = await browser.newPage();
  // Draws in the page and brings the picture back as a data address; what follows the comma is the
  // file in base64. The ending of the name chooses the format.
  const draw = async (file: string, seed: number, moment: number) => {
    const type = file.endsWith('.png') ? 'image/png' : 'image/jpeg';
    const picture = await page.evaluate(drawLandscape, seed, moment, type);
    writeFileSync(file, Buffer.from(picture.split(',')[1]!, 'base64'));
  };
  mkdirSync(join(FOLDER, '.posters'), { recursive: true });
  for (const [index, name] of PICTURES.entries()) {
    // The first and the last frame belong together.
    const isLast = name === '尾帧.png';
    // The last frame is drawn with the seed of the picture before it, at moment 1 instead of 0:
    // the same hills, later.
    await draw(join(FOLDER, name), isLast ? index - 1 : index, isLast ? 1 : 0);
  }
  for (const [index, name] of FILMS.entries()) {
    // Each film has the same number of frames, so the files of the film before are all overwritten
    // and none is left to slip in. Seeds from 100 on keep films and pictures from looking alike.
    for (let frame = 0; frame < FRAMES; frame += 1) {
      await draw(join(temporary, `${frame}.jpg`), 100 + index, frame / FRAMES);
    }
    // The poster is the film's opening moment, under the same name with another ending.
    await draw(join(FOLDER, '.posters', name.replace('mp4', 'jpg')), 100 + index, 0);
    // The pixel format is one that common players can show, and `faststart` puts the index at the
    // front, so a film can begin before it is fully loaded.
    const film = [
      '-c:v',
      'libx264',
      '-crf',
      '30',
      '-preset',
      'veryslow',
      '-pix_fmt',
      'yuv420p',
      '-movflags',
      '+faststart',
    ];
    encode('-framerate', String(FPS), '-i', join(temporary, '%d.jpg'), ...film, join(FOLDER, name));
  }
  // Two tones that start anew each second and fade, half a second apart, for six seconds. The
  // backslashes keep ffmpeg from reading the commas as the end of the filter.
  const wave = 'sin(2*PI*220*t)*exp(-mod(t\\,1)*3)/3+sin(2*PI*330*t)*exp(-mod(t+0.5\\,1)*3)/4';
  encode('-f', 'lavfi', '-i', `aevalsrc=${wave}:d=6`, '-b:a', '48k', join(FOLDER, SOUND));
} finally {
  await browser.close();
  rmSync(temporary, { recursive: true });
}

/**
 * One row of the canvas: a text card at the left and its files beside it.
 */
interface Shelf {
  title: string;
  text: string;
  files: readonly string[];
}

const films = (from: number, to: number) => numbers(from, to).map((number) => named(number, 'mp4'));
const stills = (from: number, to: number) => numbers(from, to).map((number) => named(number, 'jpg'));
/**
 * Each name must be one that is made above, since nothing checks it here. The order of the shelves
 * is their order from top to bottom.
 */
const SHELVES: readonly Shelf[] = [
  {
    title: '从文字开始',
    text: '写下镜头里有什么、怎样移动，就能得到一段影片。',
    files: ['03(1).jpg', '01.mp4', '02.mp4', '25.mp4'],
  },
  {
    title: '首帧与尾帧',
    text: '给出第一幅和最后一幅画面，中间的变化由模型完成。',
    files: ['04(2).jpg', '首帧.png', '尾帧.png', ...films(30, 31)],
  },
  {
    title: '参考图',
    text: '参考图让几个镜头保持同样的色彩和形状。',
    files: ['参考图.png', ...films(32, 35)],
  },
  { title: '声音', text: '影片可以跟着声音的节拍走。', files: [SOUND, ...films(55, 59)] },
  {
    title: '画面练习',
    text: '拿任何一幅画面接着创作：重绘、扩图，或做成影片。',
    files: ['17.png', ...stills(5, 11)],
  },
  { title: '更多画面', text: '拖进自己的项目，或连到新的影片卡片上。', files: stills(18, 23) },
  { title: '一天的光线', text: '从清晨到夜晚，山丘有许多样子。', files: stills(40, 47) },
  { title: '远处的山', text: '选一幅喜欢的，作为影片的参考。', files: stills(48, 54) },
];

const KINDS: Readonly<Record<string, string>> = { mp4: 'video', mp3: 'audio' };
/**
 * Cards are shown at half the picture's size, 320 wide, so a step of 360 leaves 40 between them.
 */
const STEP = { x: PICTURE.width / 2 + 40, y: 340 };
/**
 * The pages above are 480 high, which leaves 80 before the first shelf.
 */
const TOP = 560;
const text = ({ title, text: words }: Shelf, row: number) => ({
  id: `sample-text-${row}`,
  type: 'text',
  position: { x: 0, y: TOP + row * STEP.y },
  size: { width: 300, height: 180 },
  data: { title, text: words },
});
/**
 * Column 0 is the second place in the row, since the text card has the first. The file in row 1,
 * column 1 lands at x 720 and y 900. An ending that is not in the list of kinds makes an image
 * card.
 */
const medium = (name: string, row: number, column: number) => ({
  id: `sample-${row}-${column}`,
  type: KINDS[name.split('.').at(-1)!] ?? 'image',
  position: { x: (column + 1) * STEP.x, y: TOP + row * STEP.y },
  size: { width: PICTURE.width / 2, height: PICTURE.height / 2 },
  data: { title: name, path: `${ADDRESS}/${name}` },
});
/**
 * These two pages are only placed on the canvas; the script does not write them.
 */
const PAGES = { 欢迎: '12.html', 使用指南: '37(1).html' };
const pages = Object.entries(PAGES).map(([title, name], index) => ({
  id: `sample-page-${index}`,
  type: 'web',
  position: { x: index * 680, y: 0 },
  size: { width: 640, height: 480 },
  data: { title, path: `${ADDRESS}/${name}` },
}));
/**
 * The ids are built from row and column, so they stay unique even if a file stood on two shelves,
 * but they change when a shelf is moved.
 */
const nodes = [
  ...pages,
  ...SHELVES.flatMap((shelf, row) => [
    text(shelf, row),
    ...shelf.files.map((name, column) => medium(name, row, column)),
  ]),
];
const canvas = { version: 1, title: '影片模型示例', nodes, edges: [] };
writeFileSync(join(FOLDER, 'canvas.json'), `${JSON.stringify(canvas, null, 2)}\n`);
