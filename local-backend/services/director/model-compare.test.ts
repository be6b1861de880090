/*
 * Draws small pictures with ffmpeg and checks what the comparison says of them: first the service,
 * with its scores and its refusals, then the Python worker on pictures of the same shapes. The
 * service's pictures lie in a project folder `stage`, with the render in the staging folder,
 * because only a render from there is accepted. The worker is run as a program of its own, and its
 * test is skipped where Python lacks Pillow.
 */
import assert from 'node:assert/strict';
import { execFileSync, spawnSync } from 'node:child_process';
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTestMedia } from '../../media/test-media.ts';
import { createDirectorModelCompareService } from './model-compare.ts';
import { STAGING_PATH } from './snapshot-staging.ts';

const WORKER = join(import.meta.dirname, '../../../workers/director_model_compare.py');

test('two pictures of a project are compared by what stands in them', async (context) => {
  const media = createTestMedia(context);
  const project = join(media.folder, 'stage');
  mkdirSync(join(project, STAGING_PATH), { recursive: true });
  const draw = (name: string, box: string) => {
    // ffmpeg's `null` filter changes nothing, so an empty box leaves a plain gray picture.
    const shapes = box ? `drawbox=${box}:t=fill` : 'null';
    media.make(`stage/${name}`, '-f', 'lavfi', '-i', 'color=gray:s=256x256', '-vf', shapes, '-frames:v', '1');
    return name;
  };
  const renderPath = draw(`${STAGING_PATH}/capture-a-f0.jpg`, 'x=40:y=60:w=120:h=80:color=red');
  const { compare } = createDirectorModelCompareService({ projectsRoot: media.folder });
  const against = (referencePath: string, render = renderPath) =>
    compare({ projectId: 'stage', renderPath: render, referencePath });

  // A picture against itself differs nowhere, so the worst cell is the first one, with a
  // difference of 0.
  const same = await against(renderPath);
  assert.deepEqual(
    [same.composite_score, same.verdict, same.worst_cell],
    [1, 'strong', { row: 0, col: 0, diff: 0 }],
  );
  // The render's box is 120 by 80, a ratio of 1.5; this one is 40 by 200, a ratio of 0.2.
  const tall = draw('tall.jpg', 'x=100:y=20:w=40:h=200:color=blue');
  const other = await against(tall);
  assert.ok(other.composite_score < 0.9 && other.aspect_ratio.delta_ratio > 0.5, JSON.stringify(other));
  symlinkSync(join(project, tall), join(project, 'link.jpg'));
  const flat = draw('flat.jpg', '');
  // A real video outside the project. The playlist below names it from within a file called
  // `.jpg`, so the ending alone would let it through.
  const segment = media.make('elsewhere.ts', '-f', 'lavfi', '-i', 'testsrc=d=1', '-pix_fmt', 'yuv420p');
  writeFileSync(
    join(project, 'playlist.jpg'),
    `#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\n${segment}\n#EXT-X-ENDLIST\n`,
  );
  // Each case breaks one rule: nothing stands out from the ground, the path climbs with `..`, it
  // is a link, it is a playlist, or the render doesn't come from the staging folder.
  const refusals: [() => Promise<unknown>, RegExp][] = [
    [() => against(flat), /COMPARE_FOREGROUND_EMPTY/],
    [() => against('../stage/tall.jpg'), /INVALID_PATH/],
    [() => against('link.jpg'), /INVALID_PATH/],
    [() => against('playlist.jpg'), /INVALID_PATH/],
    [() => against(tall, tall), /INVALID_RENDER_ARTIFACT/],
  ];
  for (const [refused, code] of refusals) await assert.rejects(refused, code);
});

const hasPillow = spawnSync('python3', ['-c', 'import PIL']).status === 0;

test('the worker of the desktop tells the same of them', { skip: !hasPillow }, async (context) => {
  const media = createTestMedia(context);
  const draw = (name: string, box: string) =>
    media.make(
      name,
      '-f',
      'lavfi',
      '-i',
      'color=gray:s=256x256',
      '-vf',
      `drawbox=${box}:t=fill`,
      '-frames:v',
      '1',
    );
  const files = [
    draw('wide.jpg', 'x=40:y=60:w=120:h=80:color=red'),
    draw('tall.jpg', 'x=100:y=20:w=40:h=200:color=blue'),
  ];
  const told = JSON.parse(execFileSync('python3', [WORKER, '--json', ...files], { encoding: 'utf8' }));
  // 120 by 80 again gives 1.5.
  assert.deepEqual([told.aspect_ratio.render, told.verdict], [1.5, 'moderate']);
});
