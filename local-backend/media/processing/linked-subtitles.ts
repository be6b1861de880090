// Subtitles that lie beside a video belong to what people see of it: a tool that changes the picture is given them in it.
import { subtitleBurnPlan, subtitleFilter } from '../recipes/video-subtitles.ts';
import { linkedSubtitleAssetId } from '../subtitle-file.ts';
import type { ActionRun, SourceMedia } from '../transform/media-action.ts';
import { type PlanRunner, runPlans } from '../transform/run-plans.ts';

type SubtitledRun = Pick<ActionRun, 'source' | 'place' | 'readSubtitles'>;

/** The source itself, unless it has subtitles; its record stays that of the stored video. */
export async function materializeSubtitleSource(
  run: SubtitledRun,
  runner: Omit<PlanRunner, 'onDone'>,
): Promise<SourceMedia> {
  const { source, readSubtitles } = run;
  const linked = linkedSubtitleAssetId(source.asset);
  if (source.asset.kind !== 'video' || linked === undefined) return source;
  const { content } = await readSubtitles(linked);
  const plan = await subtitleBurnPlan(run, content, 'subtitle-consumer.mp4');
  await runPlans([plan], { ...runner, onDone() {} });
  const even = (side = 0) => side + (side % 2);
  const size = { width: even(source.width), height: even(source.height) };
  return { ...source, ...size, file: plan.output, report: undefined };
}

/** For who needs only a moment of the film: what draws the subtitles into it. Nothing without any. */
export async function linkedSubtitleFilter(run: SubtitledRun): Promise<string | undefined> {
  const linked = linkedSubtitleAssetId(run.source.asset);
  return linked === undefined ? undefined : subtitleFilter(run, (await run.readSubtitles(linked)).content);
}
