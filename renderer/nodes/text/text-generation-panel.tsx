/*
 * Turns a written request and a chosen kind of writing into a job for the agent, on behalf of one
 * text card. Pressing the button checks the request, stores it on the node and dispatches it
 * together with the ids of the connected input nodes. The callbacks of the dispatch then drive the
 * rest: acceptance locks the button, rejection shows its reason, settling frees the button again.
 * The written text itself does not come through here, and the panel stays open until its popover
 * asks to be closed.
 */
import { type RefObject, useState } from 'react';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { canvasLockedMessage } from '../../canvas-engine/edits/canvas-lock.ts';
import { useCanvasCards, useConnectedInputs, useNodeEdits } from '../../canvas-view/cards/canvas-cards.ts';
import {
  dispatchTextGeneration,
  TEXT_GENERATION_MODES,
  textGenerationPrompt,
} from '../../chat/text-generation.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextArea } from '../../ui/controls/field.tsx';
import { Tabs } from '../../ui/controls/tabs.tsx';
import { Popover } from '../../ui/surfaces/popover.tsx';

export interface TextGenerationPanelProps {
  open: boolean;
  anchor: RefObject<HTMLElement | null>;
  node: CanvasNode;
  onClose: () => void;
}

const WIDTH = 320;

export function TextGenerationPanel({ open, anchor, node, onClose }: TextGenerationPanelProps) {
  const t = useTranslate();
  const { editing, locked } = useCanvasCards();
  const { update } = useNodeEdits(node.id);
  const inputs = useConnectedInputs(node.id);
  const stored = dataOf(node);
  // Read from the node on mounting. Later changes of the node leave alone what is being typed
  // here.
  const [prompt, setPrompt] = useState(stored.generationPrompt ?? '');
  // An empty stored mode falls back to the first one too, hence || and not ??.
  const [mode, setMode] = useState<string>(stored.generationMode || TEXT_GENERATION_MODES[0]!.mode);
  const [generating, setGenerating] = useState(false);
  const [message, setMessage] = useState<Said>('');

  const requestTextNodeGeneration = () => {
    const wanted = prompt.trim();
    if (wanted === '' || mode === '' || generating) return;
    // The button stays enabled on a locked canvas, so that a press can tell why nothing happens.
    if (locked) {
      setMessage(canvasLockedMessage('write-text'));
      return;
    }
    setMessage('');
    // Kept on the node before the dispatch, so a panel that is mounted later starts with this
    // request, even if it was rejected.
    update({ generationPrompt: wanted, generationMode: mode });
    dispatchTextGeneration({
      projectId: editing.projectId || 'default',
      nodeId: node.id,
      inputNodeIds: inputs.nodeIds,
      prompt: textGenerationPrompt(mode, wanted),
      onAccepted: () => setGenerating(true),
      onRejected(reason) {
        setGenerating(false);
        setMessage(reason);
      },
      onSettled: () => setGenerating(false),
    });
  };
  return (
    <Popover open={open} anchor={anchor} label="AI 写作" width={WIDTH} onClose={onClose}>
      <div className="text-generation">
        <Tabs
          label="写作类型"
          look="segments"
          items={TEXT_GENERATION_MODES.map((each) => ({ value: each.mode, label: each.label }))}
          value={mode}
          onChange={(value) => setMode(value)}
        />
        <TextArea
          label="写作要求"
          rows={4}
          data-initial-focus=""
          value={prompt}
          placeholder="例如：写一个三分钟的雨夜重逢场景"
          onValueChange={setPrompt}
        />
        {message && (
          <p className="text-generation-message" role="alert">
            {t(message)}
          </p>
        )}
        <Button
          look="primary"
          disabled={prompt.trim() === '' || generating}
          onClick={requestTextNodeGeneration}
        >
          {t(generating ? '正在写作…' : '交给 Agent 写作')}
        </Button>
      </div>
    </Popover>
  );
}
