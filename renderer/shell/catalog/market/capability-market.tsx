/*
 * Shows the capability market as four tabs, of which only the chosen one is mounted. The open
 * canvas supplies the project and canvas that the tabs work on, and the plug-ins tab starts afresh
 * when the project changes. Skills can hand a prompt to the chat composer, and motion styles can
 * have an empty drawing added to the canvas; both lead on to the open draft.
 */
import { useState } from 'react';
import {
  DRAWING_ANIMATION_PRESET,
  defaultDrawingScene,
} from '../../../../config/contracts/drawingAnimation.ts';
import { newNodeGeometry } from '../../../canvas-engine/edits/node-factory.ts';
import { sendComposerRequest } from '../../../chat/composer-request.ts';
import { placeBelow } from '../../../model/assets/canvas-library.ts';
import type { CanvasStore } from '../../../model/canvas-store.ts';
import { Tabs } from '../../../ui/controls/tabs.tsx';
import { useOpenCanvas } from '../../use-workspace.ts';
import type { Workspace } from '../../workspace.ts';
import { CatalogPage } from '../catalog-page.tsx';
import { ConnectorsTab } from './connectors/connectors-tab.tsx';
import './capability-market.css';
import { MotionSkillResources } from './motion/motion-skill-resources.tsx';
import { PluginsTab } from './plugins/plugins-tab.tsx';
import { SkillsTab } from './skills/skills-tab.tsx';

const TABS = [
  { value: 'skills', label: 'Skill', actionId: 'catalog.market.skills' },
  { value: 'plugins', label: '插件', actionId: 'catalog.market.plugins' },
  { value: 'connectors', label: '连接器', actionId: 'catalog.market.connectors' },
  { value: 'motion', label: '动效风格', actionId: 'catalog.market.motion' },
];

/**
 * The page runs no action of its own, so the hero gets an empty outcome.
 */
const QUIET = { status: '', error: null };

/** What the agent and the canvas can be taught: skills, plug-ins, and other programs. */
export function CapabilityMarket({ workspace, onOpenDraft }: { workspace: Workspace; onOpenDraft(): void }) {
  const [tab, setTab] = useState('skills');
  const { canvas, projectId, canvasId } = useOpenCanvas(workspace);
  // Gives the prompt to the composer of this canvas. The draft opens only after it was accepted;
  // otherwise this throws, and the caller has to deal with the error.
  const handOver = (prompt: string) => {
    const target = { surface: 'canvas', projectId, canvasId } as const;
    const { accepted, deliveryError } = sendComposerRequest({
      target,
      prompt,
      nodeId: 'capability-market',
      nodeType: 'skill',
    });
    // Checked first because it names the actual reason, while a plain refusal has only the general
    // one.
    if (deliveryError) throw deliveryError;
    if (!accepted) throw new Error('AGENT_CHAT_NOT_READY');
    onOpenDraft();
  };
  return (
    <CatalogPage view="skills" title="能力市场" action={QUIET}>
      <Tabs label="能力市场" items={TABS} value={tab} panelId="capability-market" onChange={setTab} />
      <section id="capability-market" role="tabpanel" className="catalog-section">
        {tab === 'skills' && <SkillsTab handOver={handOver} />}
        {tab === 'plugins' && <PluginsTab key={projectId} projectId={projectId} />}
        {tab === 'connectors' && <ConnectorsTab />}
        {tab === 'motion' && (
          <MotionSkillResources
            target={{
              projectId,
              canvasId,
              nodeId: '',
              nodeType: 'file',
              // async turns an error thrown by addDrawing into a rejected promise.
              prepareDrawingNode: async () => addDrawing(canvas),
            }}
            onDone={onOpenDraft}
          />
        )}
      </section>
    </CatalogPage>
  );
}

/** An empty drawing for the agent to work in. */
function addDrawing(canvas: CanvasStore): string {
  const node = newNodeGeometry('file', placeBelow(canvas.getDocument()), {
    title: DRAWING_ANIMATION_PRESET.name,
    customNodeTypeId: DRAWING_ANIMATION_PRESET.id,
    drawingScene: defaultDrawingScene(),
  });
  // Appends to the document passed in at the time of the update, so nodes already there are kept.
  const isAdded = canvas.updateCanvas((document) => ({ ...document, nodes: [...document.nodes, node] }), {
    action: 'canvas.node.add',
    summary: '新建绘图动画',
  });
  // Without this check the agent would be given the id of a node that isn't on the canvas.
  if (!isAdded) throw new Error('motion_canvas_locked');
  return node.id;
}
