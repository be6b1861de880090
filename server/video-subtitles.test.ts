// Subtitles of videos, over HTTP: linked to them, drawn into them, and seen by every tool that changes the picture.
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { mediaProbe, pixelsOf } from '../local-backend/media/recipes/test-recipe.ts';
import {
  installListener,
  type ListeningInstallation,
} from '../stand-ins/listeners/listening-installation.ts';
import { placeRecogniser } from '../stand-ins/listeners/recogniser-package.ts';
import { startTestMediaServer, type TestMediaServer } from './test-media-server.ts';
import type { Answer } from './test-server.ts';

let host: TestMediaServer;
let listener: ListeningInstallation;

before(async () => {
  listener = installListener();
  host = await startTestMediaServer(listener.env);
});
after(async () => {
  await host.server.stop();
  host.remove();
  listener.remove();
});

const transform = (source: object, actionId: string, settings: object = {}): Promise<Answer> =>
  host.server.ask('/api/media/transform', { ...source, actionId, settings });

const SRT = '1\n00:00:01,000 --> 00:00:02,000\n████████\n';

async function subtitleFile(content = SRT, name = 'lines.srt'): Promise<string> {
  const path = join(host.media.folder, name);
  writeFileSync(path, content);
  return (await host.imported('file', path)).assetId;
}

/** How much of the lower part of the picture is light at a time: the film is black. */
function lightPixels(file: string, time: number): number {
  const { width, height, at } = pixelsOf(file, time);
  let light = 0;
  for (let y = Math.floor(height * 0.7); y < height; y += 1) {
    for (let x = 0; x < width; x += 1) light += at(x, y)[0]! > 128 ? 1 : 0;
  }
  return light;
}

const BLACK = ['-f', 'lavfi', '-i', 'color=black:s=320x180:d=3:r=10', '-f', 'lavfi', '-i', 'sine=440:d=3'];

test('a file of subtitles is linked to a copy of the film, and every tool that changes the picture shows it', async () => {
  const film = await host.imported('video', host.media.make('black.mp4', ...BLACK));
  const subtitleAssetId = await subtitleFile();
  const linked = await transform(film.source, 'video.subtitle-generate', {
    subtitleAssetId,
    subtitleRenderMode: 'editable',
  });
  assert.ok(linked.ok, linked.error);
  const [video, file] = linked.outputs;
  assert.deepEqual(readFileSync(video.outputPath), readFileSync(film.path), 'the film itself is untouched');
  assert.equal(readFileSync(file.outputPath, 'utf8'), SRT);
  const { document } = await host.open();
  const edge = document.edges.find(({ targetNodeId }: Answer) => targetNodeId === file.nodeId);
  assert.equal(edge?.sourceNodeId, video.nodeId);

  const source = { ...film.source, assetId: video.assetId, sourceNodeId: video.nodeId };
  const marked = await transform(source, 'video.watermark', { watermarkText: '.' });
  assert.ok(marked.ok, marked.error);
  assert.ok(lightPixels(marked.outputPath, 1.5) > 500);
  assert.ok(lightPixels(marked.outputPath, 0.5) < 50);
  const sand = host.media.picture('sand.png', 'color=0xc0a060:s=64x36');
  const { assetId: referenceAssetId } = await host.imported('image', sand);
  const matched = await transform(source, 'video.color-adjust', { referenceAssetId });
  assert.ok(matched.ok, matched.error);
  assert.ok(lightPixels(matched.outputPath, 1.5) > 500);
  const [spoken, silent] = await Promise.all(
    [1.5, 0.5].map((frameTime) => transform(source, 'video.frame', { frameTime })),
  );
  assert.ok(lightPixels(spoken.outputPath, 0) > 500, spoken.error);
  assert.ok(lightPixels(silent.outputPath, 0) < 50, silent.error);

  const plain = await transform(source, 'video.erase-subtitle', { eraseMode: 'track' });
  assert.ok(plain.ok, plain.error);
  assert.equal(lightPixels(plain.outputPath, 1.5), 0);
  const again = { ...source, assetId: plain.assetId, sourceNodeId: plain.nodeId };
  assert.match((await transform(again, 'video.erase-subtitle')).error, /^视频没有独立字幕轨/);
});

test('drawn subtitles stand alone at their time, and a file with a broken block gives no video', async () => {
  const film = await host.imported(
    'video',
    host.media.make('dark.mp4', ...BLACK, '-vf', 'tpad=stop_duration=2'),
  );
  const cue = (index: number, from: number, text: string) =>
    `${index}\n00:00:0${from},000 --> 00:00:0${from + 1},000\n${text}\n`;
  const drawn = async (name: string, content: string) =>
    transform(film.source, 'video.subtitle-generate', {
      subtitleAssetId: await subtitleFile(content, name),
      subtitleRenderMode: 'burn',
    });
  // Some programs leave a blank in the line between two cues.
  const both = await drawn('both.srt', `${cue(1, 1, '████████')} \n${cue(2, 3, '██')}`);
  const second = await drawn('second.srt', cue(1, 3, '██'));
  assert.ok(both.ok && second.ok, both.error ?? second.error);
  const shown = [1.5, 2.5, 3.5].map((time) => lightPixels(both.outputPath, time));
  assert.ok(shown[0]! > 500 && shown[1]! < 50, String(shown));
  assert.deepEqual([shown[2]! > 100, shown[2]], [true, lightPixels(second.outputPath, 3.5)]);

  const before = await host.open();
  const broken = await drawn('broken.srt', `${cue(1, 1, 'fine')}\nno time\n\n${cue(3, 3, 'fine')}`);
  assert.match(broken.error, /^字幕内容或时间码无效/);
  const after = await host.open();
  assert.equal(after.document.nodes.length, before.document.nodes.length + 1, 'the file of subtitles alone');
});

test('what is said in a film of odd size stands in its picture', async () => {
  const voice = ['-f', 'lavfi', '-i', "flite=text='hello world this is a test':voice=slt"];
  const picture = ['-f', 'lavfi', '-i', 'color=black:s=321x181:d=3:r=10,format=gbrp'];
  const codecs = ['-c:v', 'libvpx', '-c:a', 'libopus'];
  const film = await host.imported('video', host.media.make('odd.webm', ...picture, ...voice, ...codecs));
  const heard = await transform(film.source, 'video.subtitle-generate', { language: 'en' });
  assert.ok(heard.ok, heard.error);
  assert.match(readFileSync(heard.outputs[1].outputPath, 'utf8'), /this is a test/);
  assert.ok(lightPixels(heard.outputPath, 1) > 100);
  const { width, height, duration } = await mediaProbe.probe(heard.outputPath);
  assert.deepEqual([width, height, Math.round(duration)], [322, 182, 3]);
  const silent = await host.imported('video', host.media.film('silent.mp4', { silent: true }));
  const nothing = await transform(silent.source, 'video.subtitle-generate');
  assert.equal(nothing.error, '视频没有音轨，无法识别语音生成字幕。');
});

test('a recogniser that the user keeps beside its weights can be chosen', async () => {
  const models = join(host.media.folder, 'models');
  placeRecogniser(models, 'Keen ears');
  await host.server.ask('/api/models/config', { roots: [models] }, 'PUT');
  const { audioTools } = await host.server.ask('/api/models?category=audio-tools');
  const [chosen] = audioTools.recognizers;
  assert.equal(chosen?.label, 'Keen ears');
  const film = await host.imported('video', host.media.film('tone.mp4'));
  const settings = { language: 'en', recognizer: chosen.value, subtitleRenderMode: 'editable' };
  const heard = await transform(film.source, 'video.subtitle-generate', settings);
  assert.ok(heard.ok, heard.error);
  assert.match(readFileSync(heard.outputs[1].outputPath, 'utf8'), /\d+ en\n$/);
  assert.deepEqual(listener.starts().length, 1, 'the usual one rests');
});
