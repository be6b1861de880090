/*
 * Defines the plain audio node kind and two edited ones. All three start from the same data, share
 * one sizing rule and keep their address in audioUrl. Only the plain kind declares ports and a
 * data check here; the edited ones come from one builder and stay out of the add menu.
 */
import type { Size } from '../../contracts/canvas-document.ts';
import {
  hasControlCharacter,
  isAbsentOr,
  isFiniteNumber,
  isNotNegative,
  isText,
  isTextUpTo,
  type JsonObject,
} from '../../contracts/json-values.ts';
import { audioControlValuesWellFormed } from '../../contracts/models/declared-controls.ts';
import { validAssetId } from './asset-fields.ts';
import { controlledFileUrl, generationFailureInvalid, isOneOf, isProgress } from './data-rules.ts';
import { NODE_WIDTH, type NodeKind, port } from './node-kind.ts';

const PENDING_SIZE: Size = { width: NODE_WIDTH, height: 240 };
const READY_SIZE: Size = { width: NODE_WIDTH, height: 160 };
const STATUS = ['idle', 'generating', 'ready', 'error', 'recoverable_error', 'status_unknown'];

/**
 * A function rather than a constant, so that nodes don't share one data object.
 */
const newData = () => ({ status: 'idle', duration: 0 });
const media = { kind: 'audio', addressField: 'audioUrl' } as const;
const autoSize: NodeKind['autoSize'] = (data) => {
  // An asset id is enough: a node that is generating again over an existing sound keeps the height
  // of 160 instead of going to 240.
  const isReady = data.status === 'ready' || data.status === 'completed' || Boolean(data.assetId);
  return isReady ? READY_SIZE : PENDING_SIZE;
};

export const audioKind: NodeKind = {
  id: 'audio',
  catalog: { label: '音频', category: 'content', acceptsFiles: true, createsAsset: true },
  newData,
  isValidData: validAudio,
  size: PENDING_SIZE,
  autoSize,
  ports: { inputs: [port('in_prompt', '脚本', 'script')], outputs: [port('out_audio', '音频', 'audio')] },
  media: { ...media, missingStatus: 'idle' },
  showsGenerations: true,
};

/**
 * These calls run while the module loads. The function below is hoisted, but newData, autoSize and
 * media are constants and have to stand above.
 */
export const audioEditKind = editedAudio('audio_edit', '音频编辑');
export const voiceChangeKind = editedAudio('voice_change', '换音色');

function editedAudio(id: string, label: string): NodeKind {
  return {
    id,
    catalog: { label, category: 'content', acceptsFiles: true, createsAsset: true, showInAddMenu: false },
    newData,
    size: PENDING_SIZE,
    autoSize,
    media,
  };
}

function validAudio(data: JsonObject): boolean {
  const { emotion } = data;
  // A speed of 0 is refused, while pitch may be negative. A ready node needs both a valid asset id
  // and an accepted address, where an empty audioUrl gives way to url.
  return (
    isOneOf(STATUS, data.status) &&
    !generationFailureInvalid(data) &&
    isNotNegative(data.duration) &&
    isAbsentOr(data.speed, isFiniteNumber) &&
    (data.speed === undefined || data.speed > 0) &&
    isAbsentOr(data.pitch, isFiniteNumber) &&
    (emotion === undefined || (isTextUpTo(emotion, 80) && !hasControlCharacter(emotion))) &&
    audioControlValuesWellFormed(data.audioControls) &&
    isAbsentOr(data.progress, isProgress) &&
    isAbsentOr(data.errorMessage, isText) &&
    (data.status !== 'ready' || (validAssetId(data.assetId) && controlledFileUrl(data.audioUrl || data.url)))
  );
}
