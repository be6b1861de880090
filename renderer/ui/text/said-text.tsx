import type { Said } from '../../../config/contracts/messages/said.ts';
import { useTranslate } from '../../i18n/language.tsx';
import './said-text.css';

/** Asks the shell for the settings. Its detail names the page as `section`. */
export const OPEN_SETTINGS_EVENT = 'quillion:open-settings';

/** Those of Fabrio, not of the browser or of a film. */
const WORDS =
  /(?<!浏览器|跟踪)(?:模型)?设置中|\bin the (?:model )?settings\b(?! of)|“(?:设置|Settings) → [^”]+”/;
/** As a sentence names a page. */
const PAGES: readonly (readonly [name: RegExp, section: string])[] = [
  [/→ (?:模型接入|生成模型|Models)/, 'generationModels'],
  [/→ (?:语言模型|Language models)/, 'agentModels'],
];
const OF_COMFY = /^(?:external_|remote_)?comfy|^inference_adapter|^model_execution_local/i;

export interface SaidTextProps {
  said: Said;
  /** Where in the settings it means, unless its code tells. */
  section?: string;
  /** Of what could not be made. */
  mediaKind?: string;
}

/** What was said. Where it sends its reader to the settings, it leads there. */
export function SaidText({ said, section = 'generationModels', mediaKind }: SaidTextProps) {
  const t = useTranslate();
  const text = t(said);
  const found = WORDS.exec(text);
  if (!found) return text;
  const named = PAGES.find(([name]) => name.test(found[0]))?.[1];
  const isOfComfy = typeof said !== 'string' && OF_COMFY.test(said.code);
  return (
    <>
      {text.slice(0, found.index)}
      <button
        type="button"
        className="ui-text-link"
        onClick={() => openSettings(named ?? (isOfComfy ? 'comfyui' : section), mediaKind)}
      >
        {found[0]}
      </button>
      {text.slice(found.index + found[0].length)}
    </>
  );
}

export function openSettings(section: string, mediaKind?: string): void {
  window.dispatchEvent(new CustomEvent(OPEN_SETTINGS_EVENT, { detail: { section, mediaKind } }));
}
