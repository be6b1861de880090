/*
 * Renders the button that opens and closes an accordion section; the caller owns `expanded` and
 * changes it in `onToggle`.
 */
import { ChevronDown, ChevronUp } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from '../../ui/controls/icon.tsx';

export interface AccordionTriggerProps {
  expanded: boolean;
  onToggle(): void;
  /**
   * Translated and set as `aria-label`, so assistive technology announces this instead of the
   * children.
   */
  label: string;
  title?: string;
  children: ReactNode;
}

export function AccordionTrigger({ expanded, onToggle, label, title, children }: AccordionTriggerProps) {
  const t = useTranslate();
  return (
    <button
      type="button"
      className="agent-accordion-trigger"
      data-accordion-trigger=""
      aria-expanded={expanded}
      aria-label={t(label)}
      title={title && t(title)}
      onClick={onToggle}
    >
      {children}
      <span data-accordion-chevron={expanded ? 'up' : 'down'}>
        <Icon icon={expanded ? ChevronUp : ChevronDown} size="menu" />
      </span>
    </button>
  );
}
