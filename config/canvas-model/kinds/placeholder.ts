// Stands where the result of a generation will be.
import type { Size } from '../../contracts/canvas-document.ts';
import { isAbsentOr, isObject, isText, type JsonObject } from '../../contracts/json-values.ts';
import type { NodeData } from '../../contracts/node-data/node-data.ts';
import { ratioAskedFor, sidesOfRatio } from '../../contracts/values/aspect-ratio.ts';
import { generationFailureInvalid, isOneOf, isProgress } from './data-rules.ts';
import { NODE_WIDTH, type NodeKind } from './node-kind.ts';

const STATUS = ['generating', 'ready', 'error', 'recoverable_error', 'status_unknown'];
const HEIGHTS = { sound: 160, wide: 260, tall: 460 };

export const placeholderKind: NodeKind = {
  id: 'placeholder',
  catalog: { label: '生成占位', category: 'structure', continuesLinks: false },
  // Progress has to be there from the start, because `validPlaceholder` refuses data without it.
  newData: () => ({ status: 'generating', progress: 0 }),
  isValidData: validPlaceholder,
  size: { width: NODE_WIDTH, height: HEIGHTS.wide },
  sizeByData: shapeToCome,
  showsGenerations: true,
};

function validPlaceholder(data: JsonObject): boolean {
  const { targetType, targetData } = data;
  // The target can't be a placeholder itself, and a ready one needs both a target type and its
  // data. Details of a failure count only in a failed state.
  return (
    isOneOf(STATUS, data.status) &&
    !generationFailureInvalid(data) &&
    isProgress(data.progress) &&
    isAbsentOr(data.errorMessage, isText) &&
    isAbsentOr(targetType, isText) &&
    targetType !== 'placeholder' &&
    isAbsentOr(targetData, isObject) &&
    (data.status !== 'ready' || (Boolean(targetType) && targetData !== undefined))
  );
}

/** It takes the shape of what will stand in its place. */
function shapeToCome(data: NodeData): Size {
  if (data.mediaType === 'audio') return { width: NODE_WIDTH, height: HEIGHTS.sound };
  const { across, down } = sidesOfRatio(ratioAskedFor(data)) ?? { across: 1, down: 0 };
  return { width: NODE_WIDTH, height: down / across > 1.2 ? HEIGHTS.tall : HEIGHTS.wide };
}
