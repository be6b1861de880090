/*
 * Measures how long a recording sounds by probing it once, and throws one and the same error when
 * the probe fails, the duration is not finite and positive, or there is no audio stream.
 */
import type { MediaProbeService } from '../../../assets/media-probe-service.ts';
import { streamKinds } from '../../../assets/probe-report.ts';

/** How long there is something to hear, in seconds. */
export async function soundDuration(probe: Pick<MediaProbeService, 'probe'>, file: string): Promise<number> {
  const found = await probe.probe(file).catch(() => undefined);
  const isHeard = found && Number.isFinite(found.duration) && found.duration > 0;
  if (!isHeard || !streamKinds(found).includes('audio')) {
    throw new Error('AUDIO_TRANSCRIPTION_SOURCE_AUDIO_REQUIRED');
  }
  return found.duration;
}
