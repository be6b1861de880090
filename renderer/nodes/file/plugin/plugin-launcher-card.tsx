/*
 * Draws the card of a plug-in node and opens the plug-in's surface from its button or by a double
 * click. The plug-in's id decides the middle of the card: a stage plan, a film strip or a plain
 * icon, with the workflow's name and operation status added for comfyui. One state, worked out
 * from whether the plug-in is enabled and whether the host offers a way to open it, governs the
 * label, the button and the double click alike. The toolbar adds the reference in the chat and the
 * deletion.
 */
import { AppWindow, MessageSquarePlus } from 'lucide-react';
import type { SyntheticEvent } from 'react';
import { findBuiltinPluginManifest } from '../../../../config/canvas-model/kinds/builtin-plugins.ts';
import { barePluginId, normalizePluginId } from '../../../../config/canvas-model/plugins/plugin-identity.ts';
import { readPluginNodeState } from '../../../../config/canvas-model/plugins/plugin-node-state.ts';
import { listOf, objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { useCanvasCards, useNodeEdits } from '../../../canvas-view/cards/canvas-cards.ts';
import type { NodeCardProps } from '../../../canvas-view/cards/node-kind-view.ts';
import { useAddToChat } from '../../../chat/add-to-chat.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { useIsPluginEnabled } from '../../../plugins/use-plugin-enabled.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { IconButton } from '../../../ui/controls/icon-button.tsx';
import { renderNodeFrame } from '../../frame/node-frame.tsx';
import { NodeOperationStatus } from '../../media/node-operation-status.tsx';
import { NodeDeleteButton } from '../../toolbar/node-action-bar.tsx';
import { FilmStrip, hasFilm } from './film-strip.tsx';
import { StagePlanView } from './stage-plan-view.tsx';
import './plugin-launcher-card.css';

const PREFIX = 'canvas.plugin-node';

/** Stands for a plug-in on the canvas, and opens its editor. */
export function PluginLauncherCard(props: NodeCardProps) {
  const { node } = props;
  const t = useTranslate();
  const { editing, host, locked } = useCanvasCards();
  const { remove } = useNodeEdits(node.id);
  const addToChat = useAddToChat(node.id);
  const { pluginId = '', pluginDisplayMode = 'launcher', name, title } = dataOf(node);
  // The hook stands first so that it runs on every render, as React requires; with the id test
  // before it, an empty id would skip it. A node without an id counts as disabled.
  const isEnabled = useIsPluginEnabled(normalizePluginId(pluginId), editing.projectId) && pluginId !== '';
  const open = host.onOpenPluginSurface;
  // Disabled wins over detached: a plug-in that is switched off says so even when the host has no
  // opener. Only "ready" lets the button and the double click act.
  const state = !isEnabled ? 'disabled' : open ? 'ready' : 'detached';
  const builtin = findBuiltinPluginManifest(barePluginId(pluginId));
  const label = t(builtin?.launcherLabel ?? '打开插件');
  const shownLabel = {
    ready: label,
    detached: t('{label}（宿主未就绪）', { label }),
    disabled: t('{label}（插件已禁用）', { label }),
  }[state];
  // A clip-studio node with an empty timeline isn't a film yet, so it falls back to the icon and
  // the description.
  const isFilm = barePluginId(pluginId) === 'clip-studio' && hasFilm(node);
  // A built-in plug-in describes itself. For others the first non-empty one of name, title and id
  // is used; the heading of the card prefers the title to the name.
  const description = builtin?.description ?? (name || title || pluginId);
  const body = (
    <div className="plugin-launcher" data-launcher-state={state} data-display-mode={pluginDisplayMode}>
      {barePluginId(pluginId) === '3d-director-stage' ? (
        <StagePlanView node={node} />
      ) : isFilm ? (
        <FilmStrip node={node} projectId={editing.projectId} />
      ) : (
        <AppWindow aria-hidden="true" size={40} strokeWidth={1.25} />
      )}
      {!isFilm && <p title={t(description)}>{t(description)}</p>}
      {barePluginId(pluginId) === 'comfyui' && (
        <>
          <WorkflowName node={node} />
          <NodeOperationStatus node={node} />
        </>
      )}
      <Button
        className="nodrag"
        look="primary"
        disabled={state !== 'ready'}
        actionId={`${PREFIX}.open-launcher`}
        data-plugin-node-id={node.id}
        title={state === 'ready' ? label : t('统一插件宿主未就绪')}
        onPointerDown={keepHere}
        onMouseDown={keepHere}
        onClick={() => open?.(node.id)}
      >
        {shownLabel}
      </Button>
    </div>
  );
  return renderNodeFrame(props, t(title || name || builtin?.name || pluginId), AppWindow, body, 'file', {
    // A double click doesn't pass through the button, so its disabled state has to be tested again
    // here.
    onDoubleClick: () => state === 'ready' && open?.(node.id),
    renderToolbarTools: () => (
      <>
        {addToChat && (
          <IconButton
            icon={MessageSquarePlus}
            label="在对话中引用插件节点"
            hoverLabel="在对话中引用"
            actionId={`${PREFIX}.open-agent`}
            onClick={addToChat}
          />
        )}
        <NodeDeleteButton actionPrefix={PREFIX} disabled={locked} onDelete={remove} />
      </>
    ),
  });
}

/**
 * Names the workflow held in the node and counts its nodes. Renders nothing while there are none,
 * so a fresh card has no line saying zero.
 */
function WorkflowName({ node }: Pick<NodeCardProps, 'node'>) {
  const t = useTranslate();
  const { workflowName, apiPrompt, workflow } = readPluginNodeState(node, 'comfyui') ?? {};
  // The workflow's node list is counted first, and the keys of apiPrompt when that list is empty
  // or absent. With no list and three keys in apiPrompt, the count is 3.
  const count = listOf(objectOf(workflow).nodes).length || Object.keys(objectOf(apiPrompt)).length;
  return (
    count > 0 && (
      <strong>{`${t(textOf(workflowName) || '未命名工作流')} · ${t('{count} 个节点', { count })}`}</strong>
    )
  );
}

/**
 * Keeps the press on the button from reaching handlers further up, where it could begin a gesture
 * on the card. The click is an event of its own and still arrives.
 */
const keepHere = (event: SyntheticEvent) => event.stopPropagation();
