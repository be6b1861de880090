// Declares a provider for one test, so that a protocol can be tried whether or not a shipped provider speaks it.
import assert from 'node:assert/strict';
import {
  type CloudMediaKind,
  type MediaProviderDeclaration,
  mediaProviderProtocols,
} from '../../../../config/contracts/cloud-media/provider-protocol.ts';
import type {
  CloudMediaInput,
  CloudMediaRoute,
} from '../../../../config/contracts/cloud-media/provider-requests.ts';
import type { MediaProviderRequestPlan } from '../request-plan.ts';
import { planMediaProviderRequest } from './plan.ts';

/**
 * What is left out gets a default in planned, so a case names only what matters to it.
 */
export interface PlanCase {
  model?: string;
  route?: Partial<CloudMediaRoute>;
  baseUrl?: string;
  declares?: Partial<MediaProviderDeclaration>;
  input: CloudMediaInput;
}

/**
 * The base64 text decodes to the three bytes of 'png', the same as in PNG_FILE, so the JSON and
 * form cases describe one picture.
 */
export const PNG = { kind: 'image', role: 'reference', base64: 'cG5n', mimeType: 'image/png' } as const;
export const PNG_URI = 'data:image/png;base64,cG5n';
export const PNG_FILE = {
  field: 'images',
  bytes: Buffer.from('png'),
  mimeType: 'image/png',
  filename: 'reference.png',
};
export const JSON_TYPE = { 'Content-Type': 'application/json' };
export const BEARER = { Authorization: 'Bearer KEY', ...JSON_TYPE };

/**
 * Shared by all tests in the process, so that no two declarations have the same id.
 */
let count = 0;

export function declareProtocol(
  kind: CloudMediaKind,
  protocol: string,
  declares: Partial<MediaProviderDeclaration> = {},
): MediaProviderDeclaration {
  count += 1;
  // The overrides come last and replace whole fields: a case that declares controls loses the
  // default style control.
  const declaration: MediaProviderDeclaration = {
    id: `tried-${count}`,
    kind,
    protocol,
    models: ['a/b c'],
    submit: '/make/{model}',
    taskPath: 'id',
    images: 9,
    imageRoles: ['reference', 'first-frame', 'last-frame'],
    parameters: ['style'],
    controls: [{ key: 'style', label: 'Style', type: 'text', maxLength: 20 }],
    ...declares,
  };
  // The entry goes into the table that the planner itself reads and is never removed. The cast is
  // needed to add to it.
  (mediaProviderProtocols as MediaProviderDeclaration[]).push(declaration);
  return declaration;
}

export function planned(kind: CloudMediaKind, protocol: string, given: PlanCase): MediaProviderRequestPlan {
  const { model = 'a/b c', baseUrl = 'https://api.test/', declares, route, input } = given;
  // The model of the case is declared along with it, so it isn't refused as unknown unless
  // declares gives other models.
  const { id } = declareProtocol(kind, protocol, { models: [model], ...declares });
  return planMediaProviderRequest(
    { providerId: id, baseUrl, apiKey: 'KEY' },
    { modelId: model, kind, ...route },
    input,
  );
}

/** Compares what would be sent, and what is the same for all protocols. */
export function expectPlan(
  kind: CloudMediaKind,
  protocol: string,
  given: PlanCase,
  expected: Partial<MediaProviderRequestPlan>,
): void {
  const plan = planned(kind, protocol, given);
  const { model = 'a/b c' } = given;
  // Works out the address separately from the planner, encoding the model between its slashes.
  const endpoint = (given.declares?.submit ?? '/make/{model}').replace(
    '{model}',
    model.split('/').map(encodeURIComponent).join('/'),
  );
  const common = { url: `https://api.test${endpoint}`, method: 'POST', taskField: 'id' };
  // The id is counted up inside planned and unknown here, so it is taken from the plan and not
  // really compared.
  const context = { providerId: plan.context?.providerId, modelId: model, kind, endpoint };
  // A round trip through JSON drops undefined fields and turns buffers into plain data, so both
  // sides compare by content.
  const sent = (value: unknown) => JSON.parse(JSON.stringify(value));
  // Expected values come last, so a case can replace even the common address.
  assert.deepEqual(sent(plan), sent({ ...common, asyncProtocol: protocol, context, ...expected }), protocol);
}
