/*
 * Shows the agent's memory for reading, filtering, editing and deleting, together with its
 * snapshots, a compaction preview and four memory switches. The list and the snapshot group
 * receive the same controller, so both draw from one store: clicks call controller methods or set
 * store fields, and the subscribed components render again from the result. Filters and the entry
 * being edited live in that store too, not in component state. The switches take another path,
 * reading the settings draft and writing through the settings controller. Entries are loaded once
 * the section is mounted.
 */
import { Plus, RefreshCw, Trash2 } from 'lucide-react';
import { useEffect } from 'react';
import { useStore } from 'zustand';
import { useLanguage, useTranslate } from '../../i18n/language.tsx';
import { minuteText } from '../../i18n/times.ts';
import {
  createMemoryEntryDraft,
  filteredMemories,
  kindOf,
  type MemoryEntry,
} from '../../settings/memory-entry.ts';
import { Button } from '../../ui/controls/button.tsx';
import { TextArea, TextField } from '../../ui/controls/field.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { SegmentedChoice } from '../../ui/controls/segmented-choice.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { SettingsSwitch } from '../../ui/controls/switch.tsx';
import { SettingsFeedback, useSettings, useSettingsDraft, useSettingsService } from '../settings-context.tsx';
import { SettingsGroup, SettingsRow } from '../widgets.tsx';
import { createUserMemoryController, type UserMemoryController } from './memory-controller.ts';
import './memory-section.css';

/**
 * 'all' has to stay first: the filter offers the whole list, while MemoryEditor takes slice(1),
 * since an entry belongs to a project or to the user but never to both.
 */
const SCOPES = [
  { value: 'all', label: '全部' },
  { value: 'project', label: '项目' },
  { value: 'user', label: '用户' },
] as const;
/**
 * Each pair is a settings key and its label. The key does three jobs: it reads the draft, names
 * the setting that is written, and ends the action id, as in settings.memory.loadUserMemory.
 */
const SWITCHES = [
  ['loadUserMemory', '使用用户记忆'],
  ['autoMemoryFeedback', '自动记录反馈'],
  ['memoryCompactionEnabled', '自动整理记忆'],
  ['autoSkillCrystallization', '自动沉淀技能'],
] as const;
const KIND_LABELS: Readonly<Record<string, string>> = { preference: '偏好' };
/**
 * A kind without a label is shown under its own name: 'preference' becomes 偏好, while a kind such
 * as 'x' stays 'x'. New kinds therefore appear in the menu without a change here.
 */
const kindLabel = (kind: string) => KIND_LABELS[kind] ?? kind;

/** What the agent remembers, to be read and corrected. */
export function MemorySection() {
  // Taken once here and passed down, so that an edit made in the list and a snapshot taken below
  // act on the same state.
  const memory = useSettingsService(createUserMemoryController);
  const settings = useSettings();
  // Values are read from the draft and written through settings.set. A key that is null or
  // undefined in the draft shows its switch as on, while a stored false stays off.
  const draft = useSettingsDraft();
  // void drops the promise, because React would take whatever an effect returns for its cleanup
  // function.
  useEffect(() => void memory.loadOnce(), [memory]);
  return (
    <>
      <MemoryList memory={memory} />
      <SettingsFeedback line="memory" />
      <Snapshots memory={memory} />
      <SettingsGroup title="Agent 与记忆">
        {SWITCHES.map(([key, label]) => (
          <SettingsRow key={key} label={label}>
            <SettingsSwitch
              label={label}
              checked={draft[key] ?? true}
              actionId={`settings.memory.${key}`}
              onChange={(value) => settings.set(key, value)}
            />
          </SettingsRow>
        ))}
      </SettingsGroup>
    </>
  );
}

function MemoryList({ memory }: { memory: UserMemoryController }) {
  const t = useTranslate();
  // Subscribes to the whole state, since filteredMemories below reads the query and both filters
  // out of it.
  const state = useStore(memory.state);
  // editingMemory is the open draft, or null when the editor is closed. The add button puts a
  // fresh draft there, and a click on a listed entry puts that entry there, so one editor serves
  // both.
  const { memoryEntries, editingMemory, memoryQuery, memoryScopeFilter, memoryKindFilter } = state;
  // Worked out anew on each render and not stored. When nothing is shown, the hint depends on
  // memoryEntries: if that is empty too, nothing is remembered yet; otherwise the filters have
  // excluded everything.
  const shown = filteredMemories(memoryEntries, state);
  // Collected from all entries, not from the shown ones, so that choosing one kind does not take
  // the others out of the menu. Entries of kinds a, b, a give [a, b] and the menu appears; with a
  // single kind there is nothing to choose and it is left out.
  const kinds = [...new Set(memoryEntries.map(kindOf))];
  return (
    <SettingsGroup title="记忆">
      <div className="settings-block">
        <div className="settings-actions">
          <TextField
            label="搜索记忆"
            hideLabel
            type="search"
            placeholder="搜索记忆"
            value={memoryQuery}
            actionId="settings.memory.search"
            onValueChange={(query) => memory.set({ memoryQuery: query })}
          />
          <SegmentedChoice
            label="范围"
            value={memoryScopeFilter}
            items={SCOPES}
            onChange={(scope) => memory.set({ memoryScopeFilter: scope })}
          />
          {kinds.length > 1 && (
            <SettingsSelect
              label="类型"
              value={memoryKindFilter}
              options={[
                { value: 'all', label: '全部类型' },
                ...kinds.map((value) => ({ value, label: kindLabel(value) })),
              ]}
              onChange={(kind) => memory.set({ memoryKindFilter: kind })}
            />
          )}
          <IconButton icon={RefreshCw} label="重新读取" onClick={() => void memory.refreshMemory()} />
          <Button
            icon={Plus}
            actionId="settings.memory.add"
            onClick={() => memory.set({ editingMemory: createMemoryEntryDraft() })}
          >
            {t('添加记忆')}
          </Button>
        </div>
        {editingMemory && <MemoryEditor memory={memory} entry={editingMemory} />}
      </div>
      <ul className="memory-list" aria-label={t('记忆')}>
        {shown.map((entry) => (
          <li key={entry.id}>
            <button
              type="button"
              className="memory-entry"
              onClick={() => memory.set({ editingMemory: entry })}
            >
              <strong>{entry.name}</strong>
              <small>
                {t(entry.scope === 'user' ? '用户' : '项目')} · {entry.description}
              </small>
            </button>
            <IconButton
              icon={Trash2}
              label={`${t('删除')} ${entry.name}`}
              onClick={() => void memory.removeMemory(entry.id)}
            />
          </li>
        ))}
      </ul>
      {shown.length === 0 && (
        <p className="settings-hint">
          {t(memoryEntries.length === 0 ? 'Agent 尚未记住任何内容。' : '没有符合条件的记忆。')}
        </p>
      )}
    </SettingsGroup>
  );
}

function MemoryEditor({ memory, entry }: { memory: UserMemoryController; entry: MemoryEntry }) {
  const t = useTranslate();
  // Lays the patch over the entry of this render and stores a new object. An entry opened from the
  // list is the very object the list holds, so changing it in place would alter the list before
  // anything was saved; cancelling only sets editingMemory back to null.
  const change = (patch: Partial<MemoryEntry>) => memory.set({ editingMemory: { ...entry, ...patch } });
  // Name and description must hold more than blanks, so a name of two spaces keeps the save button
  // disabled. The body may stay empty.
  const isWhole = entry.name.trim() !== '' && entry.description.trim() !== '';
  return (
    <form
      className="memory-editor"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load a page in place of the
        // dialog.
        event.preventDefault();
        // No entry is passed, because the draft already lies in the store as editingMemory, where
        // each change has put it.
        void memory.saveMemory();
      }}
    >
      <SegmentedChoice
        label="范围"
        value={entry.scope}
        items={SCOPES.slice(1) as { value: MemoryEntry['scope']; label: string }[]}
        actionId="settings.memory.scope"
        onChange={(scope) => change({ scope })}
      />
      <TextField
        label="名称"
        value={entry.name}
        maxLength={160}
        actionId="settings.memory.name"
        onValueChange={(name) => change({ name })}
      />
      <TextField
        label="说明"
        value={entry.description}
        maxLength={1000}
        actionId="settings.memory.description"
        onValueChange={(description) => change({ description })}
      />
      <TextArea
        label="内容"
        value={entry.body}
        maxLength={8000}
        actionId="settings.memory.body"
        onValueChange={(body) => change({ body })}
      />
      <div className="settings-actions">
        <Button onClick={() => memory.set({ editingMemory: null })}>{t('取消')}</Button>
        <Button type="submit" look="primary" disabled={!isWhole} actionId="settings.memory.save">
          {t('保存记忆')}
        </Button>
      </div>
    </form>
  );
}

/**
 * The controller methods are handed to the buttons as bare functions, so they have to work without
 * a this.
 */
function Snapshots({ memory }: { memory: UserMemoryController }) {
  const t = useTranslate();
  const language = useLanguage();
  // The apply button and the preview list appear only while a preview is present. An empty array
  // still counts as one and can be applied. Snapshots are listed from last to first with
  // toReversed, which copies; reverse would turn the array inside the store itself.
  const { memorySnapshots, memoryCompactionPreview } = useStore(memory.state);
  return (
    <SettingsGroup title="快照与整理">
      <div className="settings-block">
        <div className="settings-actions">
          <Button size="s" actionId="settings.memory.snapshot" onClick={memory.snapshotMemory}>
            {t('创建快照')}
          </Button>
          <Button size="s" actionId="settings.memory.compact" onClick={memory.previewMemoryCompaction}>
            {t('预览压缩')}
          </Button>
          {memoryCompactionPreview && (
            <Button size="s" look="primary" onClick={memory.applyMemoryCompaction}>
              {t('采用压缩结果')}
            </Button>
          )}
        </div>
        {memoryCompactionPreview && (
          <ul className="memory-list" aria-label={t('压缩预览')}>
            {memoryCompactionPreview.map((entry) => (
              <li key={entry.id} className="memory-entry">
                <strong>{entry.name}</strong>
                <small>{entry.body}</small>
              </li>
            ))}
          </ul>
        )}
        <ul className="memory-list" aria-label={t('快照')}>
          {memorySnapshots.toReversed().map((snapshot) => (
            <li key={snapshot.id}>
              <span className="memory-entry">
                {minuteText(snapshot.createdAt, language)}
                <small>{t('{count} 条', { count: snapshot.entries.length })}</small>
              </span>
              <Button
                size="s"
                actionId="settings.memory.restore"
                onClick={() => memory.restoreMemorySnapshot(snapshot.id)}
              >
                {t('恢复')}
              </Button>
              <IconButton
                icon={Trash2}
                label="删除快照"
                onClick={() => memory.removeMemorySnapshot(snapshot.id)}
              />
            </li>
          ))}
        </ul>
      </div>
    </SettingsGroup>
  );
}
