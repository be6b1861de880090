import { Puzzle } from 'lucide-react';
import { useEffect, useState } from 'react';
import { findBuiltinPluginManifest } from '../../../config/canvas-model/kinds/builtin-plugins.ts';
import { listNodeCatalogEntries } from '../../../config/canvas-model/kinds/node-catalog.ts';
import { isObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { canvasScreenSize, placeNodeInViewport } from '../../canvas-engine/edits/add-node.ts';
import type { CanvasStore } from '../../model/canvas-store.ts';
import { shownViewport } from '../../model/viewport/canvas-camera.ts';
import { showAlert } from '../../ui/notices/alerts.ts';
import type { MenuEntry } from '../../ui/surfaces/menu.tsx';
import { createPluginNodes, type PluginNodes } from './plugin-nodes.ts';

const SIZE = { width: 350, height: 400 };

/** The plug-ins that the add menu offers: those that the plug-in service has. */
export function usePluginEntries(canvas: CanvasStore): MenuEntry[] {
  const [nodes, setNodes] = useState<PluginNodes | null>(null);
  const [available, setAvailable] = useState<ReadonlySet<unknown>>(new Set());
  useEffect(() => {
    const created = createPluginNodes(canvas, getLocalBackend(), showAlert);
    setNodes(created);
    return created.dispose;
  }, [canvas]);
  useEffect(() => {
    Promise.resolve(getLocalBackend()?.pluginList?.())
      .then((answer) => {
        const plugins = listOf(objectOf(answer).plugins).filter(isObject);
        setAvailable(new Set(plugins.map(({ id }) => id)));
      })
      .catch(() => {});
  }, []);

  const add = (pluginId: string) => {
    const size = findBuiltinPluginManifest(pluginId)?.size ?? SIZE;
    const screen = canvasScreenSize();
    const position = placeNodeInViewport(canvas.getDocument(), size, shownViewport(canvas), screen);
    void nodes?.handleInstantiatePlugin(pluginId, position, []).then((made) => {
      if (made) canvas.setSelection([made.nodeId]);
    });
  };
  return listNodeCatalogEntries().flatMap(({ id, label, pluginId = '' }) => {
    const bareId = pluginId.replace(/^plugin:/, '');
    if (!available.has(bareId)) return [];
    return [{ id, label, icon: Puzzle, actionId: `canvas.add.${id}`, onSelect: () => add(bareId) }];
  });
}
