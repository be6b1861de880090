import { useSyncExternalStore } from 'react';
import type { CustomNodeDefinition } from '../../canvas-engine/custom-nodes/custom-node-definition.ts';
import { customNodeRegistry } from '../../canvas-engine/custom-nodes/custom-node-registry.ts';

/** The kinds of node that this profile declares. */
export const useCustomNodeTypes = (): readonly CustomNodeDefinition[] =>
  useSyncExternalStore(
    customNodeRegistry.subscribeCustomNodeRegistry,
    customNodeRegistry.listCustomNodeDefinitions,
  );
