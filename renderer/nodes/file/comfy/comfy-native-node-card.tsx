/*
 * Shows one ComfyUI node as a canvas card with its ports, a select for each input that something
 * fits, fields for its unlinked widgets and, for output nodes, a run button. The class, saved
 * values, ports and title come from the node's data, while the shared catalog tells which fields
 * the class has and whether it can run. Edits go back through `update` or `editing.updateCanvas`,
 * so the card shows what the document holds. Whether it runs is read from the media operations,
 * which `run` publishes and clears; only the dialog, the problem and the result count live in the
 * card itself.
 */
import { Play, Replace, Workflow } from 'lucide-react';
import { useMemo, useState } from 'react';
import { dataOf, type NodeData } from '../../../../config/contracts/node-data/node-data.ts';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import { useCanvasCards, useNodeEdits } from '../../../canvas-view/cards/canvas-cards.ts';
import type { NodeCardProps } from '../../../canvas-view/cards/node-kind-view.ts';
import { useFromCanvas } from '../../../canvas-view/cards/use-canvas-document.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { ComfyNativeFieldInput } from '../../../media-actions/workflows/comfy-field-input.tsx';
import {
  type ComfyNodeCatalogEntry,
  comfyNodeInputValues,
} from '../../../media-actions/workflows/comfy-node-catalog.ts';
import { generationOperationId, pageUpdate } from '../../../media-generation/executor/generation-run.ts';
import {
  clearMediaOperation,
  publishMediaOperation,
} from '../../../media-generation/operations/media-operations.ts';
import { useMediaOperation } from '../../../media-generation/operations/use-media-operation.ts';
import { runComfyNativeNode } from '../../../media-generation/roads/comfy-native-node.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { IconButton } from '../../../ui/controls/icon-button.tsx';
import { SettingsSelect } from '../../../ui/controls/select.tsx';
import { useAttempt } from '../../../ui/controls/use-attempt.ts';
import { renderNodeFrame } from '../../frame/node-frame.tsx';
import { withComfyClass } from './comfy-class-change.ts';
import { ComfyClassDialog } from './comfy-class-dialog.tsx';
import { type ComfyInputChoice, comfyLinkChoices, withComfyInput } from './comfy-links.ts';
import './comfy-native-card.css';
import { useComfyNodeCatalog } from './use-comfy-node-catalog.ts';

/** One node of ComfyUI, wired on the canvas as it would be there. */
export function ComfyNativeNodeCard(props: NodeCardProps) {
  const { node } = props;
  const t = useTranslate();
  const { editing, locked } = useCanvasCards();
  const { update } = useNodeEdits(node.id);
  const [isChoosing, setChoosing] = useState(false);
  const { projectId, canvasId } = editing;
  const { problem, setProblem, attempt } = useAttempt();
  // A run outlives its card, which goes when the user looks elsewhere.
  const isRunning = useMediaOperation(node.id, { projectId, canvasId }) !== undefined;
  // Undefined means nothing to tell, which differs from 0: a run that made nothing still shows its
  // count.
  const [made, setMade] = useState<number>();
  const {
    comfyNodeClass: className = '',
    comfyNodeInputs: saved = {},
    comfyNativePorts,
    title,
  } = dataOf(node);
  // The class name keeps the card from asking again for a catalog that already has it. `mayStart`
  // is left off, so showing a card doesn't start ComfyUI.
  const { catalog } = useComfyNodeCatalog({ className });
  // Undefined both while no catalog is known and when the catalog lacks the class. The notice
  // about a missing node therefore checks `catalog` too.
  const entry = catalog?.find((each) => each.className === className);
  // Joined into one string because equal strings compare as equal, while the array made here would
  // be a new one for each document.
  const linkedText = useFromCanvas(editing, (document) =>
    document.edges
      .filter(({ targetNodeId }) => targetNodeId === node.id)
      .map(({ targetPortId }) => targetPortId)
      .join('\n'),
  );
  // Holds the input port ids of this card that have a link. With no links, splitting the empty
  // text leaves one empty string, which equals no id built with the `comfy-in:` prefix.
  const linked = new Set(linkedText.split('\n'));
  // Fields are known by name but links by port id, so the name is encoded the way the id is: `my
  // image` becomes `comfy-in:my%20image`.
  const isLinked = (name: string) => linked.has(`comfy-in:${encodeURIComponent(name)}`);
  const { inputs, missing } = comfyNodeInputValues(entry ?? { fields: [], outputNode: false }, saved);
  // A missing value doesn't block the run when a link feeds that input. If `images` and `mask` are
  // missing and only `images` is linked, this is false; with nothing missing, `every` gives true.
  const isReady = entry?.outputNode === true && missing.every(isLinked);

  const choose = (chosen: ComfyNodeCatalogEntry) => {
    setChoosing(false);
    setProblem(null);
    // The count belonged to the class that is being replaced.
    setMade(undefined);
    const intent = { action: 'canvas.node.update', summary: '更新节点内容', payload: { nodeId: node.id } };
    editing.updateCanvas((document) => withComfyClass(document, node.id, chosen), intent);
  };
  const run = () =>
    attempt(async () => {
      // Where the backend offers the remote action, the desktop does the run and answers with the
      // count. That branch returns before any operation is published from here.
      const backend = getLocalBackend({ projectId, canvasId });
      setMade(undefined);
      if (backend.offers('remoteDesktopNodeAction')) {
        const action = { projectId, canvasId, nodeId: node.id, action: 'comfy-node-run' };
        setMade(Number(await backend.remoteDesktopNodeAction(action)));
        return;
      }
      // Read at the moment of the click, so edits made since the last render are in the run. The
      // rendered node serves if the document no longer has it.
      const current = editing.getDocument().nodes.find(({ id }) => id === node.id) ?? node;
      const onRun = (comfyRunId: string) => update({ comfyRunId });
      // Published before the run starts, since `isRunning` comes from it: it locks the selects,
      // the fields and the class button.
      publishMediaOperation(node.id, projectId, { ...pageUpdate(node.id, 'preparation'), canvasId });
      try {
        setMade(await runComfyNativeNode(backend, { projectId, canvasId }, current, onRun));
      } finally {
        // Must happen after a failure as well, or the card would stay busy and locked.
        clearMediaOperation(node.id, generationOperationId(node.id));
      }
    });

  // A linked input loses its field, but the saved value isn't deleted and is there again once the
  // link goes. A changed field is merged into `saved`, not into `inputs`, so values that were only
  // worked out for display aren't stored along with it.
  return renderNodeFrame(
    props,
    title || className,
    Workflow,
    <div className="comfy-card nodrag">
      <header>
        <code title={className}>{className}</code>
        <IconButton
          icon={Replace}
          label="选择 ComfyUI 节点"
          size="s"
          disabled={locked || isRunning}
          actionId="canvas.comfy-node.choose"
          onClick={() => setChoosing(true)}
        />
      </header>
      <Ports ports={comfyNativePorts} linked={linked} />
      <InputLinks nodeId={node.id} disabled={locked || isRunning} />
      {entry?.fields
        .filter(({ name, widget }) => widget && !isLinked(name))
        .map((field) => (
          <ComfyNativeFieldInput
            key={field.name}
            field={field}
            value={inputs[field.name]}
            disabled={locked || isRunning}
            onChange={(value) => update({ comfyNodeInputs: { ...saved, [field.name]: value } })}
          />
        ))}
      {catalog && !entry && <p role="status">{t('当前的 ComfyUI 没有这个节点。')}</p>}
      {entry?.outputNode && (
        <Button
          size="s"
          look="primary"
          icon={Play}
          busy={isRunning}
          disabled={locked || !isReady}
          actionId="canvas.comfy-node.run"
          onClick={() => void run()}
        >
          {t('运行')}
        </Button>
      )}
      {problem && <p role="alert">{t(problem)}</p>}
      {made !== undefined && <p role="status">{t('已得到 {count} 个结果', { count: made })}</p>}
      <ComfyClassDialog
        open={isChoosing}
        currentClass={className}
        onChoose={choose}
        onClose={() => setChoosing(false)}
      />
    </div>,
    'file',
    { actionId: 'canvas.comfy-node' },
  );
}

/** Which output feeds each input. Where several fit, a link that is drawn from card to card can't tell. */
function InputLinks({ nodeId, disabled }: { nodeId: string; disabled: boolean }) {
  const { editing } = useCanvasCards();
  // The choices are nested objects built anew each time; as JSON text, two equal results compare
  // as equal.
  const text = useFromCanvas(editing, (document) => JSON.stringify(comfyLinkChoices(document, nodeId)));
  // Parsed again only when the text changes, so the choices keep their identity between renders.
  const choices = useMemo(() => JSON.parse(text) as ComfyInputChoice[], [text]);
  const intent = { action: 'canvas.edge.add', summary: '连接画布节点', payload: { nodeId } };
  // The empty option equals the `value` of an unlinked input, so it shows as selected then.
  // Choosing it passes an empty output to `withComfyInput`, which takes the link away; another
  // option replaces the link.
  return choices.map(({ inputId, name, value, options }) => (
    <div key={inputId} className="comfy-field">
      <span title={name}>{name}</span>
      <SettingsSelect
        label={name}
        value={value}
        options={[{ value: '', label: '未选择' }, ...options]}
        disabled={disabled}
        actionUiId="canvas.comfy-node.input"
        onChange={(output) =>
          editing.updateCanvas((document) => withComfyInput(document, nodeId, inputId, output), intent)
        }
      />
    </div>
  ));
}

/** What the node takes and gives, in the order of ComfyUI. */
function Ports({ ports, linked }: { ports: NodeData['comfyNativePorts']; linked: ReadonlySet<string> }) {
  const t = useTranslate();
  // `data-linked` is undefined rather than false for a free port, so React leaves the attribute
  // out and a style can go by its presence.
  const list = (side: 'inputs' | 'outputs', label: string) => (
    <ul aria-label={t(label)}>
      {ports?.[side]?.map(({ id, name, kind }) => (
        <li key={id} data-linked={linked.has(id) || undefined} title={kind}>
          {name}
        </li>
      ))}
    </ul>
  );
  return (
    <div className="comfy-ports">
      {list('inputs', '输入端口')}
      {list('outputs', '输出端口')}
    </div>
  );
}
