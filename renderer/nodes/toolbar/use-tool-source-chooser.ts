import { useEffect, useMemo, useState } from 'react';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { requestMediaUpload } from '../../canvas-view/assets/use-media-upload.tsx';
import { useCanvasCards, useConnectedInputs, useNodeEdits } from '../../canvas-view/cards/canvas-cards.ts';
import type { ConnectedMediaReference } from '../../media/connected-media-inputs.ts';
import { boundAssetNodeData } from '../media/bound-asset-data.ts';
import { type ToolMediaKind, toolSources } from './tool-sources.ts';

export interface ToolSourceOptions {
  nodeId: string;
  kind: ToolMediaKind;
  /** The node has media of its own. */
  available: boolean;
  missing: boolean;
  onOpenTool: (tool: string) => void;
  tell: (failure: unknown) => void;
}

export interface ToolSourceChooser {
  sources: readonly ConnectedMediaReference[];
  /** The tool that waits for the user to choose its source. */
  choosing: string | null;
  choose: (tool: string) => void;
  bind: (tool: string, reference: ConnectedMediaReference) => Promise<void>;
  dismiss: () => void;
}

/**
 * Lets a tool begin on a node without media: it takes the one medium that is connected, asks which one, or asks for a file.
 * The tool opens once the node has its media. Call it in the card, which outlives its toolbar.
 */
export function useToolSourceChooser(options: ToolSourceOptions): ToolSourceChooser {
  const { nodeId, kind, available, missing, onOpenTool, tell } = options;
  const { editing, locked } = useCanvasCards();
  const { update } = useNodeEdits(nodeId);
  const { references } = useConnectedInputs(nodeId);
  const sources = useMemo(() => toolSources(references, kind), [references, kind]);
  const [choosing, setChoosing] = useState<string | null>(null);
  const [pending, setPending] = useState<{ tool: string } | null>(null);
  const isOff = locked || missing;

  // biome-ignore lint/correctness/useExhaustiveDependencies: another node starts afresh
  useEffect(() => {
    setChoosing(null);
    setPending(null);
  }, [nodeId, isOff]);
  useEffect(() => {
    if (!pending || !available) return;
    setPending(null);
    onOpenTool(pending.tool);
  }, [pending, available, onOpenTool]);

  const begin = (tool: string) => {
    const request = { tool };
    setPending(request);
    return () => setPending((now) => (now === request ? null : now));
  };
  const bind = async (tool: string, { assetId, nodeId: sourceNodeId }: ConnectedMediaReference) => {
    const selection = sources.find((each) => each.assetId === assetId && each.nodeId === sourceNodeId);
    if (isOff || !selection) return;
    setChoosing(null);
    const giveUp = begin(tool);
    const { projectId, canvasId } = editing;
    try {
      const backend = getLocalBackend({ projectId, canvasId });
      update(await boundAssetNodeData({ backend, projectId, kind, selection }));
    } catch (error) {
      giveUp();
      tell(error);
    }
  };
  return {
    sources,
    choosing,
    bind,
    choose(tool) {
      if (isOff) return;
      const [only, ...others] = sources;
      if (others.length > 0) setChoosing(tool);
      else if (only) void bind(tool, only);
      else requestMediaUpload({ nodeId, kind, onCancel: begin(tool) });
    },
    dismiss: () => setChoosing(null),
  };
}
