/*
 * Shows the catalogue in a dialog with a search field and reports the chosen id to its owner. The
 * owner holds the catalogue and whether the dialog is open; only the search word lives here.
 * Opening calls onOpen, and what the catalogue then holds comes back through the props. Choosing
 * doesn't close the dialog by itself.
 */
import { useEffect, useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { shownWorkflow } from '../../model-routes/catalog/shown-workflow.ts';
import { TextField } from '../../ui/controls/field.tsx';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import type { ComfyEditorState } from './comfy-editor.ts';

interface WorkflowPickerProps {
  open: boolean;
  catalog: ComfyEditorState['catalog'];
  currentId: string;
  onOpen: () => void;
  onChoose: (id: string) => void;
  onClose: () => void;
}

/** The workflows of the catalogue, by their names. */
export function WorkflowPicker({ open, catalog, currentId, onOpen, onChoose, onClose }: WorkflowPickerProps) {
  const t = useTranslate();
  const [wanted, setWanted] = useState('');
  // onOpen is a dependency, so the owner has to pass a stable function: one made anew at each
  // render would be called again each time while the dialog is open.
  useEffect(() => {
    if (open) onOpen();
  }, [open, onOpen]);
  // An empty word is part of every text, so it filters nothing out.
  const word = wanted.trim().toLowerCase();
  // Translated before filtering, so the search runs over the words the user sees, and over the id
  // as well.
  const shown = catalog.workflows
    .map((workflow) => shownWorkflow(workflow, t))
    .filter(({ title, description, id }) => `${title} ${description} ${id}`.toLowerCase().includes(word));
  return (
    <Dialog open={open} title="选择工作流" onClose={onClose} actionId="canvas.comfy-editor.picker">
      <div className="comfy-picker">
        <TextField label="搜索工作流" value={wanted} onValueChange={setWanted} type="search" />
        {catalog.error && <p role="alert">{t(catalog.error)}</p>}
        {catalog.isLoading && shown.length === 0 && <p role="status">{t('正在读取工作流…')}</p>}
        {!catalog.isLoading && shown.length === 0 && !catalog.error && <p>{t('没有匹配的工作流')}</p>}
        <ul>
          {shown.map(({ id, title, description, nodeCount }) => (
            <li key={id}>
              <button
                type="button"
                aria-pressed={id === currentId}
                data-workflow-id={id}
                onClick={() => onChoose(id)}
              >
                <strong>{title || id}</strong>
                <span>{description || t('{count} 个节点', { count: nodeCount })}</span>
              </button>
            </li>
          ))}
        </ul>
      </div>
    </Dialog>
  );
}
