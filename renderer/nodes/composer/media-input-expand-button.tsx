/*
 * Draws a toggle whose icon, label and aria-expanded follow the expanded prop; it keeps no state,
 * so the owner changes that prop in answer to onClick.
 */
import { Maximize2, Minimize2 } from 'lucide-react';
import { IconButton } from '../../ui/controls/icon-button.tsx';

export interface MediaInputExpandButtonProps {
  expanded?: boolean;
  label?: string;
  actionId: string;
  tooltip?: boolean;
  onClick: () => void;
}

/** Gives a long prompt more room. */
export function MediaInputExpandButton(props: MediaInputExpandButtonProps) {
  // The default label reads expanded, so expanded must be destructured first.
  const { expanded = false, label = expanded ? '收起输入框' : '展开输入框', tooltip = true } = props;
  return (
    <IconButton
      icon={expanded ? Minimize2 : Maximize2}
      label={label}
      hoverLabel={tooltip ? label : ''}
      aria-expanded={expanded}
      actionId={props.actionId}
      onClick={props.onClick}
    />
  );
}
