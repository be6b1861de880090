// What Fabrio fetches for a person who has agreed to it: the files of a model, a tool, a program.
import type { Failure } from '../failure.ts';

export interface License {
  readonly name: string;
  /** What many don't expect of it: said before anything is fetched. */
  readonly limit?: 'non-commercial' | 'revenue' | 'region';
}

export interface OfferedFile {
  readonly name: string;
  readonly bytes: number;
  readonly license?: License;
  /** Where its publisher tells of it. */
  readonly page?: string;
}

/** What is still missing. */
export interface DownloadOffer {
  readonly id: string;
  readonly label: string;
  readonly files: readonly OfferedFile[];
  readonly totalBytes: number;
  /** Where it goes. */
  readonly folder: string;
  /** So much more room would be needed there. */
  readonly lackingBytes?: number;
  /** What else it needs, and this machine lacks. */
  readonly notice?: Failure;
}

export interface Download {
  readonly id: string;
  readonly label: string;
  /** One runs at a time. A broken one goes on by itself while that may help. */
  readonly state: 'waiting' | 'running' | 'stopped' | 'failed' | 'done';
  readonly receivedBytes: number;
  readonly totalBytes: number;
  /** What is being fetched. */
  readonly file?: string;
  /** Why it failed, or why it has paused. */
  readonly problem?: Failure;
}

/** What is missing by the failure that tells so. */
const AGAINST: Readonly<Record<string, string>> = {
  VIDEO_SUPER_RESOLUTION_RUNTIME_UNAVAILABLE: 'tool:upscaler',
  VIDEO_SUPER_RESOLUTION_IDENTITY_MISMATCH: 'tool:upscaler',
  image_repair_model_required: 'tool:picture-repair',
  subtitle_removal_not_installed: 'tool:subtitle-removal',
  film_repair_unconfigured: 'tool:subtitle-removal',
  subtitle_models_missing: 'tool:subtitle-removal',
  page_reader_missing: 'tool:page-reader',
  page_reader_old: 'tool:page-reader',
  whisper_model_missing: 'tool:speech-recognition',
  subject_model_missing: 'tool:subject-model',
  OBJECT_MATTE_PRODUCT_FILE_MISSING: 'tool:object-matte',
  IMAGE_LAYER_GROUNDING_FILE_MISSING: 'tool:element-layers',
  python_to_fetch: 'tool:python',
  model_python_to_fetch: 'tool:model-python',
  OBJECT_MATTE_RUNTIME_UNAVAILABLE: 'tool:model-python',
  IMAGE_LAYER_RUNTIME_UNAVAILABLE: 'tool:model-python',
  QWEN_TTS_COMPATIBLE_PYTHON_MISSING: 'tool:model-python',
};

/** What would help, where it can be fetched. */
export const downloadAgainst = ({ code, values }: Failure): string | undefined => {
  if (Object.hasOwn(AGAINST, code)) return AGAINST[code];
  const { download, reason } = values;
  if (typeof download === 'string') return download;
  return typeof reason === 'object' ? downloadAgainst(reason) : undefined;
};

/** Ids say what it is, then which: "model:z-image-turbo". */
export const modelDownloadId = (productId: string): string => `model:${productId}`;
