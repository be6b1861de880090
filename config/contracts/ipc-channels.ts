// Every channel between the page and the host: those of the operations, and those that are more than a call.
import { OPERATIONS } from './operations/index.ts';

/** Messages of the host; the member takes a listener and answers the way to stop listening. */
export const EVENT_CHANNELS = Object.freeze({
  onProjectChanged: 'project:changed',
  onSystemAppearanceChanged: 'appearance:system-changed',
  onBrowserImportPending: 'browser-import:pending',
} as const);

/** Used by members that do more than hand something over. */
export const INNER_CHANNELS = Object.freeze({
  persistencePrepare: 'window:persistence-prepare',
  persistenceReady: 'window:persistence-ready',
  persistenceComplete: 'window:persistence-complete',
  followedProjects: 'project:followed',
  approveWorkspaceCommand: 'agent-bridge:approve-workspace-command',
  modelCatalog: 'model-catalog:get',
  modelProductsSubscribe: 'model-products:subscribe',
  modelProductsChanged: 'model-products:changed',
  modelProductsUnsubscribe: 'model-products:unsubscribe',
  revealPath: 'window:reveal-path',
  relinkAssetFromPath: 'project:asset-relink-path',
  assetInfo: 'project:asset-info',
  assetChunk: 'project:asset-chunk',
  mediaReadability: 'media:check-readability',
  longMediaPart: 'media-provider-request:media-part',
  projectMediaReadability: 'media:check-project-readability',
} as const);

/** Known to the page from its start. */
export const VALUE_CHANNELS = Object.freeze({
  agentProfileBundle: 'agent-profile:bundle',
  agentBridgeOrigin: 'agent-bridge:origin',
} as const);

type OperationChannels = { readonly [Method in keyof typeof OPERATIONS]: string };

/** All of them by name, for those who answer or send. */
export const CHANNELS = Object.freeze({
  ...(Object.fromEntries(
    Object.entries(OPERATIONS).map(([method, { channel }]) => [method, channel]),
  ) as OperationChannels),
  ...EVENT_CHANNELS,
  ...INNER_CHANNELS,
  ...VALUE_CHANNELS,
});
