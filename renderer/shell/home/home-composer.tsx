/*
 * Takes in the prompt, files, model and skill for a new project and starts it. It keeps no state
 * of its own: each input is written to the creation object and read back from it, which lets the
 * home page put a prompt into the same field. Enter and the start button both lead to
 * startHomeCreation, and dropped and picked files both lead to addFiles.
 */
import { ArrowUp, Paperclip, X } from 'lucide-react';
import { type KeyboardEvent, useRef } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import type { HomeCreation } from './use-home-creation.ts';

/** The first words of a new project, with the files that belong to them. */
export function HomeComposer({ creation }: { creation: HomeCreation }) {
  const t = useTranslate();
  // The file input is hidden; the attachment button opens its dialog by clicking it through this
  // ref.
  const picker = useRef<HTMLInputElement>(null);
  const { prompt, files, isBusy, problem, models, chosen, skills, skillId } = creation;
  const onKeyDown = (event: KeyboardEvent) => {
    // Shift+Enter stays a line break. While an input method is composing, as with Chinese pinyin,
    // Enter confirms the candidate and must not send a half-written prompt.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    // Otherwise the textarea would also insert a line break.
    event.preventDefault();
    void creation.startHomeCreation();
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: files can be dropped there, and chosen by its button
    <section
      className="home-composer"
      onDragOver={(event) => event.preventDefault()}
      onDrop={(event) => {
        // Without this the browser would handle the dropped file itself, for example by opening it
        // in place of the page. The section needs the same in onDragOver, or it wouldn't count as
        // a place to drop.
        event.preventDefault();
        creation.addFiles([...event.dataTransfer.files]);
      }}
    >
      <textarea
        rows={3}
        value={prompt}
        disabled={isBusy}
        aria-label={t('想创作什么？')}
        placeholder={t('描述你想做的，比如一支短片、一张海报或一段旁白…')}
        data-action-ui-id="home.prompt"
        onChange={({ target }) => creation.setPrompt(target.value)}
        onKeyDown={onKeyDown}
      />
      {files.length > 0 && (
        <ul className="home-files">
          {files.map((file) => (
            <li key={`${file.name} ${file.size} ${file.lastModified}`}>
              <Icon icon={Paperclip} size="menu" />
              {file.name}
              <IconButton icon={X} label="移除" disabled={isBusy} onClick={() => creation.removeFile(file)} />
            </li>
          ))}
        </ul>
      )}
      {problem && (
        <p className="home-problem" role="alert">
          {t(problem)}
        </p>
      )}
      <footer>
        <input
          ref={picker}
          type="file"
          multiple
          hidden
          data-testid="home-files"
          onChange={({ target }) => {
            // Copied into an array before the reset below, which empties the input's own list.
            creation.addFiles([...(target.files ?? [])]);
            // Choosing the same file twice in a row fires no change event unless the value is
            // cleared, so a removed file couldn't be added again.
            target.value = '';
          }}
        />
        <IconButton icon={Paperclip} label="添加附件" size="m" onClick={() => picker.current?.click()} />
        {models.length > 0 && chosen && (
          <SettingsSelect
            label="模型"
            compact
            value={chosen}
            options={models}
            onChange={creation.chooseModel}
          />
        )}
        {skills.length > 0 && (
          <SettingsSelect
            label="Skill"
            compact
            value={skillId}
            options={[{ value: '', label: '不使用 Skill' }, ...skills]}
            onChange={creation.chooseSkill}
          />
        )}
        <span />
        <Button
          look="primary"
          icon={ArrowUp}
          busy={isBusy}
          disabled={prompt.trim() === '' && files.length === 0}
          actionId="home.start"
          onClick={() => void creation.startHomeCreation()}
        >
          {t('开始创作')}
        </Button>
      </footer>
    </section>
  );
}
