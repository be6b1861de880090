/*
 * Offers the first steps on an empty canvas: a button for each of a few node kinds and, where
 * files can be picked, a button for them. The kinds go straight to `commands.addNode`. A locked
 * canvas gets a plain note instead.
 */
import { Lock, Upload } from 'lucide-react';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { EmptyState } from '../../ui/controls/empty-state.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import type { CanvasCommands } from '../canvas-commands.ts';
import type { FindKindView } from '../cards/node-kind-view.ts';
import './canvas-start.css';

/**
 * Node type, then its label. The type is used three times: to find the icon, to add the node, and
 * in the action id, where 'text' gives `canvas.start.text`.
 */
const BEGINNINGS = [
  ['text', '写文字'],
  ['image', '做图片'],
  ['video', '做视频'],
  ['audio', '做声音'],
] as const;

export interface CanvasStartProps {
  locked: boolean;
  commands: CanvasCommands;
  viewOf: FindKindView;
  /** Without it files can't be brought in. */
  onPickFiles: (() => void) | undefined;
}

/** What one can begin with on an empty canvas. */
export function CanvasStart({ locked, commands, viewOf, onPickFiles }: CanvasStartProps) {
  const t = useTranslate();
  // Returns before any button is made, so a locked canvas offers nothing here that would change
  // it.
  if (locked) return <EmptyState className="canvas-empty" icon={Lock} title="画布已锁定" />;
  return (
    <section className="canvas-empty canvas-start" aria-labelledby="canvas-start-title">
      <h2 id="canvas-start-title">{t('从什么开始？')}</h2>
      <div className="canvas-start-choices">
        {BEGINNINGS.map(([type, label]) => {
          // A kind without a view still gets its button, only without an icon.
          const icon = viewOf(type)?.icon;
          return (
            <button
              key={type}
              type="button"
              data-action-ui-id={`canvas.start.${type}`}
              onClick={() => commands.addNode(type)}
            >
              {icon && <Icon icon={icon} size="large" />}
              {t(label)}
            </button>
          );
        })}
      </div>
      {onPickFiles && (
        <div className="canvas-start-files">
          <p>{t('图片、视频、声音和其他文件，拖到画布上就行。')}</p>
          <Button icon={Upload} size="s" actionId="canvas.start.files" onClick={onPickFiles}>
            {t('选择文件…')}
          </Button>
        </div>
      )}
    </section>
  );
}
