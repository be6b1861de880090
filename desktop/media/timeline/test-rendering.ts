// What a render needs, over real media in a folder of its own, and an ear for what came out.
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { createTestMedia } from '../../../local-backend/media/test-media.ts';
import { createCaptionFonts } from '../../../local-backend/media/timeline/caption-fonts.ts';
import { createMediaAnalysis } from '../media-analysis.ts';
import { createMediaTools } from '../media-tools.ts';

export function createTestRendering(t: Parameters<typeof createTestMedia>[0]) {
  const media = createTestMedia(t);
  const tools = createMediaTools({ isPackaged: false, resourceRoot: process.cwd() });
  const analysis = createMediaAnalysis(tools, join(media.folder, 'snapshots'));
  const exportFolder = join(media.folder, 'exports');
  const { probeMedia } = analysis;
  return { media, tools, analysis, exportFolder, probeMedia, fonts: createCaptionFonts() };
}

/** How loud a tenth of a second is that begins there, as the mean over both channels, in decibels. */
export function loudnessAt(film: string, seconds: number): number {
  const raw = execFileSync('ffmpeg', [
    ...['-v', 'error', '-ss', String(seconds), '-t', '0.1', '-i', film],
    ...['-vn', '-f', 'f32le', '-ar', '48000', '-'],
  ]);
  const samples = new Float32Array(raw.buffer.slice(raw.byteOffset, raw.byteOffset + raw.length));
  const power = samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length;
  return 10 * Math.log10(power);
}
