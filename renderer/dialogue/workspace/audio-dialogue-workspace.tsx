/*
 * Puts the dialogue editor together as a modal surface: header, script, timeline, role menu and
 * repair panel. The draft, its takes and the runs come from useDialogueWorkspace, and edits go
 * back through useScriptActions, which gets callbacks here for selecting, scrolling and opening
 * menus. This component itself holds only what concerns the view: the selected line, the open menu
 * and the text waiting to be imported. An empty draft shows the import panel in place of the
 * script.
 */
import { Plus } from 'lucide-react';
import { useMemo, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { failureOf } from '../../../config/contracts/failure.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { useFocusTrap, useRestoreFocus, useSurface } from '../../ui/surfaces/focus.ts';
import { Popover } from '../../ui/surfaces/popover.tsx';
import { surfaceRoot } from '../../ui/surfaces/surface-root.ts';
import { TEXT_FIELDS } from '../../ui/surfaces/text-fields.ts';
import { lineColor } from '../draft/colors.ts';
import { dialogueMonitorSegments } from '../draft/monitor-text.ts';
import { canAddLine, changedRole } from '../draft/script-edits.ts';
import { DialogueTimeline } from '../timeline/dialogue-timeline.tsx';
import { DialogueCast } from './dialogue-cast.tsx';
import { DialogueHeader } from './dialogue-header.tsx';
import { LineComposer, type LineSpeech } from './line-composer.tsx';
import { ProseBlock } from './prose-block.tsx';
import { RepairPanel } from './repair-panel.tsx';
import { RoleMenu, type RoleMenuMode } from './role-menu.tsx';
import { ScriptImportPanel } from './script-import-panel.tsx';
import { type AudioDialogueWorkspaceProps, useDialogueWorkspace } from './use-dialogue-workspace.ts';
import { useLinePlayer } from './use-line-player.ts';
import { useScriptActions } from './use-script-actions.ts';
import { useWorkspaceKeys } from './use-workspace-keys.ts';
import './dialogue-workspace.css';

/**
 * The role menu and the repair panel share this one state, so opening one closes the other.
 */
interface OpenMenu {
  readonly kind: RoleMenuMode | 'repair-audio';
  readonly lineId?: string;
  readonly roleId?: string;
}

/** Where a dialogue of several voices is written, cast, spoken and cut. */
export function AudioDialogueWorkspace(props: AudioDialogueWorkspaceProps) {
  const { projectId, disabled, script } = props;
  const t = useTranslate();
  const root = useRef<HTMLDivElement>(null);
  // The element the open menu is attached to: the one handed to openMenu, or the line's row for a
  // repair.
  const anchor = useRef<HTMLElement | null>(null);
  const importButton = useRef<HTMLButtonElement>(null);
  const [selected, setSelected] = useState('');
  const [menu, setMenu] = useState<OpenMenu | null>(null);
  const [isImporting, setImporting] = useState(false);
  // Starts with the script from the linked text. A later change of the prop doesn't overwrite what
  // is in the field.
  const [pasted, setPasted] = useState(script);
  const work = useDialogueWorkspace(props);
  const { draft, editing, takes, run, playback, catalog, voices, models, modelId, model } = work;
  // Plays the take of a single line, apart from playback, which plays the dialogue as a whole.
  const player = useLinePlayer((error) => run.tellError(failureOf(error)));
  const openMenu = (next: OpenMenu, at: HTMLElement) => {
    // Set before the state, so that the anchor is in place when the menu renders.
    anchor.current = at;
    setMenu(next);
  };
  const rowOf = (lineId: string) => root.current?.querySelector<HTMLElement>(`[data-line-id="${lineId}"]`);
  const actions = useScriptActions({
    work,
    select: setSelected,
    play(lineId) {
      const line = draft.lines.find(({ id }) => id === lineId);
      // Uses the take the row displays, which need not be the current one. A line without a take
      // does nothing.
      const take = line && takes.displayed(line);
      if (line && take) player.toggle(line, take);
    },
    show: (lineId, focuses) =>
      requestAnimationFrame(() => {
        const row = rowOf(lineId);
        row?.scrollIntoView({ block: 'nearest' });
        // The row was brought into view above, so focusing its words must not scroll a second
        // time.
        if (focuses) row?.querySelector<HTMLElement>('.dialogue-words')?.focus({ preventScroll: true });
      }),
    openRoles: (lineId, at) => openMenu({ kind: 'assign-role', lineId }, at),
    openRepair(lineId) {
      const row = rowOf(lineId);
      // The panel needs the row as its anchor, so without one it isn't opened.
      if (row) openMenu({ kind: 'repair-audio', lineId }, row);
    },
    closeForSynthesis() {
      setMenu(null);
      // Leaves the words of a line before synthesis. Focus goes to the root and not to the page,
      // so the workspace's keys go on working.
      if (document.activeElement?.matches('.dialogue-words')) root.current?.focus({ preventScroll: true });
    },
  });

  // Shared by all line rows. The memo keeps the same object until one of its parts changes, so an
  // unrelated render doesn't hand them a new one.
  const speech = useMemo<LineSpeech>(
    () => ({
      projectId,
      catalog,
      voices,
      models,
      modelId,
      hasTones: work.hasTones,
      modelLabel: model?.label ?? (modelId || '选择模型'),
    }),
    [projectId, catalog, voices, models, modelId, model, work.hasTones],
  );

  // While disabled, undo and redo are withheld, but playing still works.
  const onKeyDown = useWorkspaceKeys(root, {
    onPlay: playback.toggle,
    onUndo: disabled ? undefined : editing.undo,
    onRedo: disabled ? undefined : editing.redo,
  });
  useRestoreFocus(true);
  useFocusTrap(true, root);
  useSurface(true, {
    // Who works on a line leaves that first, and only then the workspace.
    onEscape() {
      const { activeElement } = document;
      // isEmpty and close are declared further down, which is fine because this runs only on a key
      // press, after the render is done. In an empty draft a focused text field doesn't count as
      // writing, so Escape goes straight to close.
      const isWriting = activeElement?.matches(TEXT_FIELDS) && !isEmpty;
      if (!isWriting && !selected) {
        close();
        return;
      }
      // The first Escape leaves the field and clears the selection. The next finds neither and
      // closes the workspace.
      root.current?.focus({ preventScroll: true });
      setSelected('');
    },
  });

  // Prose without a single line counts as content too, and then the script is shown and not the
  // start page.
  const isEmpty = draft.lines.length === 0 && !draft.monitorText;
  /** What doesn't fit stays in the field. */
  const takePasted = () => {
    // A refused import ends here, with the text still in the field and the panel as it was.
    if (!actions.importText(pasted)) return;
    setPasted('');
    setImporting(false);
  };
  /** A script that was only pasted isn't dropped: its lines are shown first. */
  const isPasted = pasted.trim() !== '' && pasted !== script;
  // With an empty draft, text that differs from the linked script is imported first, and the
  // workspace stays open to show it. If the import is refused, it stays open as well. While
  // disabled nothing can be imported, so it closes at once.
  const close = () => (isEmpty && !disabled && isPasted ? takePasted() : work.close());
  // Looked up in the draft at each render, so the menu works on the line as it is now. If the line
  // is deleted this becomes undefined, and the repair panel goes with it.
  const menuLine = menu?.lineId === undefined ? undefined : draft.lines.find(({ id }) => id === menu.lineId);
  // A menu opened from the cast names its role. One opened from a line takes the line's role, and
  // so follows when another role is assigned.
  const menuRoleId = menu?.roleId ?? menuLine?.roleId;
  // The repair panel is rendered only when both the line and a take to show for it exist.
  const menuTake = menuLine && takes.displayed(menuLine);
  // Used on the start page or in the popover, never in both, since isEmpty decides between them.
  // After a file is chosen, success closes the popover and failure leaves it as it was.
  const importPanel = (
    <ScriptImportPanel
      disabled={disabled}
      text={pasted}
      onText={setPasted}
      onTake={takePasted}
      onFile={async (file) => setImporting(!(await actions.importFile(file)) && isImporting)}
    />
  );
  // Stands on the start page and below the lines, with a different label in each place.
  const addButton = (label: string) => (
    <Button
      look="quiet"
      icon={Plus}
      disabled={disabled || !canAddLine(draft)}
      actionId="dialogue.add-line"
      onClick={actions.addLine}
    >
      {t(label)}
    </Button>
  );

  // Rendered into the surface root and not in place, so the canvas around the host doesn't contain
  // it in the page. React events still bubble to the host's parents.
  return createPortal(
    <div
      ref={root}
      className="dialogue-workspace"
      data-surface=""
      data-action-ui-id="dialogue.workspace"
      role="dialog"
      aria-modal="true"
      aria-label={t('多人配音')}
      tabIndex={-1}
      onKeyDown={onKeyDown}
    >
      <DialogueHeader
        work={work}
        disabled={disabled}
        hasScript={!isEmpty}
        importButton={importButton}
        onImport={() => setImporting(true)}
        onModel={actions.line.chooseModel}
        onClose={close}
      />
      <main className="dialogue-script">
        {isEmpty ? (
          <section className="dialogue-start">
            <h3>{t('把剧本贴进来')}</h3>
            <p>{t('冒号前的名字会成为角色，冒号后的话会成为他的台词。')}</p>
            {importPanel}
            {addButton('或者从第一句写起')}
          </section>
        ) : (
          <>
            <DialogueCast
              work={work}
              disabled={disabled}
              onOpen={(roleId, at) => openMenu({ kind: 'roles', roleId }, at)}
            />
            <ol className="dialogue-lines">
              {dialogueMonitorSegments(draft).map((segment, index) => {
                // The script mixes prose and spoken lines in the order of the text. Only the
                // latter get a composer.
                if (segment.kind === 'prose') {
                  return (
                    <ProseBlock
                      // biome-ignore lint/suspicious/noArrayIndexKey: its place changes with every letter before it
                      key={`prose ${index}`}
                      segment={segment}
                      disabled={disabled}
                      onWrite={actions.writeProse}
                      onLines={actions.splitProse}
                    />
                  );
                }
                const { line } = segment;
                // This may be an older take than the current one. isCurrent below tells the row
                // whether the two are the same, and is false when there is no take.
                const take = takes.displayed(line);
                return (
                  <LineComposer
                    key={line.id}
                    line={line}
                    number={draft.lines.indexOf(line) + 1}
                    role={draft.roles.find(({ id }) => id === line.roleId)}
                    roleVoice={work.roleVoices.get(line.roleId)}
                    color={lineColor(draft, line)}
                    take={take}
                    isCurrent={take !== undefined && take === takes.current(line)}
                    isActive={line.id === selected}
                    isPlaying={player.playing === line.id}
                    isBusy={run.isBusy}
                    disabled={disabled}
                    speech={speech}
                    actions={actions.line}
                  />
                );
              })}
            </ol>
            {addButton('添加台词')}
          </>
        )}
      </main>
      <DialogueTimeline
        draft={draft}
        placements={work.placements}
        takes={takes}
        selected={selected}
        playhead={work.playhead}
        projectId={projectId}
        disabled={disabled}
        isPlaying={playback.isPlaying}
        canPlay={playback.hasMix || (!run.isBusy && draft.lines.some((line) => takes.current(line)))}
        onPlay={() => {
          // Stops a single line that is still sounding before the whole dialogue is toggled, or
          // both would be heard together.
          player.stop();
          playback.toggle();
        }}
        onStop={playback.stop}
        onSeek={playback.seek}
        onDownload={playback.download}
        actions={actions.timeline}
      />

      <Popover
        open={isImporting && !isEmpty}
        anchor={importButton}
        label="导入剧本"
        align="end"
        width={420}
        onClose={() => setImporting(false)}
      >
        {importPanel}
      </Popover>
      <RoleMenu
        open={menu !== null && menu.kind !== 'repair-audio'}
        anchor={anchor}
        mode={menu && menu.kind !== 'repair-audio' ? menu.kind : 'assign-role'}
        line={menuLine}
        role={draft.roles.find(({ id }) => id === menuRoleId)}
        draft={draft}
        voices={voices}
        roleVoice={work.roleVoices.get(menuRoleId ?? '')}
        projectId={projectId}
        disabled={disabled}
        onMode={(kind) => setMenu(menu && { ...menu, kind })}
        onRole={(roleId, patch) =>
          editing.edit((each) => changedRole(each, roleId, patch), `${roleId} ${Object.keys(patch)}`)
        }
        onLine={actions.line.change}
        onAddRole={actions.addRole}
        onAvatarFile={work.setAvatar}
        onPalette={(palette) => editing.edit((each) => ({ ...each, palette }))}
        onClose={() => setMenu(null)}
      />
      {menuLine && menuTake && (
        <RepairPanel
          open={menu?.kind === 'repair-audio'}
          anchor={anchor}
          take={menuTake}
          disabled={disabled || run.isBusy}
          onApply={(selection) => work.repair(menuLine, menuTake, selection, () => setMenu(null))}
          onClose={() => setMenu(null)}
        />
      )}
    </div>,
    surfaceRoot(),
  );
}
