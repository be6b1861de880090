// The channels by which agents in a window read and change the settings of the host.
import { failure } from '../../config/contracts/failure.ts';
import { CHANNELS } from '../../config/contracts/ipc-channels.ts';
import { hasOnly, isObject, type JsonObject } from '../../config/contracts/json-values.ts';
import type { IpcRegistry, Sender } from '../runtime/desktop-runtime.ts';
import type { DesktopConfigurationResources } from './desktop-resources.ts';

/**
 * Puts the resources behind three channels: catalog, read and update. What arrives here counts as
 * coming from an agent, so the secret fields are closed to it.
 */
export function registerDesktopConfigurationAgentIpc(
  ipc: Pick<IpcRegistry, 'handle'>,
  resources: DesktopConfigurationResources,
): void {
  // Checks the resource first and the members second. `has` doesn't throw, so an unknown name gets
  // the code for agents and not the one that `find` throws.
  const named = (payload: unknown, members: readonly string[]): JsonObject => {
    if (!isObject(payload) || !resources.has(payload.resource)) {
      throw failure('CONFIGURATION_AGENT_RESOURCE_UNKNOWN');
    }
    if (!hasOnly(payload, members)) throw failure('CONFIGURATION_AGENT_REQUEST_INVALID');
    return payload;
  };
  /** Where the files lie is nothing for agents. */
  const answered = ({ file: _, ...answer }: JsonObject, resource: unknown) => ({
    ...answer,
    resource,
    writableKeys: resources.writableFields(resource),
  });
  // Looks at the window before the handler starts; a window that closes during an update doesn't
  // stop it.
  const inWindow =
    <Answer>(handler: (payload: unknown) => Answer) =>
    ({ window }: Sender, payload: unknown): Answer => {
      if (window.destroyed) throw failure('workspace_window_unavailable');
      return handler(payload);
    };

  ipc.handle(
    CHANNELS.configurationNativeCatalog,
    inWindow(() => ({ resources: resources.list() })),
  );
  ipc.handle(
    CHANNELS.configurationNativeRead,
    inWindow((payload) => {
      const { resource } = named(payload, ['resource']);
      return answered(resources.read(resource), resource);
    }),
  );
  ipc.handle(
    CHANNELS.configurationNativeUpdate,
    inWindow(async (payload) => {
      // What remains in `change` is the value and the expected digest, just the payload that
      // `update` takes.
      const { resource, ...change } = named(payload, ['resource', 'value', 'expectedDigest']);
      // Set here and not taken from the payload, where a member named `agent` would be rejected by
      // `named`.
      return answered(await resources.update(resource, change, { agent: true }), resource);
    }),
  );
}
