/*
 * Offers a ComfyUI node in the add menu and asks for its class before anything is added. The
 * caller must render `dialog` as well as use `entry`, because selecting the entry only opens the
 * dialog; the node is made once a class is chosen.
 */
import { Workflow } from 'lucide-react';
import { useRef, useState } from 'react';
import type { CanvasNode, Size } from '../../../../config/contracts/canvas-document.ts';
import { newNodeGeometry } from '../../../canvas-engine/edits/node-factory.ts';
import type { ComfyNodeCatalogEntry } from '../../../media-actions/workflows/comfy-node-catalog.ts';
import type { MenuEntry } from '../../../ui/surfaces/menu.tsx';
import { comfyClassData } from './comfy-class-change.ts';
import { ComfyClassDialog } from './comfy-class-dialog.tsx';

const WIDTH = 340;
const LONGEST = 560;

/** With room for its ports and its fields. */
function sizeFor({ ports, fields }: ComfyNodeCatalogEntry): Size {
  const rows = Math.max(ports.inputs.length, ports.outputs.length);
  const widgets = fields.filter(({ widget }) => widget).length;
  // Three port rows and two widgets give 130 + 48 + 72 = 250. Four rows and twelve widgets would
  // give 626 and are held at 560.
  return { width: WIDTH, height: Math.min(LONGEST, 130 + rows * 16 + widgets * 36) };
}

/** The entry of the add menu, and the question that comes before the node. */
export function useComfyNodeEntry() {
  const [isOpen, setOpen] = useState(false);
  // Keeps the callback of the selected entry until the dialog answers.
  const add = useRef<(node: CanvasNode) => void>(() => {});
  const entry = (onAdd: (node: CanvasNode) => void): MenuEntry => ({
    id: 'comfy-native-node',
    label: 'ComfyUI 节点…',
    icon: Workflow,
    actionId: 'canvas.add.comfy-node',
    onSelect() {
      add.current = onAdd;
      setOpen(true);
    },
  });
  const dialog = (
    <ComfyClassDialog
      open={isOpen}
      onClose={() => setOpen(false)}
      onChoose={(chosen) => {
        setOpen(false);
        add.current({ ...newNodeGeometry('file', undefined, comfyClassData(chosen)), size: sizeFor(chosen) });
      }}
    />
  );
  return { entry, dialog };
}
