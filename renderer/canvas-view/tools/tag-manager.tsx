/*
 * Lists the tags of the canvas in a popover and lets the user lay them on the selected nodes, take
 * them off, rename, locate or export them. `TagControl` holds the open state, and
 * `CanvasTagManager` derives its list from the document on each render, so no second copy of the
 * tags has to be kept in step. Changes to tags pass through `edit`, which hands an updater to
 * `updateCanvas` and does nothing on a locked canvas. Adding and renaming check the name first and
 * share one fault message below the form.
 */
import { Check, Download, LocateFixed, Pencil, Tag, Trash2 } from 'lucide-react';
import { type FormEvent, useRef, useState } from 'react';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { groupColourValue } from '../../../config/canvas-model/groups/group-colours.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { CANVAS_LOCKED_LABEL } from '../../canvas-engine/edits/canvas-lock.ts';
import {
  type CanvasTag,
  canvasTags,
  keywordTag,
  renameTag,
  tagKey,
  tagNameFault,
  tagNodes,
} from '../../canvas-engine/edits/canvas-tags.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { saveFile } from '../../media/save-file.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { useExclusivePopover } from '../../ui/surfaces/exclusive-popover.ts';
import { Popover } from '../../ui/surfaces/popover.tsx';
import { isComposing } from '../../ui/surfaces/surface-stack.ts';
import { useCanvasCards } from '../cards/canvas-cards.ts';
import { useCanvasDocument, useCanvasSelection } from '../cards/use-canvas-document.ts';
import './tag-manager.css';

/**
 * Limits both the field for a new tag and the one for renaming. The browser counts UTF-16 units
 * for `maxLength`, so an emoji outside the basic plane uses up two of the twelve.
 */
const MAX_LETTERS = 12;

/** The button that opens the tags of the canvas. */
export function TagControl({ onLocate }: { onLocate: (ids: readonly string[]) => void }) {
  const trigger = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  const close = () => setOpen(false);
  useExclusivePopover('canvas-tag-manager', isOpen, close);
  return (
    <>
      <IconButton
        ref={trigger}
        icon={Tag}
        label="标签"
        tooltipSide="top"
        actionId="canvas.tags"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      />
      <Popover open={isOpen} anchor={trigger} label="标签" side="top" width={320} onClose={close}>
        <CanvasTagManager onLocate={onLocate} />
      </Popover>
    </>
  );
}

/** Lays tags on the selected nodes, finds what carries them, and keeps their names. */
export function CanvasTagManager({ onLocate }: { onLocate: (ids: readonly string[]) => void }) {
  const t = useTranslate();
  const { editing, locked } = useCanvasCards();
  const document = useCanvasDocument(editing);
  const selected = useCanvasSelection(editing);
  // The `tagKey` of the tag whose row shows a text field, or null. One value for the whole list
  // means that no two tags are renamed at once.
  const [renaming, setRenaming] = useState<string | null>(null);
  const [draft, setDraft] = useState('');
  // Written by both `add` and `rename`; a valid name in either sets it back to undefined and so
  // removes the message.
  const [fault, setFault] = useState<string>();
  // Yields false without touching the document while the canvas is locked. The updaters build on
  // the document they are given, not on the one of the last render, so a change made in between is
  // not overwritten.
  const edit = (updater: (document: CanvasDocument) => CanvasDocument) =>
    !locked && editing.updateCanvas(updater, { action: 'canvas.tags', summary: '更新节点标签' });

  // Lays a new keyword tag on all selected nodes. The draft is emptied only after the name has
  // passed, so a refused one stays in the field to be corrected.
  const add = (event: FormEvent) => {
    // Otherwise the browser would submit the form and load the page anew.
    event.preventDefault();
    const wrong = tagNameFault(document, draft);
    setFault(wrong);
    if (wrong || locked) return;
    edit((before) => tagNodes(before, selected, keywordTag(draft), true));
    setDraft('');
  };
  const rename = (tag: CanvasTag, name: string) => {
    if (renaming === null) return;
    // An unchanged name skips the check, so leaving the field untouched closes it without a
    // complaint. For a changed one the tag itself goes along as the third argument, which `add`
    // has no counterpart for.
    const wrong = name === tag.name ? undefined : tagNameFault(document, name, tag);
    setFault(wrong);
    // Returning before `setRenaming` keeps the field open with what was typed, next to the
    // message.
    if (wrong) return;
    setRenaming(null);
    // A name left as it was makes no edit, so merely opening and leaving the field does not change
    // the document.
    if (name !== tag.name) edit((before) => renameTag(before, tag, name));
  };

  return (
    <div className="tag-manager">
      <ul>
        {canvasTags(document).map(({ tag, nodeIds }) => {
          // Serves as the React key and is also what `renaming` is compared with, so it has to
          // tell the tags in the list apart.
          const key = tagKey(tag);
          const name = t(tag.name);
          // With three nodes selected and the tag on two of them, this is 2: the check mark shows,
          // but the button is not pressed, and a click lays the tag on all three. Once it is 3 of
          // 3, the next click takes the tag off them.
          const carried = selected.filter((id) => nodeIds.includes(id)).length;
          // The first condition is needed because with nothing selected 0 would equal 0 and every
          // tag would look pressed.
          const isOnAll = selected.length > 0 && carried === selected.length;
          // While locked, this explanation replaces the usual tooltip of the apply button and the
          // labels for renaming and deleting.
          const title = locked ? t(CANVAS_LOCKED_LABEL) : undefined;
          return (
            <li key={key}>
              {renaming === key ? (
                <input
                  // biome-ignore lint/a11y/noAutofocus: the user asked for this field
                  autoFocus
                  className="ui-input"
                  defaultValue={tag.name}
                  maxLength={MAX_LETTERS}
                  aria-label={t('重命名{name}', { name })}
                  data-own-escape=""
                  onBlur={(event) => rename(tag, event.currentTarget.value)}
                  onKeyDown={(event) => {
                    // Keeps the key from bubbling up to the window, where the shortcuts of the
                    // canvas listen; a Delete or a letter meant for the name could otherwise act
                    // on the cards.
                    event.stopPropagation();
                    // An Enter that confirms a candidate of an input method belongs to the
                    // composition and must not save a half-written name.
                    if (isComposing(event.nativeEvent)) return;
                    // The field is uncontrolled, so its current text is read from the element and
                    // not from state.
                    if (event.key === 'Enter') rename(tag, event.currentTarget.value);
                    if (event.key === 'Escape') setRenaming(null);
                  }}
                />
              ) : (
                <button
                  type="button"
                  className="tag-apply"
                  aria-pressed={isOnAll}
                  disabled={locked || selected.length === 0}
                  title={title ?? name}
                  onClick={() => edit((before) => tagNodes(before, selected, tag, !isOnAll))}
                >
                  <span className="tag-dot" style={{ background: groupColourValue(tag.color) }} />
                  <span className="tag-name">{name}</span>
                  {carried > 0 && <Icon icon={Check} size="menu" />}
                  <span className="tag-count">{nodeIds.length}</span>
                </button>
              )}
              <IconButton
                icon={LocateFixed}
                label={t('定位{name}', { name })}
                disabled={nodeIds.length === 0}
                onClick={() => onLocate(nodeIds)}
              />
              <IconButton
                icon={Download}
                label={t('导出{name}标签清单', { name })}
                disabled={nodeIds.length === 0}
                onClick={() =>
                  saveFile(new Blob([listOfNodes(document, nodeIds)], { type: 'text/plain' }), `${name}.txt`)
                }
              />
              {tag.kind === 'keyword' && (
                <>
                  <IconButton
                    icon={Pencil}
                    label={title ?? t('重命名{name}', { name })}
                    disabled={locked}
                    onClick={() => setRenaming(key)}
                  />
                  <IconButton
                    icon={Trash2}
                    label={title ?? t('删除{name}', { name })}
                    disabled={locked}
                    onClick={() => edit((before) => tagNodes(before, nodeIds, tag, false))}
                  />
                </>
              )}
            </li>
          );
        })}
      </ul>
      <form onSubmit={add}>
        <input
          className="ui-input"
          value={draft}
          maxLength={MAX_LETTERS}
          placeholder={t(selected.length === 0 ? '选择节点后添加标签' : '新标签')}
          aria-label={t('新标签')}
          disabled={locked || selected.length === 0}
          onChange={(event) => setDraft(event.target.value)}
        />
        <Button size="s" type="submit" disabled={locked || selected.length === 0 || draft.trim() === ''}>
          {t('添加')}
        </Button>
      </form>
      {fault && (
        <p className="ui-error" role="alert">
          {t(fault)}
        </p>
      )}
    </div>
  );
}

/**
 * Writes the nodes in the order of `ids`, title above text, with a blank line between nodes.
 * Titles and texts 'Shot', 'Rain' and '', 'End' give 'Shot\nRain\n\nEnd': `filter(Boolean)` drops
 * the empty title together with its line break.
 */
function listOfNodes(document: CanvasDocument, ids: readonly string[]): string {
  const nodes = nodesById(document);
  return ids
    .map((id) => dataOf(nodes.get(id)))
    .map(({ title, text }) => [title, text].filter(Boolean).join('\n'))
    .join('\n\n');
}
