/*
 * Shows a text card in one of three forms: a field while it is edited, a small picture when a
 * compact preview is asked for, or else a clipped preview of the text. An editor, made once per
 * mounted card, holds the draft; typing goes into it through write, and all forms but the picture
 * are drawn from its state. Leaving the field saves a changed draft. Stored text comes the other
 * way, from the node's data through follow, and where the editor doesn't take it, the draft keeper
 * holds it as an offer.
 */
import { FileClock, Heading, PencilLine, Scissors, Sparkles, Type } from 'lucide-react';
import {
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { useStore } from 'zustand';
import {
  TEXT_BACKING_DOCUMENT_PREFIX,
  textDocumentId,
} from '../../../config/canvas-model/document/text-document-id.ts';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import {
  levelOfLine,
  strongParts,
  textBlocks,
  toggledHeading,
} from '../../../config/canvas-model/kinds/text-headings.ts';
import { TEXT_INSET } from '../../../config/canvas-model/kinds/text-measure.ts';
import { shotScriptOf } from '../../../config/canvas-model/story/shot-script.ts';
import type { Size } from '../../../config/contracts/canvas-document.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { previewPlace } from '../../canvas-engine/cards/card-overview.ts';
import { previewTextExtent } from '../../canvas-engine/text/text-preview-layout.ts';
import { useCanvasCards, useNodeEdits } from '../../canvas-view/cards/canvas-cards.ts';
import type { NodeCardProps } from '../../canvas-view/cards/node-kind-view.ts';
import { NodeOverview } from '../../canvas-view/cards/node-overview.tsx';
import { useNodeToolbarToolPreference } from '../../canvas-view/cards/node-toolbar-scope.ts';
import { useCanvasSurface } from '../../canvas-view/surface/surface-context.ts';
import { textFileOf } from '../../canvas-view/tools/text-file-of.ts';
import { useAddToChat, useHasChat } from '../../chat/add-to-chat.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { saveFile } from '../../media/save-file.ts';
import { isComposing } from '../../ui/surfaces/surface-stack.ts';
import { renderNodeFrame } from '../frame/node-frame.tsx';
import { useAutoNodeSize } from '../frame/use-auto-node-size.ts';
import { useNodeEditing } from '../frame/use-node-editing.ts';
import { useSettling } from '../frame/use-settling.ts';
import { NodeActionBar } from '../toolbar/node-action-bar.tsx';
import { NodeToolbarTools } from '../toolbar/node-toolbar-tools.tsx';
import type { NodeToolbarTool } from '../toolbar/node-tools.ts';
import { DraftArea } from './draft-area.tsx';
import { splitShots } from './split-shots.ts';
import { TextDocumentDialog } from './text-document-dialog.tsx';
import { TextDraftOffer, useTextDraftKeeper } from './text-draft-offer.tsx';
import { TextGenerationPanel } from './text-generation-panel.tsx';
import { getTextNodeDocuments } from './text-node-documents.ts';
import {
  createTextNodeEditor,
  type TextNodeCard as EditedCard,
  type TextNodeEditor,
} from './text-node-editor.ts';
import { textareaCaretPosition } from './textarea-caret.ts';
import './text-node-card.css';

const ACTION_PREFIX = 'canvas.text-node';
/**
 * These are ids of the tools built in TextNodeCard, so a renamed tool has to be renamed here as
 * well. 'generate' and 'shots' can be absent from that list, as they depend on the chat and on a
 * script.
 */
const PINNED = ['edit', 'heading', 'versions', 'generate', 'shots'];

/** A text that is written in place, with its versions and the agent at hand. */
export function TextNodeCard(props: NodeCardProps) {
  const { node, isSelected } = props;
  const t = useTranslate();
  const { editing, locked } = useCanvasCards();
  const { projectId, canvasId } = editing;
  const { update, remove } = useNodeEdits(node.id);
  const surface = useCanvasSurface();
  // The editor outlives many renders, so it reads the card through this ref. It is filled during
  // rendering, ahead of the useState below, whose initializer already receives it; a value
  // captured there directly would stay that of the first render.
  const newest = useRef<EditedText>(null!);
  newest.current = {
    projectId,
    canvasId,
    node,
    readOnly: locked,
    onUpdate: update,
    // The keeper is declared further down, since it needs the editor first. The arrow looks it up
    // when it is called, which must not happen before this render has got past that declaration.
    onReplaced: (text) => keeper.keepTheirs(text),
    storing: editing.storing,
  };
  const [editor] = useState(() => textNodeEditor(newest));
  const { draft, isBusy, isDirty, message } = useStore(editor.state);
  // The keeper takes its keys from the first render and does not follow a later change of them. A
  // locked card leaves old drafts where they are; once it is unlocked, canRecover turns true and
  // the recovery starts.
  const keeper = useTextDraftKeeper({
    text: editor,
    save: editor.saveTextNode,
    projectId,
    documentId: textDocumentId(node),
    formerDocumentId: TEXT_BACKING_DOCUMENT_PREFIX + node.id,
    canRecover: !locked,
  });
  const [isEditing, setEditing] = useNodeEditing(node.id);
  const [activeTool, setActiveTool] = useState<string | null>(null);
  const onAddToChat = useAddToChat(node.id);
  // While someone types, or a draft is unsaved, the automatic sizing is off.
  useAutoNodeSize(node, { disabled: isEditing || isDirty });

  const { text = '', title: given } = dataOf(node);
  // Runs on mounting and whenever the stored text changes. If follow answers false, the stored
  // text is kept as an offer beside the draft. It takes the place of an earlier offer of this
  // sort, so the latest foreign text is the one that waits.
  useEffect(() => {
    if (!editor.follow(text)) keeper.keepTheirs(text);
  }, [editor, keeper, text]);
  const title = shownNodeTitle(given || '文本', 'text', t);
  useSettling(editor, {
    projectId,
    resource: 'text-document',
    label: '文本节点',
    card: { id: node.id, name: title },
    keeper,
  });

  const hasChat = useHasChat();
  const caret = useRef<number | undefined>(undefined);
  // The caret is set before the state, because the field reads it when it mounts. Without a
  // position it ends up behind the last letter.
  const edit = (at?: number) => {
    caret.current = at;
    setEditing(true);
  };
  // A card that was just begun and is left empty goes away again, unless the focus went to a
  // button: then it stays for the tool. In the other cases a changed draft is saved, and an
  // unchanged one makes no save. The state is read from the store, as the draft of this render may
  // be behind.
  const finish = (isAtTool: boolean) => {
    if (!isEditing) return;
    setEditing(false);
    const isBegun = surface?.engine.state.getState().begunText === node.id;
    if (isBegun && !isAtTool && editor.state.getState().draft === '') remove();
    else if (editor.state.getState().isDirty) void editor.saveTextNode();
  };
  // Works on the draft, so unsaved words are part of it. If the result equals what an empty draft
  // would give, the field opens with the caret at its end and the save waits until it is left;
  // otherwise the change is saved at once.
  const makeHeading = () => {
    const text = toggledHeading(editor.state.getState().draft);
    editor.write(text);
    // Its words are still to come.
    if (text === toggledHeading('')) edit(text.length);
    else void editor.saveTextNode();
  };
  // A failed split counts as no clips, so the view stays where it is. After a successful one it is
  // moved to show the card together with its new clips.
  const split = async () => {
    if (locked) return;
    // The card says why the script can't be stored.
    const clipIds = await splitShots(editor, editing, node.id).catch(() => []);
    if (clipIds.length > 0) surface?.engine.showAll([node.id, ...clipIds]);
  };
  // Puts the current draft into a copy of the node, so the file holds what is on the card even
  // before it is saved.
  const download = () => {
    const { draft: text } = editor.state.getState();
    const file = textFileOf({ ...node, data: { ...node.data, text } }, title);
    saveFile(file, file.name);
  };
  const tools: NodeToolbarTool[] = [
    { id: 'edit', label: '编辑', icon: PencilLine, disabled: isEditing },
    { id: 'heading', label: '大标题', icon: Heading },
    { id: 'versions', label: '版本', icon: FileClock, readOnlySafe: true, popup: 'dialog' },
    ...(hasChat ? [{ id: 'generate', label: 'AI 写作', icon: Sparkles, popup: 'dialog' as const }] : []),
    ...(shotScriptOf(node).trim() ? [{ id: 'shots', label: '拆分镜头', icon: Scissors }] : []),
  ];
  // The dialog of the versions is opened by the editor and leaves activeTool alone. What reaches
  // the last branch is a panel of the card: picking 'generate' opens it, picking it again closes
  // it.
  const pick = (tool: string) => {
    if (tool === 'edit') edit();
    else if (tool === 'heading') makeHeading();
    else if (tool === 'versions') void editor.openTextNodeVersions();
    else if (tool === 'shots') void split();
    else setActiveTool(activeTool === tool ? null : tool);
  };

  const place = useMemo(() => previewStyle(node.size), [node.size]);
  const body = (
    <>
      {isEditing && !locked ? (
        <TextDraft
          style={place}
          draft={draft}
          caret={caret.current}
          onWrite={editor.write}
          onFinish={finish}
          onPause={() => {
            // Saves but goes on editing: the field stays open, unlike after onFinish.
            if (editor.state.getState().isDirty) void editor.saveTextNode();
          }}
          onLeave={() => {
            surface?.engine.stepBack();
            surface?.engine.focusCard(node.id);
          }}
          label={title}
        />
      ) : props.compactPreview ? (
        <div className="text-card-picture" style={place}>
          <NodeOverview node={node} />
        </div>
      ) : (
        <TextPreview
          size={node.size}
          text={draft}
          placeholder={locked ? '暂无内容' : '双击开始输入'}
          canEdit={isSelected && !locked}
          onEdit={edit}
        />
      )}
      {message && (
        <div className="text-card-message" role="alert">
          <p>{t(message)}</p>
          {isDirty && !locked && (
            <button type="button" disabled={isBusy} onClick={() => void editor.saveTextNode()}>
              {t('重试')}
            </button>
          )}
        </div>
      )}
      <TextDraftOffer keeper={keeper} readOnly={locked} />
      <TextDocumentDialog editor={editor} title={title} readOnly={locked} />
    </>
  );
  const toolbar = (anchor: RefObject<HTMLDivElement | null>) => (
    <>
      <TextTools tools={tools} toolbarRef={anchor} disabled={locked} activeTool={activeTool} onPick={pick} />
      <NodeActionBar
        actionPrefix={ACTION_PREFIX}
        disabled={locked}
        materialAvailable={draft !== ''}
        promoteAvailable={false}
        clipActionVisible={false}
        showPromoteLabel={false}
        onAddToChat={onAddToChat}
        onDownload={draft === '' ? undefined : download}
        onFullscreen={() => void editor.openTextNodeVersions()}
        onDelete={remove}
      />
      <TextGenerationPanel
        open={activeTool === 'generate'}
        anchor={anchor}
        node={node}
        onClose={() => setActiveTool(null)}
      />
    </>
  );
  return renderNodeFrame(props, title, Type, body, 'text', {
    actionId: ACTION_PREFIX,
    onDoubleClick: () => !locked && !isEditing && edit(),
    renderToolbarTools: toolbar,
  });
}

/**
 * What the card supplies to the editor. The documents are left out, since textNodeEditor derives
 * them from the canvas and the node.
 */
type EditedText = Omit<EditedCard, 'documents'> & { canvasId: string };

/**
 * Hands the editor a function in place of values, so each call sees the card as last rendered. The
 * canvasId is taken out of the result and serves to find the documents, which are looked up when
 * the editor asks for them.
 */
function textNodeEditor(card: RefObject<EditedText>): TextNodeEditor {
  return createTextNodeEditor(() => {
    const { canvasId, ...text } = card.current;
    const { projectId, node } = text;
    return { ...text, documents: () => getTextNodeDocuments({ projectId, canvasId }, node.id) };
  });
}

function TextTools(props: {
  tools: readonly NodeToolbarTool[];
  toolbarRef: RefObject<HTMLDivElement | null>;
  disabled: boolean;
  activeTool: string | null;
  onPick: (tool: string) => void;
}) {
  const { pinned, showNames } = useNodeToolbarToolPreference('text', PINNED, true);
  return (
    <NodeToolbarTools
      {...props}
      actionPrefix={ACTION_PREFIX}
      owner="text"
      pinned={pinned}
      defaultPinned={PINNED}
      showNames={showNames}
      clipActionVisible={false}
    />
  );
}

/**
 * Field, picture and preview share this style, so the text keeps its place when one gives way to
 * another. The transform comes after the layout: at a width of 200 and a scale of 1.5, lines break
 * at 200 and look 300 wide.
 */
function previewStyle(size: Size): CSSProperties {
  const { left, top, width, height, scaleX, scaleY } = previewPlace(size);
  return { left, top, width, height, transform: `scale(${scaleX},${scaleY})` };
}

function TextPreview({
  size,
  text,
  placeholder,
  canEdit,
  onEdit,
}: {
  size: Size;
  text: string;
  placeholder: string;
  canEdit: boolean;
  onEdit: (caret: number | undefined) => void;
}) {
  const t = useTranslate();
  // The press that selects the card does not open its text as well.
  const wasReady = useRef(false);
  const { width, height } = previewPlace(size);
  // The bound on the text follows from the lines that fit: with 10 lines at a width of 240, at
  // most 2400 characters are split into blocks and drawn.
  const { lines, end } = previewTextExtent(height);
  // No letter is narrower than a pixel. What nobody sees below the last line would hold up the page: a whole book may stand there.
  const shown = text.slice(0, Math.ceil(lines * width));
  const blocks = useMemo(() => [...textBlocks(shown)], [shown]);
  // Plain text is cut by a line clamp. With a heading in it, display 'block' puts the clamp out of
  // effect, and the height alone limits what is seen.
  const hasHeadings = blocks.some(({ level }) => level > 0);
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: by keyboard the toolbar's tool does the same
    // biome-ignore lint/a11y/noStaticElementInteractions: it is a short cut of the pointer
    <div
      className="text-card-text text-card-preview"
      style={{
        ...previewStyle(size),
        ...(hasHeadings
          ? { display: 'block', height: height - TEXT_INSET / 2 }
          : { height: end, WebkitLineClamp: lines }),
      }}
      data-empty={text === '' || undefined}
      onPointerDown={() => {
        // Remembers whether the card was ready when the press began. On an unselected card this is
        // false, so the click that follows opens nothing even if canEdit has turned true by then;
        // the next press finds it true.
        wasReady.current = canEdit;
      }}
      onClick={(event) => wasReady.current && canEdit && onEdit(clickedOffset(event))}
    >
      {hasHeadings
        ? blocks.map(({ text: words, level, from }) => (
            <div key={from} data-level={level} data-from={from}>
              {/* The last line break of a block isn't shown: an empty line needs one more. */}
              <TextWords text={`${words}\n`} from={from} />
            </div>
          ))
        : (shown && <TextWords text={shown} from={0} />) || t(placeholder)}
    </div>
  );
}

/** What is strong stands so, without its marks; each part knows its place in the text. */
function TextWords({ text, from }: { text: string; from: number }) {
  // The search for the marks spares most of the work on plain text. Marks alone don't make a part
  // strong, so the parts are checked as well, and text without strong parts is returned as it is,
  // without elements around it.
  const parts = text.includes('**') ? strongParts(text) : [];
  if (!parts.some(({ isStrong }) => isStrong)) return text;
  return parts.map((part) => {
    const Part = part.isStrong ? 'strong' : 'span';
    return (
      <Part key={part.from} data-from={from + part.from}>
        {part.text}
      </Part>
    );
  });
}

/** The letter under the pointer: the caret goes there. */
function clickedOffset({ clientX, clientY, currentTarget }: MouseEvent): number | undefined {
  // Where the browser lacks this call, or the point hits nothing inside the preview, the result is
  // undefined and the caret goes to the end of the text.
  const position = document.caretPositionFromPoint?.(clientX, clientY);
  if (!position || !currentTarget.contains(position.offsetNode)) return undefined;
  // The offset counts within one piece of text, so the start of the nearest marked element is
  // added. In a part that begins at 5 of a block from 100, data-from is 105, and a click behind
  // its second letter gives 107. Plain text has no such element here and counts from 0. On the
  // placeholder of an empty card the number may exceed the draft; setSelectionRange then stops at
  // its end.
  const block = position.offsetNode.parentElement?.closest<HTMLElement>('[data-from]');
  return Number(block?.dataset.from ?? 0) + position.offset;
}

/** A long text opens at its beginning, wherever the caret is. */
function showCaret(area: HTMLTextAreaElement, caret: number): void {
  const { top, height } = textareaCaretPosition(area, caret);
  // Scrolls just far enough to bring the caret's line in at the bottom. A caret at 500, 20 high,
  // in a field 300 high moves it by 220; a caret already above the lower edge leaves the beginning
  // in view.
  if (top + height > area.clientHeight) area.scrollTop += top + height - area.clientHeight;
}

function TextDraft({
  style,
  draft,
  caret = draft.length,
  label,
  onWrite,
  onFinish,
  onPause,
  onLeave,
}: {
  style: CSSProperties;
  draft: string;
  caret: number | undefined;
  label: string;
  onWrite: (text: string) => void;
  /** At one of the card's tools, one hasn't left it. */
  onFinish: (isAtTool: boolean) => void;
  /** One looks into another window, perhaps for what belongs here, and goes on afterwards. */
  onPause: () => void;
  /** By key: the card has the keys again. */
  onLeave: () => void;
}) {
  const t = useTranslate();
  const area = useRef<HTMLTextAreaElement>(null);
  // One mounted field reports its end once. Without this, the blur that follows a closing key
  // could save a second time, since the card's own isEditing may still be that of the same render.
  // Editing again mounts a new field, with a new mark.
  const isDone = useRef(false);
  const wasPressed = useRef(false);
  const finish = (isAtTool = false) => {
    // Leaving by key takes the focus away as well.
    if (!isDone.current) onFinish(isAtTool);
    isDone.current = true;
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: the caret is put in its place once
  useLayoutEffect(() => {
    let frame = 0;
    const begin = () => {
      const field = area.current;
      // Focusing would otherwise make the browser scroll the field into view and shift what
      // surrounds it. A field that is not shown can't take the focus, which is why the attempt is
      // repeated frame by frame until it holds.
      field?.focus({ preventScroll: true });
      // A card that was too small to work in comes into sight a few frames later.
      if (field && field !== document.activeElement) frame = requestAnimationFrame(begin);
      else if (field) {
        field.setSelectionRange(caret, caret);
        showCaret(field, caret);
      }
    };
    begin();
    // A field that goes away before it got the focus must not go on trying.
    return () => cancelAnimationFrame(frame);
  }, []);
  const onKeyDown = (event: KeyboardEvent) => {
    // Its keys are not the canvas's.
    event.stopPropagation();
    // Escape keeps the text just as Ctrl or Cmd with Enter does; neither discards anything. Enter
    // alone remains a line break.
    const ends = event.key === 'Escape' || (event.key === 'Enter' && (event.ctrlKey || event.metaKey));
    // During composition these keys belong to the input method, which confirms or cancels its word
    // with them.
    if (!ends || isComposing(event.nativeEvent)) return;
    event.preventDefault();
    // Finishing comes first: onLeave moves the focus to the card, and the blur from that finds the
    // end already reported.
    finish();
    onLeave();
  };
  return (
    <DraftArea
      area={area}
      className="text-card-text text-card-input nowheel"
      style={style}
      aria-label={label}
      data-own-escape=""
      data-level={levelOfLine(draft)}
      placeholder={t('输入文本')}
      draft={draft}
      spellCheck={false}
      onWrite={onWrite}
      onKeyDown={onKeyDown}
      onMouseDown={(event) => {
        // The second press of the double click that opened the text would mark a word, and the next key replace it.
        if (event.detail > 1 && !wasPressed.current) event.preventDefault();
        else wasPressed.current = true;
      }}
      onBlur={({ currentTarget, relatedTarget }) => {
        // When the whole window loses the focus, the field remains the document's active element,
        // so this is a pause. When the focus moves within the page, it no longer is, and editing
        // ends; a button as the new target counts as a tool, which keeps an empty new card from
        // being removed.
        if (document.activeElement === currentTarget) onPause();
        else finish(relatedTarget instanceof HTMLButtonElement);
      }}
    />
  );
}
