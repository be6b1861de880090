// Pictures from the GPT image models: which sizes each takes, and how references go along.
import {
  GPT_IMAGE_MODELS,
  MAX_GPT_IMAGE_REFERENCES,
} from '../../../../config/contracts/cloud-media/provider-names.ts';
import type {
  CloudMediaInput,
  CloudReference,
} from '../../../../config/contracts/cloud-media/provider-requests.ts';
import { textOf } from '../../../../config/contracts/json-values.ts';
import { bearer, type MediaProviderRequestPlan, type ProviderUploadFile, required } from '../request-plan.ts';

const MODELS: readonly string[] = GPT_IMAGE_MODELS;
/**
 * An ending of the form -YYYY-MM-DD is cut off before the lookup in isGptImageModel, so a dated
 * name counts as its base model. The request itself still carries the full name.
 */
const DATE = /-\d{4}-\d{2}-\d{2}$/;
const QUALITIES = ['low', 'medium', 'high', 'auto'];
const LEGACY_SIZES = ['auto', '1024x1024', '1024x1536', '1536x1024'];
const EXTENSIONS: Readonly<Record<string, string>> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/webp': 'webp',
};
const MAX_REFERENCE_BYTES = 8 * 1024 * 1024;
/**
 * Both limits count decoded bytes, not base64 text. Four references of the full 8 MiB fill the
 * total, and a fifth byte source of any length goes over it.
 */
const MAX_TOTAL_BYTES = 32 * 1024 * 1024;

export function isGptImageModel(model: unknown): boolean {
  return MODELS.includes(textOf(model).replace(DATE, ''));
}

export interface GptImageRequest {
  baseUrl: string;
  apiKey: string;
  model: string;
  input: CloudMediaInput;
}

export function planGptImageRequest({
  baseUrl,
  apiKey,
  model,
  input,
}: GptImageRequest): MediaProviderRequestPlan {
  if (!isGptImageModel(model)) throw new Error('GPT_IMAGE_MODEL_UNSUPPORTED');
  const prompt = required(input.prompt, 'prompt');
  const quality = String(input.quality ?? 'high');
  if (!QUALITIES.includes(quality)) throw new Error('GPT_IMAGE_QUALITY_INVALID');
  // Null and undefined fall back to auto. An empty string doesn't, and fails the format check in
  // requireSize.
  const size = String(input.size ?? 'auto');
  requireSize(model, size);
  const references = referencesOf(input);
  if (references.length > MAX_GPT_IMAGE_REFERENCES) throw new Error('GPT_IMAGE_REFERENCE_LIMIT');
  if (input.operation === 'edit' && !references.length) throw new Error('GPT_IMAGE_REFERENCE_REQUIRED');
  const files = filesOf(references);
  const fields = { model, prompt, n: 1, size, quality, output_format: 'png' };
  // Slashes at the end go first, so that a base ending in /v1/ is recognised and doesn't become
  // /v1/v1.
  const base = baseUrl.replace(/\/+$/, '');
  const prefix = base.endsWith('/v1') ? base : `${base}/v1`;
  const headers = bearer(apiKey);
  // The presence of files picks the endpoint, not the operation: references sent without 'edit'
  // still go to the edits endpoint.
  if (!files.length) return { url: `${prefix}/images/generations`, method: 'POST', headers, body: fields };
  // The JSON content type is left behind, because a multipart form needs its own, with a boundary
  // set when the form is encoded.
  const { Authorization } = headers;
  return {
    url: `${prefix}/images/edits`,
    method: 'POST',
    headers: { Authorization: Authorization! },
    formData: { fields, files },
  };
}

function requireSize(model: string, size: string): void {
  if (size !== 'auto' && !/^\d{3,4}x\d{3,4}$/.test(size)) throw new Error('GPT_IMAGE_SIZE_INVALID');
  // A prefix test, so longer names that begin the same way are held to the four fixed sizes too.
  if (model.startsWith('gpt-image-1')) {
    if (!LEGACY_SIZES.includes(size)) throw new Error('GPT_IMAGE_LEGACY_SIZE_INVALID');
    return;
  }
  if (size === 'auto') return;
  const [width, height] = size.split('x').map(Number) as [number, number];
  const [long, short] = [Math.max(width, height), Math.min(width, height)];
  const pixels = width * height;
  // 3840x2160 just passes: 240 and 135 steps of 16, and exactly 8,294,400 pixels. 1920x1080 fails
  // because 1080 / 16 is 67.5, and 512x512 because 262,144 pixels are too few.
  const isValid =
    width % 16 === 0 &&
    height % 16 === 0 &&
    long <= 3840 &&
    long <= 3 * short &&
    pixels >= 655_360 &&
    pixels <= 8_294_400;
  if (!isValid) throw new Error('GPT_IMAGE_SIZE_INVALID');
}

function referencesOf({
  images,
  imageBase64,
  imageMimeType = 'image/png',
}: CloudMediaInput): CloudReference[] {
  // An array wins even when it is empty; imageBase64 is then ignored.
  if (Array.isArray(images)) return images;
  return imageBase64 ? [{ base64: textOf(imageBase64), mimeType: textOf(imageMimeType) }] : [];
}

function filesOf(references: readonly CloudReference[]): ProviderUploadFile[] {
  let total = 0;
  return references.map(({ base64, mimeType = 'image/png' }, index) => {
    // The own-key test keeps inherited names such as 'constructor' from passing as a type.
    const extension = Object.hasOwn(EXTENSIONS, mimeType) ? EXTENSIONS[mimeType] : undefined;
    if (!extension) throw new Error('GPT_IMAGE_REFERENCE_TYPE_INVALID');
    const bytes = Buffer.from(base64, 'base64');
    total += bytes.length;
    // Buffer.from skips characters that aren't base64 instead of throwing, so unreadable text can
    // end up as zero bytes and is refused here. The total already includes this picture.
    if (bytes.length < 1 || bytes.length > MAX_REFERENCE_BYTES || total > MAX_TOTAL_BYTES) {
      throw new Error('GPT_IMAGE_REFERENCE_SIZE_INVALID');
    }
    return { field: 'image[]', bytes, mimeType, filename: `reference-${index + 1}.${extension}` };
  });
}
