// How each provider of pictures wants its request.

import { imageDimensions, imageFile, ratioOf } from '../reference-media.ts';
import { dataUri, keyHeader, present, required } from '../request-plan.ts';
import { type ProtocolBuilder, promptOf } from './protocol-request.ts';

const UNSUPPORTED_SIZE = 'MEDIA_PROVIDER_RESOLUTION_UNSUPPORTED';

/**
 * In each body the order of the spreads decides who wins: a field written after parameters can't
 * be replaced by a control of the same name, one written before it can. A builder that returns no
 * headers gets the usual bearer ones from planAsyncMediaRequest.
 */
export const IMAGE_PROTOCOLS: Readonly<Record<string, ProtocolBuilder>> = {
  bfl(request) {
    const { profile, input, references, parameters } = request;
    const size = imageDimensions(input, { pixels: [0, 4_194_304] });
    // The first key has no number and the second is input_image_2; there is no input_image_1.
    const images = references.map((reference, index) => [
      index === 0 ? 'input_image' : `input_image_${index + 1}`,
      dataUri(reference),
    ]);
    return {
      headers: keyHeader('x-key', profile.apiKey),
      body: {
        prompt: promptOf(request),
        ...size,
        ...parameters,
        output_format: 'png',
        ...Object.fromEntries(images),
      },
    };
  },

  'gemini-image'(request) {
    const { profile, input, references } = request;
    const pictures = references.map(({ mimeType, base64 }) => ({ inlineData: { mimeType, data: base64 } }));
    // An empty resolution counts as none, as it does in requireCapabilities.
    const imageConfig = present({ aspectRatio: ratioOf(input), imageSize: input.resolution || undefined });
    return {
      headers: keyHeader('x-goog-api-key', profile.apiKey),
      body: {
        contents: [{ role: 'user', parts: [{ text: promptOf(request) }, ...pictures] }],
        generationConfig: { responseModalities: ['TEXT', 'IMAGE'], imageConfig },
      },
    };
  },

  'orvex-image'(request) {
    const { input, model, references, parameters } = request;
    const prompt = promptOf(request);
    // One side is enough to ask for an exact size. With neither, the ratio is sent instead, 1:1 by
    // default.
    const size = input.width || input.height ? imageDimensions(input, { grid: 8 }) : undefined;
    const isSide = (side: number) => side >= 512 && side <= 2048;
    // Both ends are allowed, so 512x2048 passes; models other than cirvo-01 are refused at any
    // exact size.
    if (size && (model !== 'cirvo-01' || !isSide(size.width) || !isSide(size.height))) {
      throw new Error(UNSUPPORTED_SIZE);
    }
    // Only the first reference is sent; further ones are dropped without an error.
    const [first] = references;
    return {
      body: {
        model,
        prompt,
        ...parameters,
        ...(size ?? { aspect_ratio: ratioOf(input) ?? '1:1' }),
        response_format: 'url',
        n: 1,
        ...(first && { subject_reference: [{ type: 'character', image_file: dataUri(first) }] }),
      },
    };
  },

  seedream(request) {
    const { input, route, references } = request;
    const edges: Record<string, number> = { '2K': 2048, '3K': 3072, '4K': 4096 };
    // A missing or unlisted resolution, such as '1K', falls back to 2048.
    const edge = edges[String(input.resolution)] ?? 2048;
    // The edge stands for an area here, so a side may be longer than it: 16:9 at 2K gives
    // 2720x1536.
    const size = imageDimensions(input, { edge, byArea: true, pixels: [3_686_400, 16_777_216] });
    // The deployment goes out as the model, in place of the route's model id. With no references
    // the spread is of 0, which adds no field.
    return {
      body: {
        model: required(route.deploymentId, 'deployment'),
        prompt: promptOf(request),
        size: `${size.width}x${size.height}`,
        response_format: 'url',
        ...(references.length && { image: references.map(dataUri) }),
      },
    };
  },

  'qwen-image'(request) {
    const { input, model, references, parameters } = request;
    const edge = input.resolution === '2K' ? 2048 : 1024;
    const size = imageDimensions(input, { edge, pixels: [262_144, 4_194_304] });
    // Pictures come before the text in the message.
    const content = [
      ...references.map((reference) => ({ image: dataUri(reference) })),
      { text: promptOf(request) },
    ];
    // The version lets a base address that already ends in /api/v1 join a path that starts with
    // it, without repeating it.
    return {
      version: '/api/v1',
      body: {
        model,
        input: { messages: [{ role: 'user', content }] },
        parameters: { ...parameters, n: 1, size: `${size.width}*${size.height}` },
      },
    };
  },

  ideogram(request) {
    const { profile, input, references, parameters } = request;
    const edge = input.resolution === '2K' ? 2048 : 1024;
    const size = imageDimensions(input, { grid: 32, edge, pixels: [0, 4_194_304] });
    // Without a reference only squares pass, so a plain 16:9 request is refused although its size
    // could be computed.
    if (!references.length && size.width !== size.height) throw new Error(UNSUPPORTED_SIZE);
    const fields = { prompt: promptOf(request), size: `${size.width}x${size.height}`, ...parameters };
    const headers = keyHeader('Api-Key', profile.apiKey);
    if (!references.length) return { headers, body: fields };
    // The form needs a content type with its own boundary, so the JSON one is taken out.
    const { 'Content-Type': _, ...formHeaders } = headers;
    const files = references.map((reference) => imageFile(reference, 'images'));
    return { headers: formHeaders, formData: { fields, files } };
  },
};
