// Draws a cover for each skill that the application knows, and names it in their list. `node scripts/make-skill-covers.ts`
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  AppWindow,
  AudioLines,
  BadgeCheck,
  Brush,
  Clapperboard,
  Code,
  Eraser,
  Film,
  Gamepad2,
  GraduationCap,
  Heart,
  LayoutDashboard,
  Lightbulb,
  type LucideIcon,
  Megaphone,
  Mic,
  Music,
  Palette,
  Pencil,
  PenLine,
  Plug,
  Presentation,
  ScanSearch,
  Scissors,
  Shapes,
  Sparkles,
  Stamp,
  Timer,
  Type,
  Video,
  Workflow,
} from 'lucide-react';
import puppeteer from 'puppeteer-core';
import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { installedBrowser } from '../desktop/runtime/installed-browser.mjs';
import { SKILL_PRESENTATIONS } from '../renderer/agent/skills/skill-presentation.ts';

const ROOT = join(import.meta.dirname, '..');
const LIST = join(ROOT, 'config/skill-presentations.json');
/**
 * Serves twice, as the folder below renderer/public and as the start of the address written into
 * the list, so the two stay in step.
 */
const ADDRESS = '/skill-previews';
/**
 * The viewport, and so the picture: a screenshot without a clip takes what the viewport shows,
 * here 480 by 360.
 */
const SIZE = { width: 480, height: 360 };

/** By a word of the skill's name: its sign, and the hue behind it. */
const LOOKS: readonly (readonly [word: string, icon: LucideIcon, hue: number])[] = [
  ['shotcraft', Clapperboard, 28],
  ['mg-styles', Shapes, 262],
  ['narration', Mic, 205],
  ['topic', Lightbulb, 45],
  ['paper-cut', Scissors, 352],
  ['code', Code, 168],
  ['timelapse', Timer, 230],
  ['product-poster', Megaphone, 12],
  ['live-sketch', Pencil, 90],
  ['live-video', Film, 140],
  ['silkscreen', Stamp, 320],
  ['line-doodle', PenLine, 190],
  ['paper-collage', Presentation, 60],
  ['image-cleanup', Eraser, 215],
  ['video-cleanup', Brush, 250],
  ['audio-cleanup', AudioLines, 285],
  ['anime', Gamepad2, 300],
  ['brand-ad', BadgeCheck, 220],
  ['canvas', LayoutDashboard, 175],
  ['title-sequence', Type, 8],
  ['clip-studio', Film, 25],
  ['comfyui-nimbra', Workflow, 265],
  ['music-video', Music, 335],
  ['director-stage', Video, 200],
  ['education', GraduationCap, 120],
  ['visual-design', Palette, 275],
  ['koc', Heart, 350],
  ['ui-motion', AppWindow, 240],
  ['deconstruct', ScanSearch, 155],
  ['model-adapter', Plug, 105],
];

function cover(name: string): string {
  // The first row whose word the name contains wins, so the order of LOOKS decides where two words
  // fit: a name with both "live-video" and "code" gets Code at 168, as that row stands earlier. A
  // name that fits none gets Sparkles at 40.
  const [, icon, hue] = LOOKS.find(([word]) => name.includes(word)) ?? ['', Sparkles, 40];
  const sign = renderToStaticMarkup(createElement(icon, { size: 104, strokeWidth: 1.25 }));
  // The shift may carry the hue past 360, which CSS wraps around: for "koc", tone(78, 24) asks for
  // hue 374, which is drawn as 14.
  const tone = (lightness: number, shift = 0) => `hsl(${hue + shift} 46% ${lightness}%)`;
  return `<body style="margin:0;display:grid;place-items:center;height:100vh;color:${tone(28)};
    background:radial-gradient(circle at 22% 18%, ${tone(93)} 0 28%, transparent 29%),
      radial-gradient(circle at 84% 88%, ${tone(78, 24)} 0 34%, transparent 35%), ${tone(86)}">${sign}</body>`;
}

const browser = await puppeteer.launch({ executablePath: installedBrowser()!, args: ['--no-sandbox'] });
try {
  const page = await browser.newPage();
  await page.setViewport(SIZE);
  const list = JSON.parse(readFileSync(LIST, 'utf8')) as { skills: { name: string; cover: string }[] };
  const folder = join(ROOT, 'renderer/public', ADDRESS);
  mkdirSync(folder, { recursive: true });
  // A skill that stands in both is drawn twice, with the same picture into the same file. One
  // known from SKILL_PRESENTATIONS alone gets a file too, but no entry in the list.
  for (const name of [...list.skills.map((skill) => skill.name), ...Object.keys(SKILL_PRESENTATIONS)]) {
    await page.setContent(cover(name));
    writeFileSync(join(folder, `${name}.webp`), await page.screenshot({ type: 'webp', quality: 80 }));
  }
  // Comes after the drawing, so a failure above leaves the list on disk as it was. The whole
  // parsed object goes back, with fields that the type above doesn't mention.
  for (const skill of list.skills) skill.cover = `${ADDRESS}/${skill.name}.webp`;
  writeFileSync(LIST, `${JSON.stringify(list, null, 2)}\n`);
} finally {
  await browser.close();
}
