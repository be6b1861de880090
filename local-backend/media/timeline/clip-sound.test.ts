import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createMediaProbeService } from '../../assets/media-probe-service.ts';
import { createTestMedia } from '../test-media.ts';
import { type SourceFiles, sourcesOf } from './export-sources.ts';
import { buildAudioPlan } from './render-plan.ts';
import { testTimeline } from './test-timeline.ts';

test('a voice of one channel stays as loud as it was beside music of two', async (t) => {
  const media = createTestMedia(t);
  const tone = ['-f', 'lavfi', '-i', 'sine=440:d=1'];
  const paths: Record<string, string> = {
    'asset:a-voice': media.make('voice.wav', ...tone),
    'asset:a-music': media.make('music.wav', ...tone, '-af', 'pan=stereo|c0=c0|c1=c0'),
  };
  const files = {
    repository: { getAsset: async (_: string, assetId: string) => ({ assetId, artifactPath: assetId }) },
    storage: { resolveAsset: (_: string, assetId: string) => paths[assetId] },
    mediaProbe: createMediaProbeService(),
  } as unknown as SourceFiles;
  const timeline = testTimeline({
    a1: [{ mediaId: 'a-voice', startTime: 0, duration: 1 }],
    a2: [{ mediaId: 'a-music', startTime: 1, duration: 1 }],
  });
  const outputPath = join(media.folder, 'mixed.wav');
  const places = { assetFolder: media.folder, temporaryAss: '', temporaryGraph: '', outputPath };
  const plan = buildAudioPlan(timeline, { ...places, ...(await sourcesOf(files, 'p', timeline, 'wav')) });
  execFileSync('ffmpeg', ['-v', 'error', ...plan.args]);
  const bytes = readFileSync(outputPath);
  const peakIn = (part: number) => {
    const middle = 2 * Math.floor((bytes.length * part) / 2);
    return Math.max(...Array.from({ length: 2000 }, (_, index) => bytes.readInt16LE(middle + 2 * index)));
  };
  const [voice, music] = [peakIn(0.25), peakIn(0.75)];
  assert.ok(Math.abs(voice / music - 1) < 0.05, `${voice} beside ${music}`);
});
