import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTestMedia } from '../test-media.ts';
import { linkedSubtitleFilter } from './linked-subtitles.ts';

test('subtitles that an older Chinese program has written can be drawn: ffmpeg itself refuses them', async (t) => {
  const media = createTestMedia(t);
  const time = '1\n00:00:00,000 --> 00:00:01,000\n';
  const source = join(media.folder, 'lines.srt');
  // "你好" in GBK.
  writeFileSync(source, Buffer.concat([Buffer.from(time), Buffer.from([0xc4, 0xe3, 0xba, 0xc3])]));
  const filter = await linkedSubtitleFilter({
    source: { asset: { subtitleTrack: { assetId: 'asset:lines' } }, width: 320, height: 180 } as never,
    place: (name) => join(media.folder, name),
    readSubtitles: async () => ({ source, content: `${time}你好` }) as never,
  });
  media.make('frame.png', '-f', 'lavfi', '-i', 'color=s=320x180', '-frames:v', '1', '-vf', filter!);
});
