/*
 * Opens the drawing editor for the latest request and ties it to one node of the canvas document.
 * The scene is read from the node, changes are written back to it, and the stored result returns
 * as the editor's next scene. Counters kept beside the document limit undo and redo to what was
 * changed since this drawing was opened. If the node disappears or its scene can't be read, the
 * editor closes with a message.
 */
import { type ReactNode, Suspense, useEffect, useMemo, useRef, useState } from 'react';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import {
  type DrawingScene,
  defaultDrawingScene,
  normalizeDrawingScene,
} from '../../../config/contracts/drawingAnimation.ts';
import { failureOf, thrown } from '../../../config/contracts/failure.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { CanvasScope } from '../../backend/canvas-scope.ts';
import { placedBeside } from '../../canvas-engine/edits/add-node.ts';
import { newNodeGeometry } from '../../canvas-engine/edits/node-factory.ts';
import { useCanvasDocument } from '../../canvas-view/cards/use-canvas-document.ts';
import { useHasChat } from '../../chat/add-to-chat.ts';
import { sendComposerRequest } from '../../chat/composer-request.ts';
import { filesAt } from '../../model/importing/imported-files.ts';
import { showAlert } from '../../ui/notices/alerts.ts';
import { showToast } from '../../ui/notices/toasts.ts';
import { lazyPart } from '../../ui/surfaces/lazy-part.ts';
import { storeDrawing } from './drawing-canvas-edits.ts';
import {
  type DrawingEditorCard,
  type DrawingEditorRequest,
  onDrawingEditorRequest,
} from './open-drawing-animation-editor.ts';
import type { DrawingRevisionMark } from './revision-marks.ts';
import { drawingRevisionPrompt } from './revision-prompt.ts';
import { soundSources } from './sound-sources.ts';

/**
 * Loaded only when needed. The editor is exported by name, so it is wrapped as the default export.
 */
const DrawingAnimationEditor = lazyPart(async () => ({
  default: (await import('./drawing-animation-editor.tsx')).DrawingAnimationEditor,
}));

export interface DrawingAnimationEditorHostProps {
  /** Has the agent go on from the drawing as it was left. */
  continueWithAgent: (
    card: CanvasScope & { nodeId: string; nodeType: string },
    scene: DrawingScene,
  ) => Promise<void>;
  children?: ReactNode;
}

/** Shows the editor for the drawing that was asked for last. */
export function DrawingAnimationEditorHost({ continueWithAgent, children }: DrawingAnimationEditorHostProps) {
  const [request, setRequest] = useState<DrawingEditorRequest | null>(null);
  useEffect(() => onDrawingEditorRequest(setRequest), []);
  if (!request) return null;
  // The key below joins project, canvas and node: another drawing gets a fresh component with its
  // counters at 0, while a second request for the same one keeps them.
  const { props } = request;
  return (
    <Suspense fallback={null}>
      <OpenDrawing
        key={`${props.projectId} ${props.canvasId} ${props.node.id}`}
        card={props}
        continueWithAgent={continueWithAgent}
        onClose={() => setRequest(null)}
      >
        {children}
      </OpenDrawing>
    </Suspense>
  );
}

interface OpenDrawingProps extends DrawingAnimationEditorHostProps {
  card: DrawingEditorCard;
  onClose: () => void;
}

function OpenDrawing({ card, continueWithAgent, onClose, children }: OpenDrawingProps) {
  const { projectId, canvasId, editing, inputs } = card;
  const nodeId = card.node.id;
  const document = useCanvasDocument(editing);
  // An editing object that has moved on to another canvas isn't searched, since the node asked for
  // belongs to the card's canvas. The drawing then counts as gone.
  const node = editing.canvasId === canvasId ? nodesById(document).get(nodeId) : undefined;
  const { drawingScene: stored, narrationSource: film, motionProject } = dataOf(node);
  // Memoized so that an unchanged stored scene keeps the same scene object, and a refusal stays
  // one object. Otherwise the effect below would show its alert again at each render.
  const { scene, refusal } = useMemo(() => readScene(stored), [stored]);
  // back counts changes that can be undone here, forth those that can be redone. Three changes and
  // one undo give 2 and 1; a further change then gives 3 and 0.
  const [steps, setSteps] = useState({ back: 0, forth: 0 });
  const edits = useRef(0);
  const hasChat = useHasChat();
  const pictures = useMemo(() => {
    // The inputs are brought up to this document before they are asked for pictures, so that the
    // two belong together.
    inputs.update(document);
    return inputs.images(nodeId).filter(({ kind, assetId }) => kind === 'image' && assetId);
  }, [document, inputs, nodeId]);

  const sounds = useMemo(() => soundSources(document), [document]);

  // The host makes a new onClose at each render. Through the ref the closing effect can use the
  // latest one without running again for it.
  const close = useRef(onClose);
  close.current = onClose;
  const isGone = !node;
  // Closing sets state in the host, so it waits for an effect. A missing node reads as a default
  // scene without a refusal, which is why its absence is tested separately.
  useEffect(() => {
    if (isGone) showToast('这个绘图动画已不在画布上。');
    else if (refusal) void showAlert(refusal);
    if (isGone || refusal) close.current();
  }, [isGone, refusal]);
  if (!node || !scene) return null;

  const write = (next: DrawingScene) => {
    edits.current += 1;
    const isWritten = storeDrawing(editing, { canvasId, nodeId, scene: next, edit: edits.current });
    // Only a written change counts. It empties forth, because a new edit leaves nothing to redo.
    if (isWritten) setSteps(({ back }) => ({ back: back + 1, forth: 0 }));
  };
  const turn = async (way: 'undo' | 'redo') => {
    // One signed step serves both ways: an undo with 1 turns 2 and 0 into 1 and 1, and a redo with
    // -1 turns that back. Calling it with the opposite sign takes back a turn that was answered
    // with false or failed.
    const count = (by: number) => setSteps(({ back, forth }) => ({ back: back - by, forth: forth + by }));
    const by = way === 'undo' ? 1 : -1;
    // Before the answer: the next key may come sooner.
    count(by);
    try {
      if (!(await editing[way]())) count(-by);
    } catch (error) {
      count(-by);
      showToast(failureOf(error), { tone: 'error' });
    }
  };
  /** Beside the drawing, with a node of its own. */
  const bring = async (file: File): Promise<string> => {
    // The place is worked out from the document at the time of the call, not from the one last
    // rendered.
    const { position } = placedBeside(editing.getDocument(), nodeId, newNodeGeometry('image'));
    const { placements, refused } = await editing.importFiles!(filesAt([file], position));
    // One file goes in, so there is either one refusal, thrown for the editor to handle, or one
    // placement with the asset's id.
    if (refused[0]) throw thrown(refused[0].reason);
    return placements[0]!.assetId;
  };
  const requestRevision = (marks: readonly DrawingRevisionMark[]) => {
    const target = { surface: 'canvas', projectId, canvasId } as const;
    const sent = sendComposerRequest({ target, prompt: drawingRevisionPrompt(nodeId, marks, film) });
    // The editor closes only once the chat has accepted the request; otherwise it stays open
    // behind the alert.
    if (sent.accepted) onClose();
    else void showAlert(sent.deliveryError ?? '对话现在不能接收内容。');
  };
  // Passes on the scene the editor hands over, not the stored one. If the agent's start is
  // rejected, the editor stays open and its caller gets the rejection.
  const goOn = async (scene: DrawingScene) => {
    await continueWithAgent({ nodeId, nodeType: node.type, projectId, canvasId }, scene);
    onClose();
  };
  return (
    <DrawingAnimationEditor
      title={dataOf(node).title || '绘图动画'}
      projectId={projectId}
      place={{ projectId, canvasId, nodeId }}
      motionProject={
        motionProject?.assetId ? { name: '', ...motionProject, assetId: motionProject.assetId } : undefined
      }
      scene={scene}
      film={film && { projectId, ...film }}
      disabled={document.canvasLocked === true}
      onChange={write}
      onSaveStill={async (file) => void (await bring(file))}
      onSaveFilm={card.saveFilm}
      pictures={pictures}
      sounds={sounds}
      onImportPicture={editing.importFiles && bring}
      onUndo={steps.back > 0 ? () => void turn('undo') : undefined}
      onRedo={steps.forth > 0 ? () => void turn('redo') : undefined}
      onContinue={hasChat ? goOn : undefined}
      onRequestRevision={hasChat ? requestRevision : undefined}
      onClose={onClose}
    >
      {children}
    </DrawingAnimationEditor>
  );
}

/**
 * An absent scene becomes the default one. A scene that can't be normalized comes back as a
 * refusal with a null scene, so rendering doesn't throw and the caller can close with a message.
 */
function readScene(stored: unknown) {
  try {
    return { scene: normalizeDrawingScene(stored ?? defaultDrawingScene()), refusal: null };
  } catch (error) {
    return { scene: null, refusal: failureOf(error) };
  }
}
