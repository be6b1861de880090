import { useSyncExternalStore } from 'react';
import type { CustomNodeDefinition } from './custom-node-definition.ts';
import { customNodeRegistry } from './custom-node-registry.ts';

/** The kinds of node that this profile declares. */
export const useCustomNodeTypes = (): readonly CustomNodeDefinition[] =>
  useSyncExternalStore(
    customNodeRegistry.subscribeCustomNodeRegistry,
    customNodeRegistry.listCustomNodeDefinitions,
  );
