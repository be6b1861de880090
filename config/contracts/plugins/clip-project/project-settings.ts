// The frame that a timeline is laid out on, as its editor has saved it.
import { failure } from '../../failure.ts';
import { isFiniteNumber, isObject, type JsonObject, objectOf } from '../../json-values.ts';
import { FRAME, type FrameSize } from './editor-records.ts';

const FRAME_RATE = 30;
const isAboveZero = (value: unknown): value is number => isFiniteNumber(value) && value > 0;
const invalid = (text: string) =>
  failure('PROJECT_SETTINGS_INVALID', { text: `PROJECT_SETTINGS_INVALID: ${text}` });

export function clipProjectSettings(timeline: JsonObject): FrameSize & { readonly frameRate: number } {
  // The default applies only to missing settings; a null is kept and refused by the next check.
  const { settings = {} } = objectOf(timeline.brevloProject);
  if (!isObject(settings)) throw invalid('settings must be an object');
  // Both sides must be missing for the standard frame to apply. With a width of 1920 and no
  // height, fitVideoCanvasSize throws instead of filling in the other side.
  const isUnsized = settings.width === undefined && settings.height === undefined;
  const size = isUnsized ? FRAME : fitVideoCanvasSize(timeline);
  // Only null or undefined passes on to the next source, so a saved frameRate of 0 is refused
  // below and not replaced by the timeline's fps or 30.
  const frameRate = settings.frameRate ?? timeline.fps ?? FRAME_RATE;
  if (!isAboveZero(frameRate)) throw invalid('frameRate must be a positive finite number');
  return { width: size.width, height: size.height, frameRate };
}

/** Nothing is fitted to a size that nobody has chosen. */
export function fitVideoCanvasSize(timeline: JsonObject): FrameSize {
  const { width, height } = objectOf(objectOf(timeline.brevloProject).settings);
  if (!isAboveZero(width) || !isAboveZero(height)) {
    throw failure('PROJECT_SETTINGS_INVALID', {
      text: 'fit_video 需要已保存项目的有效 settings.width/height',
    });
  }
  return { width, height };
}
