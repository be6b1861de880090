/*
 * Lists the declared node types in a dialog, and shows a form in its place while one is made or
 * edited. The list comes from the registry through a hook, so saving, removing and importing only
 * have to call the registry, and the list follows. Importing and the switches run through one
 * wrapper that turns a failure into an alert. An import first asks for consent if the registry
 * finds new words in the file.
 */
import { Download, Pencil, Plus, Trash2, Upload } from 'lucide-react';
import { useRef, useState } from 'react';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { CustomNodeDefinition } from '../../canvas-engine/custom-nodes/custom-node-definition.ts';
import { customNodeRegistry } from '../../canvas-engine/custom-nodes/custom-node-registry.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { saveFile } from '../../media/save-file.ts';
import { Button } from '../../ui/controls/button.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { SettingsSwitch } from '../../ui/controls/switch.tsx';
import { confirmAction, confirmDiscarding, showAlert } from '../../ui/notices/alerts.ts';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import { CustomNodeForm } from './custom-node-form.tsx';
import { useCustomNodeTypes } from './use-custom-node-types.ts';
import './custom-node-types.css';

const { saveCustomNodeDefinition, removeCustomNodeDefinition } = customNodeRegistry;
const { exportCustomNodeDefinitions, importCustomNodeDefinitions, newWordsIn } = customNodeRegistry;

/** Whoever has written the file would tell the agents of all projects what to do. */
async function importFile(file: File): Promise<void> {
  const text = await file.text();
  // Has to run before the import, since it compares the file with what is stored. An empty string
  // means there is nothing to agree to, as when the same file is imported again.
  const quoted = newWordsIn(text);
  const isAgreed =
    quoted === '' ||
    (await confirmAction({
      title: '导入这些节点类型？',
      text: '所有项目的 Agent 都会读到以下内容。已有的同一类型会被替换。',
      quoted,
      confirmLabel: '导入',
    }));
  // Imports the very text that was quoted and doesn't read the file again, so consent and import
  // concern the same content. A refusal ends here without an alert.
  if (isAgreed) importCustomNodeDefinitions(text);
}

/** The kinds of node that the user declares: made, changed, switched off, and taken to other machines. */
export function CustomNodeTypesDialog({ open, onClose }: { open: boolean; onClose: () => void }) {
  const t = useTranslate();
  const definitions = useCustomNodeTypes();
  const input = useRef<HTMLInputElement>(null);
  // Shared with the form as a ref: leaveForm reads its value at the moment of closing, and a
  // change to it redraws nothing.
  const isUnsaved = useRef(false);
  // null shows the list, 'new' a form without a definition, and a definition the form for that
  // one.
  const [edited, setEdited] = useState<CustomNodeDefinition | 'new' | null>(null);
  // The await inside the try catches a synchronous throw from the registry as well as a rejected
  // promise. Callers can therefore drop the result with void.
  const attempt = async (work: () => unknown) => {
    try {
      await work();
    } catch (error) {
      void showAlert(failureOf(error));
    }
  };
  // Removes the type from the registry only. Nodes made from it carry their own snapshot of the
  // definition, so the text can promise that they stay.
  const remove = async ({ id, name }: CustomNodeDefinition) => {
    const text = t('删除“{name}”？画布上已有的节点会保留。', { name });
    if (await confirmAction({ title: '删除节点类型', text, confirmLabel: '删除', danger: true })) {
      removeCustomNodeDefinition(id);
    }
  };
  // Clears edited as well, because the state outlives a closed dialog while this component stays
  // mounted. Otherwise the next opening would show the form again.
  const close = () => {
    setEdited(null);
    onClose();
  };
  // Asks only when the form is marked as unsaved; if the user declines, the form stays open.
  // Leaving this way closes the whole dialog, whereas onDone goes back to the list.
  const leaveForm = async () => {
    if (!isUnsaved.current || (await confirmDiscarding())) close();
  };
  // This early return has to stay below the hooks, as React needs the same hooks in each render.
  if (edited) {
    return (
      <Dialog
        open={open}
        title={edited === 'new' ? '新建节点类型' : '编辑节点类型'}
        onClose={() => void leaveForm()}
      >
        <CustomNodeForm
          definition={edited === 'new' ? undefined : edited}
          isUnsaved={isUnsaved}
          onDone={() => setEdited(null)}
        />
      </Dialog>
    );
  }
  return (
    <Dialog
      open={open}
      title="自定义节点类型"
      onClose={close}
      actionId="custom-node-types"
      footer={
        <>
          <Button look="quiet" icon={Upload} onClick={() => input.current?.click()}>
            {t('导入')}
          </Button>
          <Button
            look="quiet"
            icon={Download}
            disabled={definitions.length === 0}
            onClick={() =>
              saveFile(
                new Blob([exportCustomNodeDefinitions()], { type: 'application/json' }),
                'fabrio-custom-nodes.json',
              )
            }
          >
            {t('导出')}
          </Button>
          <Button
            look="primary"
            icon={Plus}
            actionId="custom-node-types.new"
            onClick={() => setEdited('new')}
          >
            {t('新建')}
          </Button>
        </>
      }
    >
      {definitions.length === 0 && (
        <p className="custom-node-hint">
          {t('声明一个节点的功能、端口和文件格式，即可在所有项目中添加它。')}
        </p>
      )}
      <ul className="custom-node-types">
        {definitions.map((definition) => {
          // The line below the name shows the description, or the instruction if there is none,
          // and then the formats. Empty parts are filtered out, so no separator is left hanging.
          const { id, name, description, instruction, formats, enabled } = definition;
          return (
            <li key={id}>
              <div>
                <strong>{name}</strong>
                <p>{[description || instruction, formats.join(' ')].filter(Boolean).join(' · ')}</p>
              </div>
              <SettingsSwitch
                label={t('启用{name}', { name })}
                checked={enabled}
                onChange={(next) =>
                  void attempt(() => saveCustomNodeDefinition({ ...definition, enabled: next }))
                }
              />
              <IconButton
                icon={Pencil}
                label={t('编辑{name}', { name })}
                onClick={() => setEdited(definition)}
              />
              <IconButton
                icon={Trash2}
                label={t('删除{name}', { name })}
                onClick={() => void remove(definition)}
              />
            </li>
          );
        })}
      </ul>
      <input
        ref={input}
        type="file"
        hidden
        accept=".json,application/json"
        onChange={(event) => {
          // The file is taken out before the field is emptied, since emptying it clears its files
          // too. Without the emptying, choosing the same file a second time would fire no change
          // event.
          const file = event.target.files?.[0];
          event.target.value = '';
          if (file) void attempt(() => importFile(file));
        }}
      />
    </Dialog>
  );
}
