/*
 * Listens for requests to open an audio dialogue and shows the workspace for the node asked for. A
 * request is taken only if it names this project and canvas and the node is in the document. The
 * open dialogue is held in state, while the node, the models and the linked script are worked out
 * from the present document at each render. A failure while opening is shown as an alert in place
 * of the workspace.
 */
import { Suspense, useEffect, useRef, useState } from 'react';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import {
  readCanvasNodeText,
  resolveConnectedInputSources,
} from '../../../config/canvas-model/links/connected-inputs.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { GenerationModelOption } from '../../media-actions/generation-model-option.ts';
import { summarizeNodeModelOptions } from '../../model-routes/node-model-options.ts';
import { type AudioDialogueRequest, onAudioDialogueRequest } from '../../nodes/audio/open-audio-dialogue.ts';
import { lazyPart } from '../../ui/surfaces/lazy-part.ts';
import type { ConnectedInputs } from '../../voices/voice-selection.ts';
import { buildGroupDubbingContext, type GroupDubbingContext } from '../timeline/dialogue-group.ts';

const AudioDialogueWorkspace = lazyPart(async () => ({
  default: (await import('./audio-dialogue-workspace.tsx')).AudioDialogueWorkspace,
}));

export interface AudioDialogueWorkspaceHostProps {
  document: CanvasDocument;
  projectId: string;
  models: readonly GenerationModelOption[];
  disabled: boolean;
  connectedInputs: (nodeId: string) => ConnectedInputs;
  onSaved: (document: CanvasDocument, groupId: string) => void;
}

/**
 * Keeps the node as it was when the dialogue opened, to fall back on if the document no longer has
 * it.
 */
type OpenDialogue = AudioDialogueRequest & { node: CanvasNode; groupContext?: GroupDubbingContext };

/** Opens the workspace for the node of this canvas that asks for it, one at a time. */
export function AudioDialogueWorkspaceHost(props: AudioDialogueWorkspaceHostProps) {
  const { document, projectId, models, disabled, connectedInputs, onSaved } = props;
  const t = useTranslate();
  const canvasId = document.canonicalCanvasId ?? projectId;
  const [open, setOpen] = useState<OpenDialogue | null>(null);
  const [error, setError] = useState<Said>('');
  // Asked of new requests and of the open dialogue alike. Null is never here, since its projectId
  // is undefined.
  const isHere = (request: AudioDialogueRequest | null): boolean =>
    request?.projectId === projectId && request.canvasId === canvasId;

  const take = (request: AudioDialogueRequest) => {
    const node = nodesById(document).get(request.nodeId);
    if (!isHere(request) || disabled || !node) return;
    try {
      // Only a group brings a context. If building it throws, nothing opens and the catch below
      // shows the failure.
      const groupContext = node.type === 'group' ? buildGroupDubbingContext(node, document.nodes) : undefined;
      // Decided from the newest state: a dialogue already open on this canvas stays and the new
      // request is dropped, while one left from another canvas is replaced.
      setOpen((before) =>
        isHere(before) ? before : { ...request, node, ...(groupContext && { groupContext }) },
      );
      setError('');
    } catch (failure) {
      setError(failureOf(failure));
    }
  };
  const newest = useRef(take);
  // The subscription is made once, so it calls through this ref. Calling take directly would leave
  // it with the document of the first render.
  newest.current = take;
  useEffect(() => onAudioDialogueRequest((request) => newest.current(request)), []);

  // After a switch to another canvas the open dialogue is hidden but not forgotten, and shows
  // again when its own canvas is back. An error appears only while no dialogue is shown.
  if (!open || !isHere(open)) {
    return error ? (
      <p className="canvas-import-status" role="alert">
        {t(error)}
      </p>
    ) : null;
  }
  const { nodeId, groupContext } = open;
  // A group keeps the node it was opened with, because its context was built from that one.
  // Another node follows the document, and the opening copy stands in once it has been deleted.
  const node = groupContext ? open.node : (nodesById(document).get(nodeId) ?? open.node);
  const { mediaModelId } = summarizeNodeModelOptions(node, 'audio', document.settings ?? {}, models);
  return (
    <Suspense>
      <AudioDialogueWorkspace
        key={nodeId}
        node={node}
        groupContext={groupContext}
        projectId={projectId}
        canvasId={canvasId}
        models={models.filter(({ category }) => category === 'audio')}
        modelId={mediaModelId}
        connectedInputs={connectedInputs(nodeId)}
        script={linkedText(document, nodeId)}
        disabled={disabled}
        onSaved={onSaved}
        onClose={() => setOpen(null)}
      />
    </Suspense>
  );
}

/**
 * Gathers the script from connected text nodes, with a blank line between two of them. Other kinds
 * of node are skipped, and without a text node the result is an empty string.
 */
const linkedText = (document: CanvasDocument, nodeId: string): string =>
  resolveConnectedInputSources(document, nodeId)
    .filter(({ node }) => node.type === 'text')
    .map(({ node }) => readCanvasNodeText(node))
    .join('\n\n');
