// How each provider of 3D models wants its request.

import { imageFile } from '../reference-media.ts';
import { bearer, dataUri, required } from '../request-plan.ts';
import type { ProtocolBuilder, ProtocolRequest } from './protocol-request.ts';

export const TEXT_AND_IMAGE = 'MEDIA_PROVIDER_TEXT_IMAGE_EXCLUSIVE';

/** The form names its own type. */
function formHeaders({ profile }: ProtocolRequest): Record<string, string> {
  const { 'Content-Type': _, ...headers } = bearer(profile.apiKey);
  return headers;
}

const pictures = ({ references }: ProtocolRequest) => references.map((image) => imageFile(image, 'images'));

export const THREE_D_PROTOCOLS: Readonly<Record<string, ProtocolBuilder>> = {
  hunyuan({ model, prompt, references: [first], parameters }) {
    if (first && prompt) throw new Error(TEXT_AND_IMAGE);
    if (model === 'hy-3d-3.1' && parameters.generate_type === 'LowPoly') {
      throw new Error('MEDIA_PROVIDER_MODE_UNSUPPORTED');
    }
    if (first) imageFile(first, 'image');
    return { body: { model, ...parameters, ...(first ? { image_base64: first.base64 } : { prompt }) } };
  },

  meshy: ({ model, prompt, references: [first], parameters }) => ({
    body: {
      ai_model: model,
      ...parameters,
      target_formats: ['glb'],
      ...(first ? { image_url: dataUri(first) } : { mode: 'preview', prompt }),
    },
  }),

  tripo({ model, prompt, input, references, parameters }) {
    if (references.length && prompt) throw new Error(TEXT_AND_IMAGE);
    const subject = references.length
      ? { input: required(input.uploadedImage, 'uploaded_image') }
      : { prompt };
    return { body: { model, ...parameters, ...subject } };
  },

  rodin(request) {
    const { model, prompt, parameters } = request;
    const fields = { tier: model, geometry_file_format: 'glb', ...parameters, ...(prompt && { prompt }) };
    return { headers: formHeaders(request), formData: { fields, files: pictures(request) } };
  },

  hi3d(request) {
    const { model, prompt, parameters } = request;
    if (prompt) throw new Error('MEDIA_PROVIDER_IMAGE_ONLY');
    const fields = { model, request_type: 3, format: 2, ...parameters };
    return { headers: formHeaders(request), formData: { fields, files: pictures(request) } };
  },

  fal({ profile, prompt, references: [first], parameters }) {
    if (prompt) throw new Error('MEDIA_PROVIDER_IMAGE_ONLY');
    return {
      headers: bearer(profile.apiKey, 'Key'),
      body: { image_url: first && dataUri(first), ...parameters },
    };
  },
};
