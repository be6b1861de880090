/*
 * Turns the plug-ins that the service lists into menu entries, and puts a chosen one on the
 * canvas. Both menus share one builder and differ in where the node goes and which nodes it takes
 * as sources. A window event that asks for media to be added to the clip plug-in ends in the same
 * call to the node maker. That maker belongs to one canvas and is replaced along with it, while
 * the set of available plug-ins is read anew when they change.
 */
import { Puzzle } from 'lucide-react';
import { useCallback, useEffect, useMemo, useState } from 'react';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { placeDerived } from '../../../config/canvas-model/geometry/node-placement.ts';
import { findBuiltinPluginManifest } from '../../../config/canvas-model/kinds/builtin-plugins.ts';
import { cardMedium } from '../../../config/canvas-model/kinds/card-medium.ts';
import { listNodeCatalogEntries } from '../../../config/canvas-model/kinds/node-catalog.ts';
import type { CanvasNode, Point } from '../../../config/contracts/canvas-document.ts';
import { askAnew } from '../../backend/asked-anew.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { canvasScreenSize, placedBeside, placeNodeInViewport } from '../../canvas-engine/edits/add-node.ts';
import { ADD_TO_CLIP_EVENT, type AddedToClip } from '../../canvas-view/tools/add-to-clip.ts';
import { isWebPage } from '../../media/resources/web-page-card.ts';
import type { CanvasStore } from '../../model/canvas-store.ts';
import { shownViewport } from '../../model/viewport/canvas-camera.ts';
import { requestCanvasFocus } from '../../model/viewport/viewport-registry.ts';
import { PLUGINS_CHANGED } from '../../plugins/registry-sync.ts';
import { showAlert } from '../../ui/notices/alerts.ts';
import { showToast } from '../../ui/notices/toasts.ts';
import type { MenuEntry } from '../../ui/surfaces/menu.tsx';
import { createPluginNodes, type PluginNodes } from './plugin-nodes.ts';

/**
 * Used for the clip plug-in, and for any plug-in whose manifest isn't found.
 */
const SIZE = { width: 350, height: 400 };
const CLIPS = 'clip-studio';

export interface PluginEntries {
  /** For the menu that adds nodes. */
  added: readonly MenuEntry[];
  /** For the menu at the port of a node, whose media the plug-in takes. */
  after: (source: CanvasNode) => MenuEntry[];
}

/** The plug-ins that the menus of the canvas offer: those that the plug-in service has. */
export function usePluginEntries(canvas: CanvasStore): PluginEntries {
  // Null until the first effect has run; an entry chosen before that does nothing.
  const [nodes, setNodes] = useState<PluginNodes | null>(null);
  const available = useAvailablePlugins();
  useEffect(() => {
    const created = createPluginNodes(canvas, getLocalBackend(), showAlert);
    setNodes(created);
    // Takes the queue of the former canvas out of the persistence registry when the canvas
    // changes.
    return created.dispose;
  }, [canvas]);

  useEffect(() => {
    // Without the clip plug-in nobody listens here, so the event stays unhandled.
    if (!nodes || !available.has(CLIPS)) return undefined;
    const onAdd = (event: Event) => {
      const { nodeIds, trim } = (event as CustomEvent<AddedToClip>).detail;
      // The nodes as they were before the request; the answer is compared with them below.
      const known = nodesById(canvas.getDocument());
      // Ids that are no longer in the document fall out here.
      const nodesAsked = nodeIds.flatMap((id) => known.get(id) ?? []);
      // Only nodes with a stored asset can be sources. With a picture that has one and a card that
      // has none, just the picture goes along.
      const sources = nodesAsked.filter((node) => cardMedium(node)?.assetId);
      const last = sources.at(-1);
      // Told even when other nodes in the same request can be added.
      if (nodesAsked.some(isWebPage)) showToast('网页要先用它的工具录制成视频，才能放进剪辑台。');
      if (!last) return;
      // Marks the event as taken, which happens only when there is at least one source.
      event.preventDefault();
      // The place is reckoned from the last source, whether or not a new node comes of it.
      const place = placeDerived(canvas.getDocument(), last, SIZE);
      const ids = sources.map(({ id }) => id);
      void nodes.handleInstantiatePlugin(CLIPS, place, ids, trim).then((made) => {
        if (!made) return;
        // The service may answer with a node that was there already: then a toast is enough, and
        // the view stays where it is. A new node gets the focus.
        if (known.has(made.nodeId)) showToast('已添加到剪辑台');
        else requestCanvasFocus(canvas.projectId, [made.nodeId]);
      });
    };
    window.addEventListener(ADD_TO_CLIP_EVENT, onAdd);
    return () => window.removeEventListener(ADD_TO_CLIP_EVENT, onAdd);
  }, [canvas, nodes, available]);

  const entries = useCallback(
    (place: (size: typeof SIZE) => Point, sources: readonly string[]): MenuEntry[] =>
      listNodeCatalogEntries().flatMap(({ id, label, pluginId = '' }) => {
        // The catalogue writes 'plugin:clip-studio' where the service says 'clip-studio', so the
        // prefix goes before the two are compared.
        const bareId = pluginId.replace(/^plugin:/, '');
        if (!available.has(bareId)) return [];
        const add = async () => {
          // Size and place are worked out on choosing, not when the menu is built, so they fit the
          // document and view of that moment.
          const size = findBuiltinPluginManifest(bareId)?.size ?? SIZE;
          const made = await nodes?.handleInstantiatePlugin(bareId, place(size), sources);
          // On a full view its place may be out of sight.
          if (made) requestCanvasFocus(canvas.projectId, [made.nodeId]);
        };
        return [{ id, label, icon: Puzzle, actionId: `canvas.add.${id}`, onSelect: () => void add() }];
      }),
    [available, canvas, nodes],
  );
  return useMemo(
    () => ({
      added: entries(
        (size) => placeNodeInViewport(canvas.getDocument(), size, shownViewport(canvas), canvasScreenSize()),
        [],
      ),
      after: ({ id }) =>
        entries(
          (size) => {
            // Stands in for the node to come, just to get a free position beside the source; it is
            // never put into the document.
            const made = { id: '', type: 'file', position: { x: 0, y: 0 }, size, data: {} };
            return placedBeside(canvas.getDocument(), id, made).position;
          },
          [id],
        ),
    }),
    [entries, canvas],
  );
}

function useAvailablePlugins(): ReadonlySet<string> {
  const [available, setAvailable] = useState<ReadonlySet<string>>(new Set());
  useEffect(
    () =>
      askAnew({
        event: PLUGINS_CHANGED,
        ask: async () => getLocalBackend().pluginList(),
        // When there is no answer the set becomes empty, and the menus offer no plug-ins.
        take: (answer) => setAvailable(new Set(answer?.plugins.map(({ id }) => id))),
      }),
    [],
  );
  return available;
}
