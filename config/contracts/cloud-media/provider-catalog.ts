// Everybody who can make media: where they are, what they ask for, and which of their models makes what.
import access from '../../media-provider-access.json' with { type: 'json' };
import {
  GPT_IMAGE_MODELS,
  mediaProviderName,
  OTHER_PROVIDER_MODELS,
  OWN_IMAGE_SERVICE,
} from './provider-names.ts';
import { type CloudMediaKind, mediaProviderProtocols } from './provider-protocol.ts';

export interface CatalogModel {
  readonly id: string;
  readonly kinds: readonly CloudMediaKind[];
  /** "workflow-required": it runs a workflow that the user has at the service. */
  readonly status?: 'blocked' | 'workflow-required';
}

export interface MediaProvider {
  readonly id: string;
  readonly label: string;
  readonly source: 'local' | 'cloud';
  readonly defaultBaseUrl: string;
  /** Parts of the credential, for services that ask for more than one key. */
  readonly credentialFields: readonly string[];
  readonly models: readonly CatalogModel[];
  /** Its user writes the name of the model; the first of the above is proposed. */
  readonly namesOwnModels?: boolean;
}

const WORKFLOW_KINDS: Readonly<Record<string, readonly [string, readonly CloudMediaKind[]][]>> = {
  runninghub: [
    ['workflow-api', ['image', 'video', 'audio', '3d']],
    ['app-api', ['image', 'video', 'audio', '3d']],
  ],
  liblib: [['workflow-api', ['image', 'video']]],
};

/** Models that are found on this machine are no part of it. */
const LOCAL: MediaProvider = {
  id: 'codex-cli-image',
  label: 'Codex CLI',
  source: 'local',
  defaultBaseUrl: '',
  credentialFields: [],
  models: [],
};

const OWN_IMAGES: MediaProvider = {
  id: OWN_IMAGE_SERVICE,
  label: mediaProviderName(OWN_IMAGE_SERVICE),
  source: 'cloud',
  defaultBaseUrl: '',
  credentialFields: [],
  models: GPT_IMAGE_MODELS.map((id) => ({ id, kinds: ['image'] })),
  namesOwnModels: true,
};

export const mediaProviderCatalog: readonly MediaProvider[] = [LOCAL, ...cloudProviders(), OWN_IMAGES];

export const mediaProviderIn = (id: string): MediaProvider | undefined =>
  mediaProviderCatalog.find((provider) => provider.id === id);

export const producing = ({ models }: MediaProvider, kind: string): readonly CatalogModel[] =>
  models.filter(({ kinds }) => kinds.some((each) => each === kind));

function cloudProviders(): MediaProvider[] {
  const models = new Map<string, Map<string, CatalogModel>>();
  const add = (provider: string, id: string, kinds: readonly CloudMediaKind[], more: object = {}) => {
    const own = models.get(provider) ?? new Map<string, CatalogModel>();
    models.set(provider, own.set(id, { id, kinds: [...(own.get(id)?.kinds ?? []), ...kinds], ...more }));
  };
  for (const { id, kind, models: named } of [...mediaProviderProtocols, ...OTHER_PROVIDER_MODELS]) {
    for (const model of named) add(id, model, [kind]);
  }
  for (const [provider, offers] of Object.entries(WORKFLOW_KINDS)) {
    for (const [model, kinds] of offers) add(provider, model, kinds, { status: 'workflow-required' });
  }
  return [...models].map(([id, own]) => {
    const { baseUrl, credentialFields } = accessOf(id);
    return {
      id,
      label: mediaProviderName(id),
      source: 'cloud' as const,
      defaultBaseUrl: baseUrl,
      credentialFields,
      models: [...own.values()],
    };
  });
}

/** Where its users see what they have ordered. */
export const accountPlaceOf = (id: string): string | undefined => accessOf(id).account;

/** All that one account, and so one key, opens; this one first. */
export function sameAccount(id: string): readonly string[] {
  const place = accountPlaceOf(id);
  const others = mediaProviderCatalog.filter((each) => each.id !== id && accountPlaceOf(each.id) === place);
  return place ? [id, ...others.map((each) => each.id)] : [id];
}

interface ProviderAccess {
  baseUrl: string;
  credentialFields: readonly string[];
  account?: string;
}

function accessOf(id: string): ProviderAccess {
  const known: Record<string, Partial<ProviderAccess>> = access.providers;
  return { baseUrl: '', credentialFields: [], ...(Object.hasOwn(known, id) && known[id]) };
}
