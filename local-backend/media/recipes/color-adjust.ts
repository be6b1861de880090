// Adjusts the colours of a picture or a video.
import { writeFile } from 'node:fs/promises';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { filmColors } from '../../assets/film-colors.ts';
import { inFilmForm } from '../../assets/h264-film.ts';
import type { ActionRun, MediaTransformPlan } from '../transform/media-action.ts';
import { colorAdjustImageGraph, colorAdjustPlan, withImageLook } from './color-filters.ts';
import { readColorAnalysisFrame, resolveMediaColorLut, validateCubeData } from './color-lut.ts';
import { COLOR_MATCH_ALGORITHM } from './color-match.ts';
import { filteredPicture, h264Plan } from './h264-video.ts';
import { picturePlan } from './picture.ts';

/**
 * A picture without a named look is graded as "warm". That default doesn't compete with a LUT
 * file, which takes precedence over any name.
 */
export async function planImageColors(run: ActionRun): Promise<MediaTransformPlan[]> {
  const { settings, lutPath } = await resolvedColors(run);
  const picture = [
    '-filter_complex',
    colorAdjustImageGraph(withImageLook(settings), lutPath),
    '-map',
    '[imageout]',
  ];
  return [{ ...picturePlan(run, picture, 'color-adjust'), ...matchRecord(settings) }];
}

/**
 * Simple corrections are a chain for "-vf"; a blended look or a LUT needs a graph. Both end as the
 * same kind of H.264 plan.
 */
export async function planVideoColors(run: ActionRun): Promise<MediaTransformPlan[]> {
  const { settings, lutPath } = await resolvedColors(run);
  const plan = colorAdjustPlan(settings, lutPath);
  // Starting with "null" keeps this a valid chain even when the film needs no conversion of its
  // colours.
  const source = ['[0:v]null', ...filmColors(run.source.report)].join(',');
  // A graph can't be combined with "-vf", so the preparation and the final form of the film are
  // joined to it here: the plan reads "[shown]" in place of the raw input, and its "[vout]" runs
  // on into "[film]".
  const picture =
    'vf' in plan
      ? filteredPicture(run.source, plan.vf)
      : [
          '-filter_complex',
          `${source}[shown];${plan.filterComplex.replace('[0:v]', '[shown]')};${plan.mapVideo}${inFilmForm(run.source)}[film]`,
          ...['-map', '[film]'],
        ];
  return [{ ...h264Plan(run, picture, 'color-adjust'), ...matchRecord(settings) }];
}

/**
 * Settles the LUT before any plan is built. Its data is checked and written to a file, because the
 * filter opens it by path. Without data there is no path, and a named look may apply instead.
 */
async function resolvedColors(run: ActionRun): Promise<{ settings: JsonObject; lutPath?: string }> {
  const settings = await resolveMediaColorLut({
    ...run,
    readFrame: (media, time) =>
      readColorAnalysisFrame(media, time, { ...run, mediaProbe: run.project.mediaProbe }),
  });
  if (settings.lutData === undefined) return { settings };
  const lutPath = run.place('look.cube');
  await writeFile(lutPath, validateCubeData(settings.lutData));
  return { settings, lutPath };
}

/**
 * Records which reference the colours were matched to, and at which moments; a missing time counts
 * as 0. Without a reference nothing is added to the plan.
 */
function matchRecord(settings: JsonObject): { provenance?: JsonObject } {
  const { referenceAssetId, referenceAssetSha256, referenceFrameTime = 0, matchFrameTime = 0 } = settings;
  if (referenceAssetId === undefined) return {};
  const asset = { referenceAssetId, referenceAssetSha256 };
  const algorithm = COLOR_MATCH_ALGORITHM;
  return { provenance: { colorMatch: { ...asset, referenceFrameTime, matchFrameTime, algorithm } } };
}
