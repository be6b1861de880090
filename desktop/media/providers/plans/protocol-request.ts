// What a builder of one protocol gets, and what it makes of it.
import type { MediaProviderDeclaration } from '../../../../config/contracts/cloud-media/provider-protocol.ts';
import type {
  CloudMediaInput,
  CloudMediaRoute,
  CloudReference,
} from '../../../../config/contracts/cloud-media/provider-requests.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import type { MediaProviderProfile } from '../provider-settings.ts';
import { type MediaProviderRequestPlan, required } from '../request-plan.ts';

export interface ProtocolRequest {
  declaration: MediaProviderDeclaration;
  profile: MediaProviderProfile;
  route: CloudMediaRoute;
  input: CloudMediaInput;
  model: string;
  /** Trimmed; may be empty. */
  prompt: string;
  references: readonly CloudReference[];
  /** The accepted ones of the provider's own. */
  parameters: JsonObject;
  path: string;
}

/** The rest of the plan is the same for all. A path or headers take the place of the usual ones. */
export type ProtocolBuilder = (request: ProtocolRequest) => Pick<
  MediaProviderRequestPlan,
  'body' | 'formData' | 'responseType'
> & {
  headers?: Record<string, string>;
  path?: string;
  /** The beginning that the path and the user's address may share. */
  version?: string;
};

export const promptOf = ({ prompt }: ProtocolRequest) => required(prompt, 'prompt');
