// Takes steady background noise out of a recording.
import type { ActionRun, MediaTransformPlan } from '../transform/media-action.ts';
import { QUIET } from './picture.ts';

/**
 * The filter answers two frames late. Its copy is longer by as much, loses those frames, and is mixed with a silent
 * original: the result is exactly as long as the source.
 */
const DENOISED = [
  '[0:a:0]asplit=2[original][work]',
  "[work]apad=pad_dur=0.05,afftdn=nr=12:nf=-35:tn=0:gs=3,aselect='gte(n,2)',asetpts=N/SR/TB[clean]",
  "[clean][original]amix=inputs=2:weights='1 0':duration=shortest:normalize=0[denoised]",
].join(';');

export function planAudioDenoise({ source, place }: ActionRun): MediaTransformPlan[] {
  const output = place('denoised.wav');
  const filters = ['-filter_complex', DENOISED, '-map', '[denoised]', '-c:a', 'pcm_s24le'];
  const args = [...QUIET, '-y', '-i', source.file, ...filters, output];
  return [{ kind: 'audio', mimeType: 'audio/wav', extension: '.wav', output, suffix: 'denoise', args }];
}
