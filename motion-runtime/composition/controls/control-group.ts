/*
 * Draws a foldable `details` element with its summary, an optional description, the children and a
 * button for each target. The first fold state is set on the element itself after mounting, while
 * a given `open` is also passed on each render.
 */
import { createElement, type DetailsHTMLAttributes, type ReactNode, useLayoutEffect, useRef } from 'react';
import type { InstanceBinding } from '../instances/component-definition.ts';

export interface ProTarget {
  reference: InstanceBinding | string;
  parameter: string;
  label: string;
}

export type ControlGroupProps = Omit<DetailsHTMLAttributes<HTMLDetailsElement>, 'open'> & {
  label: ReactNode;
  description?: ReactNode;
  defaultOpen?: boolean;
  open?: boolean;
  /** Parameters that are edited elsewhere; each has a button that leads there. */
  proTargets?: readonly ProTarget[];
  onOpenPro?(reference: InstanceBinding | string, parameter: string): void;
};

/** A part of a panel that can be folded. */
export function ControlGroup(props: ControlGroupProps): ReactNode {
  const { label, description, children, defaultOpen, open, proTargets = [], onOpenPro, ...more } = props;
  const details = useRef<HTMLDetailsElement>(null);
  // Fixed by the first render: `open` wins over `defaultOpen`, and with neither the group starts
  // folded.
  const first = useRef(open ?? defaultOpen ?? false);
  useLayoutEffect(() => {
    details.current!.open = first.current;
  }, []);
  // Without a handler the buttons could lead nowhere, so none are drawn.
  const targets = onOpenPro ? proTargets : [];
  // `open` is left out when the caller doesn't give it, which leaves folding to the browser.
  return createElement(
    'details',
    { ...more, ...(open !== undefined && { open }), ref: details },
    createElement('summary', null, label),
    description !== undefined && createElement('div', null, description),
    children,
    ...targets.map(({ reference, parameter, label }) =>
      createElement('button', { type: 'button', onClick: () => onOpenPro?.(reference, parameter) }, label),
    ),
  );
}
