/*
 * Shows a text under a toggle button, with a clamping CSS class until it is opened. A text wrapped
 * in JSON is unwrapped first, and the result decides the icon, the default label and the length
 * check.
 */
import { ChevronDown, ChevronUp, FileText, History } from 'lucide-react';
import { useState } from 'react';
import { parseWholeJsonObject } from '../../../config/contracts/agents/whole-json.ts';
import { isText } from '../../../config/contracts/json-values.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import './parts.css';

const MAX_LENGTH = 160;
const MAX_LINES = 4;

/**
 * Both limits are inclusive: 160 characters on 4 lines are still short. A final line break counts
 * as one more line, so four lines that end in one are long.
 */
export const isLongText = (text: string): boolean =>
  text.length > MAX_LENGTH || text.split('\n').length > MAX_LINES;

/** Details that were found again after a crash come wrapped. */
function recoveredDetail(text: string): { isRecovered: boolean; shown: string } {
  const recovered = parseWholeJsonObject(text)?.recovered;
  return isText(recovered) ? { isRecovered: true, shown: recovered } : { isRecovered: false, shown: text };
}

export interface ExpandableTextProps {
  text: string;
  label?: string;
}

/** A few lines of a long text, and all of it on demand. */
export function ExpandableText({ text, label }: ExpandableTextProps) {
  const t = useTranslate();
  const [isOpen, setIsOpen] = useState(false);
  const { isRecovered, shown } = recoveredDetail(text);
  // Measured on the unwrapped text, since the JSON around it would add to the length. It sets just
  // the data-collapsible attribute; the button is there either way.
  const isCollapsible = isLongText(shown);
  return (
    <div
      className="agent-expandable-text"
      data-expanded={isOpen}
      data-collapsible={isCollapsible}
      data-recovered={isRecovered}
    >
      <button
        type="button"
        className="agent-quiet-button"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <Icon icon={isRecovered ? History : FileText} size="menu" />
        {t(label ?? (isRecovered ? '已恢复的详细内容' : '详细内容'))}
        <Icon icon={isOpen ? ChevronUp : ChevronDown} size="menu" />
      </button>
      <p className={isOpen ? undefined : 'agent-clamped'}>{shown}</p>
    </div>
  );
}
