import { useEffect, useMemo, useState } from 'react';
import { requestMediaUpload } from '../../canvas-view/assets/use-media-upload.tsx';
import type { ConnectedMediaInputs, ConnectedMediaReference } from '../../media/connected-media-inputs.ts';
import { type ToolMediaKind, toolSources } from './tool-sources.ts';

export interface ToolSourceOptions {
  nodeId: string;
  kind: ToolMediaKind;
  inputs: ConnectedMediaInputs;
  /** The node has media of its own. */
  available: boolean;
  missing: boolean;
  disabled: boolean;
  onOpenTool: (tool: string) => void;
  /** Puts the medium into the node. */
  onBindSource: (reference: ConnectedMediaReference) => Promise<unknown>;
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
  const { nodeId, kind, inputs, available, missing, disabled, onOpenTool, onBindSource } = options;
  const sources = useMemo(() => toolSources(inputs.references, kind), [inputs.references, kind]);
  const [choosing, setChoosing] = useState<string | null>(null);
  const [pending, setPending] = useState<{ tool: string } | null>(null);
  const isOff = disabled || missing;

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
    const source = sources.find((each) => each.assetId === assetId && each.nodeId === sourceNodeId);
    if (isOff || !source) return;
    setChoosing(null);
    const giveUp = begin(tool);
    try {
      await onBindSource(source);
    } catch {
      giveUp();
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
