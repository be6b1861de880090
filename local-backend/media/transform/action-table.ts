// Every action on pictures, sounds and videos, by the name under which it is asked for.
import { objectOf } from '../../../config/contracts/json-values.ts';
import { planVideoResize } from '../recipes/video-resize.ts';
import type { MediaAction } from './media-action.ts';

export const MEDIA_ACTIONS: ReadonlyMap<string, MediaAction> = new Map<string, MediaAction>([
  ['video.resize', { source: 'video', settings: objectOf, plan: planVideoResize, saves: 'each' }],
]);
