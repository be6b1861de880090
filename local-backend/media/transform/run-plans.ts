// Has ffmpeg write what a recipe has planned, and looks at each file before anybody relies on it.
import { rm, stat } from 'node:fs/promises';
import type { MediaProbeService } from '../../assets/media-probe-service.ts';
import type { MediaTransformPlan, Plans, RunTranscoder, TranscoderRun } from './media-action.ts';

const MISSING = 'MEDIA_TRANSFORM_OUTPUT_MISSING';
/** Where a phone was, and what it called its film for that, is nothing for those who get what was made of it. */
const WITHOUT_NOTES = ['-map_metadata', '-1'];

export interface PlanRunner {
  transcode: RunTranscoder;
  mediaProbe: Pick<MediaProbeService, 'inspect'>;
  /** Called after each one. */
  onDone(count: number): void;
}

/** However a recipe has answered them. */
export const plansOf = (planned: Plans): readonly MediaTransformPlan[] =>
  'validateSnapshot' in planned ? planned.plans : planned;

export async function runPlans(plans: readonly MediaTransformPlan[], runner: PlanRunner): Promise<void> {
  for (const [index, plan] of plans.entries()) {
    if (!('prepared' in plan)) await runPlan(plan, plan.output, runner.transcode);
    if (!(await hasContent(plan.output))) throw new Error(MISSING);
    if (plan.exactly) {
      const { width, height } = await runner.mediaProbe.inspect(plan.output, 'image');
      const isExact = width === plan.exactly.width && height === plan.exactly.height;
      if (!isExact) throw new Error(plan.exactly.otherwise);
    }
    runner.onDone(index + 1);
  }
}

async function runPlan(
  { args, otherwise }: TranscoderRun,
  output: string,
  transcode: RunTranscoder,
): Promise<void> {
  let next: readonly string[] | undefined = args;
  for (let attempts = 1; next; attempts += 1) {
    await rm(output, { force: true });
    const failure = await attempted(next, output, transcode);
    if (!failure) return;
    if (failure.message === 'MEDIA_TRANSFORM_CANCELLED') throw failure;
    next = otherwise?.(failure.message, attempts);
    if (!next) throw failure;
  }
}

async function attempted(
  args: readonly string[],
  output: string,
  transcode: RunTranscoder,
): Promise<Error | undefined> {
  try {
    await transcode([...args.slice(0, -1), ...WITHOUT_NOTES, output]);
    return (await hasContent(output)) ? undefined : new Error(MISSING);
  } catch (error) {
    return error as Error;
  }
}

/** Whether it is a regular file that holds something. */
export async function hasContent(path: string): Promise<boolean> {
  const found = await stat(path).catch(() => undefined);
  return found?.isFile() === true && found.size > 0;
}
