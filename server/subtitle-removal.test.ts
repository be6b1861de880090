// What is burnt into a video goes, over HTTP, and a program that did something else is not believed.
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { pixelsOf } from '../local-backend/media/recipes/test-recipe.ts';
import {
  installSubtitleRemoval,
  type RemovalInstallation,
} from '../stand-ins/subtitle-removal/removal-installation.ts';
import { startTestMediaServer, type TestMediaServer } from './test-media-server.ts';
import type { Answer } from './test-server.ts';

let host: TestMediaServer;
let installed: RemovalInstallation;

before(async () => {
  // Installed first, since the server gets to know the program through this environment.
  installed = installSubtitleRemoval();
  host = await startTestMediaServer(installed.env);
});
after(async () => {
  await host.server.stop();
  host.remove();
  installed.remove();
});

test('the region is repaired in every frame, by the declared weights alone', async () => {
  // One second of grey at 10 frames per second, with a white bar from x 100 to 220 and y 130 to
  // 150 in place of a subtitle.
  const box = 'color=gray:s=320x180:r=10:d=1,drawbox=x=100:y=130:w=120:h=20:color=white:t=fill';
  const sound = ['-f', 'lavfi', '-i', 'sine=440:d=1', '-c:a', 'pcm_s16le'];
  const { source } = await host.imported(
    'video',
    host.media.make('burnt.mov', '-f', 'lavfi', '-i', box, ...sound),
  );
  // Shares of the picture in percent. Of 320 by 180 pixels this is x 80 to 240 and y 117 to 162,
  // so the bar lies wholly inside.
  const region = { eraseRegionX: 25, eraseRegionY: 65, eraseRegionWidth: 50, eraseRegionHeight: 25 };
  const erase = (settings: object = {}): Promise<Answer> =>
    host.server.ask('/api/media/transform', {
      ...source,
      actionId: 'video.erase-subtitle',
      settings: { eraseMode: 'inpaint', ...region, ...settings },
    });
  const repaired = await erase();
  assert.ok(repaired.ok, repaired.error);
  // The point is in the middle of the bar. White would be near 255 and the grey around it is about
  // half of that, so a value below 160 means the bar is gone, near the start and near the end.
  for (const time of [0, 0.85]) assert.ok(pixelsOf(repaired.outputPath, time).at(160, 140)[0]! < 160);
  const { assets } = await host.server.ask(`/api/assets?projectId=${source.projectId}`);
  const { provenance } = assets.find(({ assetId }: Answer) => assetId === repaired.assetId);
  assert.equal(provenance.method, 'region-optical-flow-lama');
  // One second at 10 frames per second.
  assert.equal(provenance.summary.frames, 10);

  // Each entry is one thing that the program reports wrongly, with the error it must lead to. Nine
  // frames, for example, contradict the ten of the film.
  const lies: [told: object, error: RegExp][] = [
    [{ summary: { frames: 9 } }, /^自动字幕消除结果与原时间轴或遮罩记录不一致。$/],
    [{ summary: { detectedBoxes: 0 } }, /^自动字幕消除结果与原时间轴或遮罩记录不一致。$/],
    [{ device: 'cuda' }, /^字幕修复实际运行设备与配置不一致。$/],
  ];
  for (const [told, error] of lies) {
    installed.setWeights(told);
    assert.match((await erase({ eraseMode: 'subtitle' })).error, error);
  }
  // Counted after the lies, so that the two refusals below can be shown to come before the program
  // is started at all.
  const starts = installed.starts();
  assert.match(
    (await erase({ eraseRegionWidth: 1 })).error,
    /^请指定视频内至少 16 像素宽高的字幕识别区域。$/,
  );
  // These weights are refused by an error about the weights themselves, unlike the wrong device
  // above, which only came out after a run.
  installed.setWeights({ device: 'cpux' }, true);
  assert.match((await erase()).error, /^字幕修复权重/);
  assert.equal(installed.starts(), starts);
});

test('in a film of a phone that was held upright the right place is repaired, and it stays upright', async () => {
  // Two white marks in the upright picture: one at the top left that must stay, and one from x 60
  // to 120 and y 200 to 220 that must go.
  const marks = ['x=20:y=20:w=20:h=20', 'x=60:y=200:w=60:h=20'].map(
    (at) => `drawbox=${at}:color=white:t=fill`,
  );
  // The last filter turns the 180 by 320 picture a quarter to the left, so the stored frames lie
  // on their side. turnedFilm then makes the phone's film of them.
  const upright = ['color=black:s=180x320:r=10:d=1', ...marks, 'transpose=2'].join();
  const lying = host.media.make('lying.mp4', '-f', 'lavfi', '-i', upright);
  const phone = host.media.turnedFilm('phone.mp4', lying);
  const { source } = await host.imported('video', phone);
  // Measured on the upright picture: x 45 to 135 and y 192 to about 230, which takes in the lower
  // mark only.
  const region = { eraseRegionX: 25, eraseRegionY: 60, eraseRegionWidth: 50, eraseRegionHeight: 12 };
  const erase = (more: object = {}): Promise<Answer> =>
    host.server.ask('/api/media/transform', {
      ...source,
      actionId: 'video.erase-subtitle',
      settings: { eraseMode: 'region', ...region, ...more },
    });
  const { outputPath, error } = await erase();
  assert.ok(outputPath, error);
  const { width, height, at } = pixelsOf(outputPath, 0.5);
  assert.deepEqual([width, height], [180, 320]);
  // The middle of the lower mark is dark now and that of the upper one still white. A region laid
  // on the lying frames would have missed this place.
  assert.ok(at(90, 210)[0]! < 60 && at(30, 30)[0]! > 200);
  // Starting at 50 percent with a width of 50, the region reaches the right edge and leaves no
  // margin.
  assert.match((await erase({ eraseRegionX: 50 })).error, /^修补区域需在视频四边至少保留 2 像素/);
});
