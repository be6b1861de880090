// Runs before the page's own scripts and gives the page its one way into the host: `localBackend`.
import { VALUE_CHANNELS } from '../config/contracts/ipc-channels.ts';
import type { Messaging } from './messaging.ts';
import { createRendererPersistenceBridge } from './persistence-bridge.ts';
import { createWindowBridgeApi } from './window-bridge-api.ts';

declare const desktopBridge: Messaging;

const { messaging, members } = createRendererPersistenceBridge(desktopBridge);
const values = Object.entries(VALUE_CHANNELS).map(([name, channel]) => [name, messaging.values[channel]]);

Object.defineProperty(globalThis, 'localBackend', {
  value: Object.freeze({ ...createWindowBridgeApi(messaging), ...members, ...Object.fromEntries(values) }),
  enumerable: true,
});
