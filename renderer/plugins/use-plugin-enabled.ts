import { useCallback, useSyncExternalStore } from 'react';
import { isPluginEnabled, pluginRegistry } from './page-plugins.ts';

/** Whether a plug-in may be used in the project, as that changes. */
export function useIsPluginEnabled(id: string, projectId: string): boolean {
  return useSyncExternalStore(
    useCallback((listener: () => void) => pluginRegistry.onRuntimeChanged(listener), []),
    () => isPluginEnabled(id, projectId),
  );
}
