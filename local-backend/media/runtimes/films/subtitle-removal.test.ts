// The program itself, with small models in place of the user's: a line that comes and goes over a moving picture.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { objectOf } from '../../../../config/contracts/json-values.ts';
import { installSmallModels } from '../../../../stand-ins/subtitle-removal/small-models.ts';
import { pixelsOf } from '../../recipes/test-recipe.ts';
import { createTestMedia } from '../../test-media.ts';
import { createVideoSubtitleRemovalRuntime } from './subtitle-removal.ts';

// The film runs two seconds at ten frames a second, and both cases go through removeBurned with
// real ffmpeg runs. They write the same mended.mp4, so each result is read before the next case
// starts.
test('a burnt-in line gives way to what other frames show there; what none shows is made up', async (t) => {
  const media = createTestMedia(t);
  const root = media.folder;
  const { removeBurned } = createVideoSubtitleRemovalRuntime(installSmallModels(root));
  // Brightness depends on place and time, so a wrong fill shows. At x=160 after one second it is
  // 60 + 40 + 5 = 105, the number the first case expects.
  const slope = "geq=lum='60+X/4+T*5':cb=128:cr=128";
  // The box covers x 110 to 209 and y 140 to 149, so the sampled point (160, 145) lies in its
  // middle. It also lies within the default region, which spans 32 to 288 across and 126 to 162
  // down.
  const line = (when: string) => `drawbox=x=110:y=140:w=100:h=10:color=white:t=fill:enable='${when}'`;
  const mended = async (when: string, eraseMode = 'subtitle') => {
    const film = ['-f', 'lavfi', '-i', `color=gray:s=320x180:r=10:d=2,${slope},${line(when)}`];
    const source = media.make(`burnt-${when.length}.mp4`, ...film);
    const output = join(root, 'mended.mp4');
    const record = await removeBurned({
      ...{ source, output, workDir: join(root, 'work'), settings: { eraseMode } },
    });
    const { at } = pixelsOf(output, 1);
    return { ...objectOf(record.summary), shown: at(160, 145)[0]! };
  };
  // Frames before 0.5 s and after 1.3 s show the bare picture, so no pixel may come from the
  // repair model.
  const passing = await mended('between(t,0.5,1.3)');
  assert.ok(Math.abs(Number(passing.shown) - 105) < 14, `${passing.shown}`);
  assert.equal(objectOf(passing).modelPixels, 0);
  // The box is in every frame, so nothing can be borrowed and the model has to fill in. Below 160
  // is enough to tell the fill from white.
  const lasting = await mended('gte(t,0)');
  assert.ok(
    Number(lasting.shown) < 160 && Number(objectOf(lasting).modelPixels) > 0,
    JSON.stringify(lasting),
  );
});
