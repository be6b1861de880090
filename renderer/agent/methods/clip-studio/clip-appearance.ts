// How a clip looks, sounds and reads: what an agent can change of one without moving any.
import { failure } from '../../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isObject,
  isText,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import { finiteTimelineNumber as finite } from '../../../../config/contracts/media/clip-caption-presentation.ts';
import {
  COLOUR_EFFECTS,
  EFFECT_KINDS,
  withColours,
  withEffect,
  withQuieting,
} from '../../../../config/contracts/plugins/clip-project/clip-effects.ts';
import {
  clipProjectSettings,
  fitVideoCanvasSize,
} from '../../../../config/contracts/plugins/clip-project/project-settings.ts';
import { CLIP, clipOf, editClip, LEAST_DURATION, oneOf, type Row, resizeClip } from './operation-rows.ts';

/** As films are exported. */
const SPEED = { least: 0.1, most: 20 };
/**
 * Both ends are allowed: 0 and 2 pass, 2.1 is refused.
 */
const LOUDEST = 2;

/**
 * Each row is found by the name of its operation. fault answers undefined for values that will do
 * and otherwise the text of what is wrong; apply makes the change.
 */
export const APPEARANCE_OPERATIONS: Readonly<Record<string, Row>> = {
  set_speed: {
    needs: [...CLIP, ['speed']],
    // A speed of 0 or below never gets through, so the division in apply can't be by zero.
    fault: ({ speed }) =>
      isFiniteNumber(speed) && speed >= SPEED.least && speed <= SPEED.most
        ? undefined
        : `speed must be from ${SPEED.least} to ${SPEED.most}`,
    apply: resizeClip((found, { speed }) => {
      // The length is reckoned from the cropped part of the source, not from the clip's present
      // duration, so setting a speed twice doesn't add up. A crop from 2 to 12 at speed 2 lasts
      // (12 - 2) / 2 = 5. Very short results are lifted to LEAST_DURATION.
      const source = finite(found.cropEnd) - finite(found.cropStart);
      return { speed, duration: Math.max(LEAST_DURATION, source / finite(speed, 1)) };
    }),
  },
  set_volume: {
    needs: [...CLIP, ['volume', 'quieterUnderSpeech']],
    // volume may be missing, since quieterUnderSpeech can be set by itself.
    fault: ({ volume }) =>
      volume === undefined || (isFiniteNumber(volume) && volume >= 0 && volume <= LOUDEST)
        ? undefined
        : `volume must be from 0 to ${LOUDEST}`,
    apply(timeline, operation, context) {
      const { volume, quieterUnderSpeech: isQuieter } = operation;
      // Tracks of sounds have keys that begin with "a". It is asked before anything is changed, so
      // a refused operation doesn't leave a new volume behind. Giving false on another track is
      // refused as well.
      if (isQuieter !== undefined && !clipOf(timeline, operation.trackItemId).key.startsWith('a')) {
        throw failure('TRACK_KIND_DIFFERS', {
          text: 'only a clip on a track of sounds makes room for speech',
        });
      }
      // Only what the operation names is written: a new volume leaves the effects alone, and the
      // other way round. Any value but true switches the quieting off.
      const change = editClip(({ effects }) => ({
        ...(volume !== undefined && { volume }),
        ...(isQuieter !== undefined && { effects: withQuieting(effects, isQuieter === true) }),
      }));
      change(timeline, operation, context);
    },
  },
  set_text: {
    needs: [...CLIP, ['text']],
    apply: editClip((_, { text }) => ({ subtitle: text, title: text })),
  },
  set_subtitle_style: {
    needs: [...CLIP, ['style', 'fontFamily']],
    apply: editClip((found, { style, fontFamily }) => ({
      subtitleStyle: {
        ...objectOf(found.subtitleStyle),
        ...(isText(fontFamily) && { fontFamily }),
        ...objectOf(style),
      },
    })),
  },
  set_transform: {
    needs: [...CLIP, ['transform']],
    apply: editClip((found, { transform }, timeline) => {
      const { width, height } = clipProjectSettings(timeline);
      // What the clip already has goes over the whole frame, and what is asked goes over both. In
      // a frame of 1080 by 1920, { x: 100 } on a clip without a transform gives x 100, y 0, width
      // 1080 and height 1920.
      const before = { x: 0, y: 0, width, height, ...objectOf(found.layerTransform) };
      return { layerTransform: { ...before, ...objectOf(transform) } };
    }),
  },
  fit_video: {
    needs: CLIP,
    apply: editClip((found, _, timeline) => {
      // Spread last, so place, size and fitMode are replaced, while other members of the transform
      // stay as they were.
      const whole = { x: 0, y: 0, ...fitVideoCanvasSize(timeline), fitMode: 'cover' };
      return { layerTransform: { ...objectOf(found.layerTransform), ...whole } };
    }),
  },
  set_color_grading: {
    needs: [...CLIP, ['params']],
    fault: ({ params }) => {
      const entries = Object.entries(objectOf(params));
      // every is true of an empty list, so the length is asked too: params without a single colour
      // would otherwise pass and change nothing. One unknown name or one value that isn't a number
      // refuses them all.
      const isSound =
        entries.length > 0 &&
        entries.every(([name, value]) => Object.hasOwn(COLOUR_EFFECTS, name) && isFiniteNumber(value));
      return isSound
        ? undefined
        : `params must hold numbers, by any of ${Object.keys(COLOUR_EFFECTS).join(', ')}`;
    },
    apply: editClip((found, { params }) => ({ effects: withColours(found.effects, objectOf(params)) })),
  },
  set_effect: {
    needs: [...CLIP, ['effectId']],
    // As the kind is settled here, apply can take effectId as given.
    fault: ({ effectId }) =>
      EFFECT_KINDS.includes(effectId ?? '') ? undefined : oneOf('effectId', EFFECT_KINDS),
    apply: editClip((found, { effectId, value, params }) => ({
      effects: withEffect(found.effects, {
        type: effectId!,
        enabled: true,
        ...(value !== undefined && { amount: finite(value) }),
        params: objectOf(params),
      }),
    })),
  },
  remove_effect: {
    needs: [...CLIP, ['effectId']],
    apply: editClip((found, { effectId }) => {
      const effects = listOf(found.effects).filter(isObject);
      // Matched by id or by type: an id takes away one effect, a type takes away all effects of
      // that type on the clip.
      const left = effects.filter(({ id, type }) => id !== effectId && type !== effectId);
      // Equal lengths mean that nothing matched. The agent hears of it instead of being told of a
      // change that didn't happen.
      if (left.length === effects.length) {
        throw failure('EFFECT_NOT_FOUND', { text: `the clip has no effect ${effectId}` });
      }
      return { effects: left };
    }),
  },
};
