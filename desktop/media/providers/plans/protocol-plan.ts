// Plans a request to a provider that the table declares: what the declaration admits is checked first, then its protocol
// builds the request.
import {
  assertProviderReferences,
  type MediaProviderDeclaration,
  mediaProviderProtocol,
  providerParameterValues,
  providerPromptValue,
} from '../../../../config/contracts/cloud-media/provider-protocol.ts';
import type {
  CloudMediaInput,
  CloudMediaRoute,
  CloudReference,
} from '../../../../config/contracts/cloud-media/provider-requests.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import { isNonBlank, textOf } from '../../../../config/contracts/json-values.ts';
import { audioControlInputIssue } from '../../../../config/contracts/models/audio-controls.ts';
import type { MediaProviderProfile } from '../provider-settings.ts';
import { ratioOf, validateReferenceMedia } from '../reference-media.ts';
import { bearer, joined, type MediaProviderRequestPlan, pathSegments } from '../request-plan.ts';
import { AUDIO_PROTOCOLS } from './audio-protocols.ts';
import { IMAGE_PROTOCOLS } from './image-protocols.ts';
import type { ProtocolBuilder, ProtocolRequest } from './protocol-request.ts';
import { THREE_D_PROTOCOLS } from './three-d-protocols.ts';
import { VIDEO_PROTOCOLS } from './video-protocols.ts';

/**
 * Builders are looked up by protocol name alone, without the kind, so a name must be unique across
 * the four groups: a later group would replace an earlier entry.
 */
export const PROTOCOLS: Readonly<Record<string, ProtocolBuilder>> = {
  ...IMAGE_PROTOCOLS,
  ...AUDIO_PROTOCOLS,
  ...THREE_D_PROTOCOLS,
  ...VIDEO_PROTOCOLS,
};
/** Planned by itself: it takes a recording, not a text. */
const VOICE_CHANGER = 'eleven_multilingual_sts_v2';

/**
 * Gives the declaration, or undefined when the table has nothing for this provider and kind. It
 * throws when the provider is there but the model isn't, so that an unknown model doesn't slip
 * through to the direct plans.
 */
export function protocolFor(
  { providerId }: Pick<MediaProviderProfile, 'providerId'>,
  { modelId, kind }: Pick<CloudMediaRoute, 'modelId' | 'kind'>,
): MediaProviderDeclaration | undefined {
  // Undefined sends the request on to planDirectRequest.
  if (providerId === 'elevenlabs' && kind === 'audio' && modelId === VOICE_CHANGER) return undefined;
  const declared = mediaProviderProtocol(providerId, modelId, kind);
  // The second lookup leaves out the model, to ask whether the provider is declared for this kind
  // at all.
  if (!declared && mediaProviderProtocol(providerId, undefined, kind)) {
    throw new Error('MEDIA_PROVIDER_MODEL_UNSUPPORTED');
  }
  return declared;
}

/** Nothing for a provider that the table doesn't know. */
export function planAsyncMediaRequest(
  profile: MediaProviderProfile,
  route: CloudMediaRoute,
  input: CloudMediaInput,
): MediaProviderRequestPlan | undefined {
  const declaration = protocolFor(profile, route);
  if (!declaration) return undefined;
  const { id, kind, operations, protocol, submit, imageSubmit, taskPath } = declaration;
  const { operation } = input;
  // Checked only when both sides speak: an input without an operation passes, and so does a
  // declaration that lists none.
  if (operation && operations && !operations.includes(operation)) {
    throw new Error(`MEDIA_PROVIDER_OPERATION_UNSUPPORTED:${id}:${operation}`);
  }
  const references = referencesOf(declaration, input);
  assertProviderReferences(declaration, references);
  const parameters = providerParameterValues(declaration, input.controls);
  const model = route.modelId;
  // Runs once the references are known, because their presence can change the limits.
  requireCapabilities(declaration, references, input);
  // This holds even when the declaration lists the parameter as a control.
  if (model === 'meshy-6' && parameters.geometry_resolution !== undefined) {
    throw new Error('MEDIA_PROVIDER_PARAMETERS_UNSUPPORTED');
  }
  const headers = bearer(profile.apiKey);
  // The model is encoded piece by piece, so slashes survive: 'a/b c' in /make/{model} gives
  // /make/a/b%20c. A separate address for pictures is used only when there are references and one
  // is declared.
  const endpoint = ((references.length && imageSubmit) || submit).replaceAll('{model}', pathSegments(model));
  const prompt = kind === 'audio' ? providerPromptValue(declaration, input) : textOf(input.prompt).trim();
  // A reference can stand in for the text here; builders that can't do without it ask again
  // through promptOf.
  if (kind !== 'audio' && !prompt && !references.length) throw new Error('prompt_required');
  if (kind === 'audio') requireVoice(declaration, input);

  // The own-key test keeps an inherited name such as 'toString' from being called as a builder.
  const build = Object.hasOwn(PROTOCOLS, protocol) ? PROTOCOLS[protocol] : undefined;
  if (!build) throw new Error('media_provider_route_unsupported');
  const request: ProtocolRequest = {
    declaration,
    profile,
    route,
    input,
    model,
    prompt,
    references,
    parameters,
    path: endpoint,
  };
  // Path and version are taken out because they only help to form the address and are not part of
  // the plan.
  const { path = endpoint, version, ...built } = build(request);
  // Comes after the build, so a builder's own error, such as a missing prompt, is reported before
  // a bad picture.
  for (const reference of references) validateReferenceMedia(declaration, reference);
  // The builder's part is spread after the headers and replaces them whole; nothing is merged, so
  // it must include its own credentials. The context keeps the declared endpoint even when the
  // builder chose another path.
  return {
    url: joined(profile, path, version),
    method: 'POST',
    headers,
    ...built,
    ...(taskPath && { taskField: taskPath }),
    asyncProtocol: protocol,
    context: { providerId: id, modelId: model, kind, endpoint },
  };
}

function referencesOf({ protocol }: MediaProviderDeclaration, input: CloudMediaInput): CloudReference[] {
  const { images = [], operation, imageBase64, imageMimeType = 'image/png' } = input;
  // The single-picture fields count only for a gemini-image edit without an images list. Elsewhere
  // they are ignored.
  if (images.length || protocol !== 'gemini-image' || operation !== 'edit' || !imageBase64) return images;
  // As it was sent before there could be several.
  return [{ kind: 'image', role: 'reference', base64: textOf(imageBase64), mimeType: textOf(imageMimeType) }];
}

function requireCapabilities(
  declaration: MediaProviderDeclaration,
  references: readonly CloudReference[],
  input: CloudMediaInput,
): void {
  // With references present, limits for pictures replace the general ones of the same name; the
  // others stay.
  const capabilities = {
    ...declaration.capabilities,
    ...(references.length && declaration.imageCapabilities),
  };
  const range =
    declaration.kind === 'audio' ? declaration.audioCapabilities?.duration : capabilities.duration;
  // Null and undefined both mean that no duration was asked for. Zero is a duration and is
  // checked.
  if ((input.duration ?? undefined) !== undefined && range) {
    const { minimum, maximum, step = 1 } = range;
    const length = Number(input.duration);
    const steps = (length - minimum) / step;
    // Division of decimals is inexact, hence the tolerance. With a minimum of 0.5 and a step of
    // 0.1, 0.8 is about 3 steps and passes; 0.85 is 3.5 steps and doesn't.
    const isOnGrid = Math.abs(steps - Math.round(steps)) <= 0.000_001;
    // Written as a negation so that text which isn't a number is refused too: every comparison
    // with NaN is false.
    if (!(length >= minimum && length <= maximum && isOnGrid)) {
      throw new Error('MEDIA_PROVIDER_DURATION_UNSUPPORTED');
    }
  }
  const ratio = ratioOf(input);
  // No ratio, or a declaration without a list, passes.
  if (ratio && capabilities.ratios && !capabilities.ratios.includes(ratio)) {
    throw new Error('MEDIA_PROVIDER_RATIO_UNSUPPORTED');
  }
  const { resolution } = input;
  if (resolution && capabilities.resolutions && !capabilities.resolutions.includes(String(resolution))) {
    throw new Error('MEDIA_PROVIDER_RESOLUTION_UNSUPPORTED');
  }
}

function requireVoice(declaration: MediaProviderDeclaration, input: CloudMediaInput): void {
  const { audioCapabilities, controls = [], audioTask, voices = [] } = declaration;
  const issue = audioControlInputIssue(input, { ...audioCapabilities, controls });
  if (issue) throw failure('MEDIA_PROVIDER_PARAMETERS_INVALID', { text: issue });
  const { voiceId } = input;
  // Speech needs a voice, from the list if there is one. Other declared tasks must come without a
  // voice, and with no task declared either is accepted.
  const isFitting =
    audioTask === 'speech'
      ? isNonBlank(voiceId) && (!voices.length || voices.includes(voiceId))
      : !audioTask || !voiceId;
  if (!isFitting) throw new Error('MEDIA_PROVIDER_VOICE_UNSUPPORTED');
}
