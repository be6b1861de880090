// A model repaired the whole frame, or what it was shown of it; only the selected pixels of its answer are taken.
import { join } from 'node:path';
import type { VideoRegionMask } from '../../../config/contracts/comfy/compiler/video-region.ts';
import type { FilmReport } from '../../assets/film-colors.ts';
import { sha256 } from '../../files/catalog-files.ts';
import type { VideoTracker } from '../runtimes/films/video-tracking.ts';
import { type Execute, pasteIntoFilm, secondsText } from './paste-into-film.ts';

export interface MaskedRegion {
  readonly source: string;
  readonly sourceSha256: string;
  readonly report: FilmReport;
  readonly edited: string;
  /** Of the source. */
  readonly width: number;
  readonly height: number;
  /** White where the model's pixels belong. */
  readonly mask: { readonly file: string; readonly moves: boolean };
  readonly region: VideoRegionMask;
  readonly workDir: string;
  readonly output: string;
  readonly videoProcessor: Pick<VideoTracker, 'process'>;
  readonly execute: Execute;
}

/** Four pixels share one colour sample: only where all of them are selected may it change. */
const WHOLE_SAMPLES =
  "format=gray,lut=y='if(gte(val,128),255,0)',scale=iw/2:ih/2:flags=area,lut=y='if(gte(val,255),255,0)'";

export async function composeMasked({
  source,
  sourceSha256,
  report,
  edited,
  width,
  height,
  mask,
  region,
  workDir,
  output,
  videoProcessor,
  execute,
}: MaskedRegion): Promise<'copied' | 'aac'> {
  const patch = join(workDir, 'coordinate-patch.mkv');
  const recipe = { version: 1 as const, lostPolicy: 'fail' as const, targets: [], motion: NO_MOTION };
  await videoProcessor.process({
    source,
    sourceSha256,
    output: patch,
    trace: join(workDir, 'boundary-trace.json'),
    workDir,
    recipe,
    recipeSha256: sha256(JSON.stringify(recipe)),
    images: {},
    generatedRegion: { editedSource: edited, width, height },
  });
  const inWindow = `settb=AVTB,setpts=PTS-STARTPTS+${secondsText(region.start)}/TB`;
  const still = mask.moves ? '' : ',loop=-1:1';
  return pasteIntoFilm({
    inputs: [source, patch, mask.file],
    report,
    patch: [
      `[1:v]setsar=1,format=yuva420p,${inWindow}[c]`,
      `[2:v]${WHOLE_SAMPLES},scale=${width}:${height}:flags=neighbor${still},${inWindow}[m]`,
      '[c][m]alphamerge[p]',
    ].join(';'),
    place: { x: 0, y: 0 },
    region,
    output,
    execute,
  });
}

const NO_MOTION = { mode: 'none', zoom: 1, aspect: 'source' } as const;
