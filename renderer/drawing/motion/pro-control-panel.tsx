/*
 * Renders the panels of a composition's last answer, and sends changes and button presses back
 * through `operate`. ControlNodes draws a list of nodes and ProControlGroup calls it again for its
 * children, so groups nest to any depth. The answer may also name a field to focus: it is handed
 * down to open the groups around that field, and an effect of the panel then scrolls to it.
 */
import { ChevronRight } from 'lucide-react';
import { useEffect, useId, useRef, useState } from 'react';
import type {
  ProControlField as ControlField,
  ProControlNode,
  ProControlRequest,
  ProControlsResult,
} from '../../../config/contracts/motion/pro-controls.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { MotionDisclosure } from '../../ui/controls/disclosure.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { ProControlField } from './pro-control-field.tsx';
import './pro-control-panel.css';

type Focus = NonNullable<ProControlsResult['focus']>;
type GroupNode = Extract<ProControlNode, { type: 'group' }>;

interface Operating {
  busy: boolean;
  operate: (request: ProControlRequest) => void;
}

/** The controls that a composition has declared, as its last answer laid them out. */
export function ProControlPanel({ result, busy, operate }: Operating & { result: ProControlsResult }) {
  const t = useTranslate();
  const root = useRef<HTMLElement>(null);
  const { panels, focus } = result;
  useEffect(() => {
    // Controls are disabled while busy and couldn't take the focus. The effect runs again when
    // `busy` ends.
    if (busy || !focus) return;
    const fields = root.current?.querySelectorAll<HTMLElement>('[data-parameter]') ?? [];
    const field = [...fields].find(({ dataset }) => isTarget(focus, dataset as Partial<Focus>));
    field?.scrollIntoView({ block: 'nearest' });
    // Takes the first enabled control, or the wrapper if there is none, as with a read-only field.
    // `preventScroll` is set because the line above has scrolled already.
    const control = field?.querySelector<HTMLElement>(':is(input, button):enabled');
    (control ?? field)?.focus({ preventScroll: true, focusVisible: true });
  }, [busy, focus]);
  return (
    <section ref={root} className="pro-controls" aria-label={t('Pro 控件')}>
      {panels.length === 0 && <p>{t('此工程没有声明控件。')}</p>}
      {panels.map(({ id, label, children }) => (
        <fieldset key={id}>
          <legend>{t(label)}</legend>
          <ControlNodes nodes={children} panel={id} focus={focus} busy={busy} operate={operate} />
        </fieldset>
      ))}
    </section>
  );
}

const isTarget = (focus: Focus, { instance, parameter }: Partial<Focus>): boolean =>
  instance === focus.instance && parameter === focus.parameter;

/**
 * Searches nested groups too, so each group on the way to the field answers true.
 */
const holds = (nodes: readonly ProControlNode[], focus: Focus): boolean =>
  nodes.some((node) =>
    node.type === 'group'
      ? holds(node.children, focus)
      : node.type === 'field' && isTarget(focus, node.field),
  );

interface ControlNodesProps extends Operating {
  nodes: readonly ProControlNode[];
  /** The id of the panel in which they stand. */
  panel: string;
  focus: Focus | undefined;
}

function ControlNodes({ nodes, ...place }: ControlNodesProps) {
  const t = useTranslate();
  // Groups pass their panel's id on unchanged, so a field deep inside still reports the panel and
  // not its group.
  const { panel: control, busy, operate } = place;
  return nodes.map((node, index) => {
    if (node.type === 'field') {
      const { field } = node;
      return (
        <ProControlField
          key={fieldKey(field)}
          field={field}
          busy={busy}
          onChange={(value) => operate({ type: 'change', control, field: field.id, value })}
        />
      );
    }
    // Nothing but their place tells the others apart.
    const key = `${node.type} ${index}`;
    if (node.type === 'text') return <p key={key}>{t(node.label)}</p>;
    if (node.type === 'group') {
      // Only a group that contains the field gets the focus; its siblings get undefined and stay
      // as they were.
      const focus = place.focus && holds(node.children, place.focus) ? place.focus : undefined;
      return <ProControlGroup key={key} {...place} node={node} focus={focus} />;
    }
    return (
      <Button
        key={key}
        size="s"
        disabled={busy || node.disabled}
        onClick={() => operate({ type: 'press', control, button: node.id })}
      >
        {t(node.label)}
      </Button>
    );
  });
}

/** With another value it begins anew. */
const fieldKey = ({ instance, parameter, id, value }: ControlField): string =>
  JSON.stringify([instance, parameter, id, value]);

export function ProControlGroup({
  node,
  focus,
  ...place
}: Omit<ControlNodesProps, 'nodes'> & { node: GroupNode }) {
  const t = useTranslate();
  const id = useId();
  // `node.open` counts only on mounting; after that the user's clicks and the focus decide.
  const [isOpen, setOpen] = useState(node.open);
  const [seen, setSeen] = useState('');
  // Compared as text, since a new answer may bring an equal focus in a new object.
  const target = focus ? JSON.stringify([focus.instance, focus.parameter]) : '';
  // Setting state while rendering makes React render again at once, and `seen` ends that after one
  // round. It also lets the user close the group again: the same target doesn't reopen it, only a
  // different one does.
  if (target !== '' && target !== seen) {
    setSeen(target);
    setOpen(true);
  }
  return (
    <div className="pro-control-group">
      <button type="button" aria-expanded={isOpen} aria-controls={id} onClick={() => setOpen(!isOpen)}>
        <Icon icon={ChevronRight} size="menu" />
        {t(node.label)}
      </button>
      <MotionDisclosure open={isOpen} id={id}>
        <ControlNodes {...place} focus={focus} nodes={node.children} />
      </MotionDisclosure>
    </div>
  );
}
