import { AudioLines, CircleStop, FileInput, Plus, Redo2, Undo2 } from 'lucide-react';
import { type KeyboardEvent, useMemo, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { AudioDialogueRole } from '../../../config/contracts/media/dialogue-draft.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { VoiceProblem } from '../../nodes/audio/audio-composer.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { useFocusTrap, useRestoreFocus, useSurface } from '../../ui/surfaces/focus.ts';
import { Popover } from '../../ui/surfaces/popover.tsx';
import { surfaceRoot } from '../../ui/surfaces/surface-root.ts';
import { lineColor, roleColor } from '../draft/colors.ts';
import {
  dialogueMonitorSegments,
  linesFromProse,
  removeDialogueLine,
  withProse,
} from '../draft/monitor-text.ts';
import {
  canAddLine,
  changedLine,
  changedRole,
  newLine,
  newRole,
  withRoleForLine,
} from '../draft/script-edits.ts';
import { readDialogueScriptFile } from '../draft/script-file.ts';
import { importScript } from '../draft/script-import.ts';
import { remapDialogueCues, withSentenceCue } from '../draft/sentence-cues.ts';
import { roleDefaultVoice } from '../speech/voice-choices.ts';
import { DialogueTimeline, type TimelineActions } from '../timeline/dialogue-timeline.tsx';
import { RoleFace } from '../timeline/role-face.tsx';
import { changedTrack, withLinePlaced, withNewTrack, withoutTrack } from '../timeline/track-edits.ts';
import { type LineActions, LineComposer, type LineSpeech } from './line-composer.tsx';
import { ProseBlock } from './prose-block.tsx';
import { RepairPanel } from './repair-panel.tsx';
import { RoleMenu, type RoleMenuMode } from './role-menu.tsx';
import { ScriptImportPanel } from './script-import-panel.tsx';
import { type AudioDialogueWorkspaceProps, useDialogueWorkspace } from './use-dialogue-workspace.ts';
import { useLinePlayer } from './use-line-player.ts';
import './dialogue-workspace.css';

interface OpenMenu {
  readonly kind: RoleMenuMode | 'repair-audio';
  readonly lineId?: string;
  readonly roleId?: string;
}

const TEXT_FIELD = 'input, textarea, [contenteditable="true"]';

/** Where a dialogue of several voices is written, cast, spoken and cut. */
export function AudioDialogueWorkspace(props: AudioDialogueWorkspaceProps) {
  const { projectId, disabled } = props;
  const t = useTranslate();
  const root = useRef<HTMLDivElement>(null);
  const anchor = useRef<HTMLElement | null>(null);
  const importButton = useRef<HTMLButtonElement>(null);
  const [selected, setSelected] = useState('');
  const [menu, setMenu] = useState<OpenMenu | null>(null);
  const [isImporting, setImporting] = useState(false);
  const work = useDialogueWorkspace(props);
  const { draft, editing, takes, run, playback, catalog, voices, models, modelId, model } = work;
  const player = useLinePlayer((error) => run.tellError(failureOf(error)));
  const isLocked = disabled;

  const newest = useRef({ work, player });
  newest.current = { work, player };
  const lineOf = (lineId: string) =>
    newest.current.work.editing.latest().lines.find(({ id }) => id === lineId);
  const openMenu = (next: OpenMenu, at: HTMLElement) => {
    anchor.current = at;
    setMenu(next);
  };
  const show = (lineId: string, focuses: boolean) =>
    requestAnimationFrame(() => {
      const row = root.current?.querySelector(`[data-line-id="${lineId}"]`);
      row?.scrollIntoView({ block: 'nearest' });
      if (focuses) row?.querySelector<HTMLElement>('.dialogue-words')?.focus({ preventScroll: true });
    });

  // biome-ignore lint/correctness/useExhaustiveDependencies: they read what is newest, and stay the same for all lines
  const lineActions = useMemo<LineActions>(() => {
    const edit = (...change: Parameters<typeof editing.edit>) => newest.current.work.editing.edit(...change);
    return {
      change: (lineId, patch) =>
        edit(
          (each) => changedLine(each, lineId, (line) => ({ ...line, ...patch })),
          `${lineId} ${Object.keys(patch)}`,
        ),
      write: (lineId, text) =>
        edit(
          (each) =>
            changedLine(each, lineId, (line) => ({ ...line, text, ...remapDialogueCues(line, text) })),
          `${lineId} text`,
        ),
      tone: (lineId, { sentence, words }, label) =>
        edit((each) =>
          changedLine(each, lineId, (line) =>
            withSentenceCue(line, sentence, label, words ?? line.cueRanges?.[sentence]),
          ),
        ),
      speak: (lineId) => newest.current.work.speak([lineId]),
      play(lineId) {
        const line = lineOf(lineId);
        const take = line && newest.current.work.takes.displayed(line);
        if (line && take) newest.current.player.toggle(line, take);
      },
      repair(lineId) {
        const row = root.current?.querySelector<HTMLElement>(
          `[data-line-id="${lineId}"] .dialogue-line-take`,
        );
        if (row) openMenu({ kind: 'repair-audio', lineId }, row);
      },
      keep(lineId) {
        const line = lineOf(lineId);
        if (line) newest.current.work.keepTake(line);
      },
      remove: (lineId) => edit((each) => removeDialogueLine(each, lineId)),
      select: setSelected,
      assignRole: (lineId, at) => openMenu({ kind: 'assign-role', lineId }, at),
      chooseModel: (id) => edit((each) => ({ ...each, modelId: id })),
    };
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  const timelineActions = useMemo<TimelineActions>(() => {
    const edit = (...change: Parameters<typeof editing.edit>) => newest.current.work.editing.edit(...change);
    return {
      select(lineId) {
        setSelected(lineId);
        show(lineId, false);
      },
      move: (lineId, startMs, trackId) =>
        edit((each) => withLinePlaced(each, lineId, startMs, trackId), `${lineId} place`),
      cut: (line) => edit((each) => changedLine(each, line.id, () => line), `${line.id} cut`),
      remove: lineActions.remove,
      write: (lineId) => show(lineId, true),
      addTrack: () => edit(withNewTrack),
      changeTrack: (trackId, patch) => edit((each) => changedTrack(each, trackId, patch)),
      removeTrack: (trackId) => edit((each) => withoutTrack(each, trackId)),
    };
  }, [lineActions]);

  const speech = useMemo<LineSpeech>(
    () => ({
      ...{ projectId, catalog, voices, models, modelId, hasTones: work.hasTones },
      modelLabel: model?.label ?? (modelId || '选择模型'),
    }),
    [projectId, catalog, voices, models, modelId, model, work.hasTones],
  );

  const importText = (text: string): boolean => {
    try {
      editing.edit((each) => importScript(each, text));
    } catch (error) {
      run.tellError(failureOf(error));
      return false;
    }
    run.tellError(undefined);
    setImporting(false);
    return true;
  };
  const importFile = async (file: File) => {
    try {
      const { format, text } = await readDialogueScriptFile(file);
      if (format === 'text') importText(text);
      else {
        // Prose and lines stand mixed in such a file: it is all kept, and what is spoken is marked in it.
        editing.edit((each) => ({
          ...each,
          monitorText: [each.monitorText, text].filter(Boolean).join('\n'),
        }));
        run.tellError(undefined);
        setImporting(false);
      }
    } catch (error) {
      run.tellError(failureOf(error));
    }
  };
  const addLine = () => {
    const before = editing.latest().lines.at(-1);
    const line = newLine({ roleId: before?.roleId ?? '' });
    editing.edit((each) => ({ ...each, lines: [...each.lines, line] }));
    setSelected(line.id);
    show(line.id, true);
  };
  const newRoleFor = (lineId: string) => {
    const role = newRole('');
    const name = t('角色 {number}', { number: draft.roles.length + 1 });
    editing.edit((each) => withRoleForLine(each, lineId, { ...role, name }));
  };

  const onKeyDown = (event: KeyboardEvent) => {
    const target = event.target as HTMLElement;
    if (target.closest(TEXT_FIELD)) return;
    const isStep = (event.ctrlKey || event.metaKey) && /^[zy]$/i.test(event.key);
    if (isStep) {
      event.preventDefault();
      const isRedo = event.key.toLowerCase() === 'y' || event.shiftKey;
      (isRedo ? editing.redo : editing.undo)?.();
    } else if (
      event.key === ' ' &&
      !target.closest('button, input, select, [role="menu"], [role="listbox"]')
    ) {
      event.preventDefault();
      playback.toggle();
    }
  };
  useRestoreFocus(true);
  useFocusTrap(true, root);
  useSurface(true, { onEscape: work.close });

  const segments = dialogueMonitorSegments(draft);
  const isEmpty = draft.lines.length === 0 && !draft.monitorText;
  const { missing } = takes;
  const menuLine = menu?.lineId === undefined ? undefined : draft.lines.find(({ id }) => id === menu.lineId);
  const menuRoleId = menu?.roleId ?? menuLine?.roleId;
  const menuTake = menuLine && takes.displayed(menuLine);
  const spoken = new Set(draft.lines.map(({ roleId }) => roleId));
  const cast = draft.roles.filter(({ id }) => spoken.has(id));
  const saveNotice = run.error ?? run.status;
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
      <header className="dialogue-header">
        <h2>{t('多人配音')}</h2>
        {isLocked && <span className="dialogue-locked">{t('画布已锁定')}</span>}
        {saveNotice && (
          <p className="dialogue-notice" role={run.error ? 'alert' : 'status'}>
            {t(saveNotice)}
            {work.leave && (
              <Button size="s" onClick={work.leave} actionId="dialogue.leave">
                {t('不保存，直接关闭')}
              </Button>
            )}
          </p>
        )}
        <div>
          <IconButton icon={Undo2} label="撤销" disabled={isLocked || !editing.undo} onClick={editing.undo} />
          <IconButton icon={Redo2} label="重做" disabled={isLocked || !editing.redo} onClick={editing.redo} />
          <Button
            ref={importButton}
            size="s"
            icon={FileInput}
            disabled={isLocked || isEmpty}
            aria-haspopup="dialog"
            actionId="dialogue.import"
            onClick={() => setImporting(true)}
          >
            {t('导入剧本')}
          </Button>
          {models.length > 0 && (
            <SettingsSelect
              label="语音模型"
              value={modelId}
              options={models.map(({ id, label }) => ({ value: id, label }))}
              disabled={isLocked || run.isBusy}
              actionUiId="dialogue.model"
              onChange={lineActions.chooseModel}
            />
          )}
          {run.isBusy ? (
            <Button size="s" icon={CircleStop} actionId="dialogue.stop-run" onClick={run.stop}>
              {t('停止')}
            </Button>
          ) : (
            <Button
              size="s"
              icon={AudioLines}
              disabled={isLocked || missing.length === 0 || takes.isRestoring}
              actionId="dialogue.speak-all"
              onClick={() => work.speak(missing)}
            >
              {missing.length > 0 ? t('生成缺少的 {count} 句', { count: missing.length }) : t('全部已生成')}
            </Button>
          )}
          <Button
            look="primary"
            size="s"
            disabled={run.isBusy || takes.isRestoring}
            actionId="dialogue.close"
            onClick={work.close}
          >
            {t('完成')}
          </Button>
        </div>
      </header>

      <main className="dialogue-script">
        {isEmpty ? (
          <section className="dialogue-start">
            <h3>{t('把剧本贴进来')}</h3>
            <p>{t('冒号前的名字会成为角色，冒号后的话会成为他的台词。')}</p>
            <ScriptImportPanel
              disabled={isLocked}
              onText={importText}
              onFile={(file) => void importFile(file)}
            />
            <Button
              look="quiet"
              icon={Plus}
              disabled={isLocked}
              actionId="dialogue.add-line"
              onClick={addLine}
            >
              {t('或者从第一句写起')}
            </Button>
          </section>
        ) : (
          <>
            <div className="dialogue-cast">
              {cast.map((role) => (
                <CastMember
                  key={role.id}
                  role={role}
                  projectId={projectId}
                  color={roleColor(draft, role.id)}
                  voice={
                    roleDefaultVoice(draft, { roleId: role.id }, catalog, voices)?.label ??
                    (catalog.status === 'loading' ? '' : '选择音色')
                  }
                  isLacking={!roleDefaultVoice(draft, { roleId: role.id }, catalog, voices)}
                  onOpen={(at) => openMenu({ kind: 'roles', roleId: role.id }, at)}
                />
              ))}
              {models.length === 0 && <p role="status">{t('请先打开项目并选择可用的本地语音模型。')}</p>}
              {models.length > 0 && catalog.status === 'unavailable' && (
                <VoiceProblem
                  problem={catalog.message || '请先选择可用的本地语音模型。'}
                  voices={work.voiceCatalog}
                  disabled={isLocked}
                />
              )}
            </div>
            <ol className="dialogue-lines">
              {segments.map((segment) => {
                if (segment.kind === 'prose') {
                  return (
                    <ProseBlock
                      key={`prose ${segment.start}`}
                      segment={segment}
                      disabled={isLocked}
                      onWrite={(range, text) => editing.edit((each) => withProse(each, range, text), 'prose')}
                      onLines={(range) => {
                        try {
                          editing.edit((each) => linesFromProse(each, range));
                        } catch (error) {
                          run.tellError(failureOf(error));
                        }
                      }}
                    />
                  );
                }
                const { line } = segment;
                const take = takes.displayed(line);
                return (
                  <LineComposer
                    key={line.id}
                    line={line}
                    number={draft.lines.indexOf(line) + 1}
                    role={draft.roles.find(({ id }) => id === line.roleId)}
                    roleVoice={roleDefaultVoice(draft, line, catalog, voices)}
                    color={lineColor(draft, line)}
                    take={take}
                    isCurrent={take !== undefined && take === takes.current(line)}
                    isActive={line.id === selected}
                    isPlaying={player.playing === line.id}
                    isBusy={run.isBusy}
                    disabled={isLocked}
                    speech={speech}
                    actions={lineActions}
                  />
                );
              })}
            </ol>
            <Button
              look="quiet"
              icon={Plus}
              disabled={isLocked || !canAddLine(draft)}
              actionId="dialogue.add-line"
              onClick={addLine}
            >
              {t('添加台词')}
            </Button>
          </>
        )}
      </main>

      <DialogueTimeline
        draft={draft}
        placements={work.placements}
        takeOf={takes.displayed}
        selected={selected}
        playhead={work.playhead}
        projectId={projectId}
        disabled={isLocked}
        isPlaying={playback.isPlaying}
        hasMix={playback.hasMix}
        canPlay={playback.hasMix || (!run.isBusy && draft.lines.some((line) => takes.current(line)))}
        onPlay={() => {
          player.stop();
          playback.toggle();
        }}
        onStop={playback.stop}
        onSeek={playback.seek}
        onDownload={playback.download}
        actions={timelineActions}
      />

      <Popover
        open={isImporting}
        anchor={importButton}
        label="导入剧本"
        align="end"
        width={420}
        onClose={() => setImporting(false)}
      >
        <ScriptImportPanel disabled={isLocked} onText={importText} onFile={(file) => void importFile(file)} />
      </Popover>
      <RoleMenu
        open={menu !== null && menu.kind !== 'repair-audio'}
        anchor={anchor}
        mode={menu && menu.kind !== 'repair-audio' ? menu.kind : 'assign-role'}
        line={menuLine}
        role={draft.roles.find(({ id }) => id === menuRoleId)}
        draft={draft}
        voices={voices}
        projectId={projectId}
        disabled={isLocked}
        onMode={(kind) => setMenu(menu && { ...menu, kind })}
        onRole={(roleId, patch) =>
          editing.edit((each) => changedRole(each, roleId, patch), `${roleId} ${Object.keys(patch)}`)
        }
        onLine={lineActions.change}
        onAddRole={newRoleFor}
        onAvatarFile={work.setAvatar}
        onPalette={(palette) => editing.edit((each) => ({ ...each, palette }))}
        onClose={() => setMenu(null)}
      />
      {menuLine && menuTake && (
        <RepairPanel
          open={menu?.kind === 'repair-audio'}
          anchor={anchor}
          line={menuLine}
          take={menuTake}
          disabled={isLocked || run.isBusy}
          onApply={(selection) => work.repair(menuLine, menuTake, selection, () => setMenu(null))}
          onClose={() => setMenu(null)}
        />
      )}
    </div>,
    surfaceRoot(),
  );
}

interface CastMemberProps {
  role: AudioDialogueRole;
  projectId: string;
  color: string;
  voice: string;
  isLacking: boolean;
  onOpen: (anchor: HTMLElement) => void;
}

/** A role with its voice, to be set up at one press. */
function CastMember({ role, projectId, color, voice, isLacking, onOpen }: CastMemberProps) {
  const t = useTranslate();
  return (
    <button
      type="button"
      className="dialogue-cast-member"
      data-lacking={isLacking || undefined}
      aria-haspopup="dialog"
      data-action-ui-id="dialogue.cast"
      onClick={({ currentTarget }) => onOpen(currentTarget)}
    >
      <RoleFace projectId={projectId} role={role} color={color} />
      <span>
        <strong dir="auto">{t(role.name) || t('未命名角色')}</strong>
        <small>{t(voice)}</small>
      </span>
    </button>
  );
}
