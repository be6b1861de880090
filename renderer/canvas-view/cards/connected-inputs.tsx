/*
 * Shows which nodes feed a composer, and lays out the composer itself. The attachments component
 * turns each text into a chip or a quoted block and each media reference into a chip, with titles
 * passed through shownNodeTitle. The layout then takes such a row as a ready-made element, above
 * the input and the controls. Nothing here keeps state: everything comes in through props.
 */
import { FileText, Link2 } from 'lucide-react';
import type { KeyboardEvent, ReactNode } from 'react';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import { useTranslate } from '../../i18n/language.tsx';
import './connected-inputs.css';
import { Icon } from '../../ui/controls/icon.tsx';

export type ConnectedAttachment = { nodeId: string; title: string; text?: string };
/**
 * One node may give several references, so node, asset and role together identify one. A missing
 * role counts as "reference" in that key, and two entries alike in all three would clash.
 */
export type ConnectedReference = {
  nodeId: string;
  assetId: string;
  title: string;
  kind?: string;
  role?: string;
};
export type ConnectedNodeInputs = {
  attachments: readonly ConnectedAttachment[];
  references: readonly ConnectedReference[];
};

/**
 * Without onOpen the chip is no button: it gets neither role nor handlers, but can still be
 * focused for its title.
 */
export type ConnectedInputChipProps = {
  title: string;
  reference?: boolean;
  onOpen?: () => void;
  control?: ReactNode;
};

/** One node that feeds a composer. */
export function ConnectedInputChip({ title, reference = false, onOpen, control }: ConnectedInputChipProps) {
  const t = useTranslate();
  const onKeyDown = (event: KeyboardEvent) => {
    // Keys pressed inside the control bubble up to the chip; comparing target with currentTarget
    // keeps them from opening it.
    if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return;
    // Keeps Space from scrolling the page, as it would on an element that is no native button.
    event.preventDefault();
    onOpen?.();
  };
  return (
    <span
      className="ui-chip"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: its whole title is read on focus
      tabIndex={0}
      title={title}
      {...(onOpen
        ? { role: 'button', 'aria-label': `${t('预览')} ${title}`, onClick: onOpen, onKeyDown }
        : {})}
    >
      <Icon icon={reference ? Link2 : FileText} size="menu" />
      <span className="ui-chip-title">{title}</span>
      {control && (
        // biome-ignore lint/a11y/noStaticElementInteractions: only keeps presses on the control to itself
        // biome-ignore lint/a11y/useKeyWithClickEvents: keys on the control never open the chip
        <span className="ui-chip-control" onClick={(event) => event.stopPropagation()}>
          {control}
        </span>
      )}
    </span>
  );
}

/**
 * referenceControl is asked once for each reference, and its result sits inside that chip.
 * showSourceText affects the texts only: they appear in full instead of as chips.
 */
export type ConnectedInputAttachmentsProps = {
  inputs: ConnectedNodeInputs;
  referenceControl?: (reference: ConnectedReference) => ReactNode;
  showSourceText?: boolean;
};

/** Which nodes feed a composer: texts first, then media. */
export function ConnectedInputAttachments({
  inputs,
  referenceControl,
  showSourceText = false,
}: ConnectedInputAttachmentsProps) {
  const t = useTranslate();
  const { attachments, references } = inputs;
  // Without this, a labelled but empty group would be announced to screen readers.
  if (attachments.length === 0 && references.length === 0) return null;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form's own fields
    <div
      className="ui-connected"
      role="group"
      aria-label={t('已连接的节点输入')}
      data-action-ui-id="canvas.connected-inputs"
    >
      {attachments.map(({ nodeId, title, text }) =>
        showSourceText ? (
          <blockquote
            key={nodeId}
            className="ui-connected-text"
            aria-label={shownNodeTitle(title, 'text', t)}
          >
            {text}
          </blockquote>
        ) : (
          <ConnectedInputChip key={nodeId} title={shownNodeTitle(title, 'text', t)} />
        ),
      )}
      {references.map((reference) => (
        <ConnectedInputChip
          key={`${reference.nodeId}:${reference.assetId}:${reference.role ?? 'reference'}`}
          title={shownNodeTitle(reference.title, kindOf(reference), t)}
          reference
          control={referenceControl?.(reference)}
        />
      ))}
    </div>
  );
}

/**
 * A missing kind and "asset" both become "file"; another kind, such as "image", goes to
 * shownNodeTitle as it is.
 */
const kindOf = ({ kind = 'asset' }: ConnectedReference): string => (kind === 'asset' ? 'file' : kind);

/**
 * Leave references out to drop its row; the rows for input and controls are there in either case.
 */
export type DockedComposerLayoutProps = { references?: ReactNode; input: ReactNode; controls: ReactNode };

/** The fixed order of a composer docked to a node. */
export function DockedComposerLayout({ references, input, controls }: DockedComposerLayoutProps) {
  return (
    <div className="ui-composer">
      {references && <div className="ui-composer-references">{references}</div>}
      <div className="ui-composer-input">{input}</div>
      <div className="ui-composer-controls">{controls}</div>
    </div>
  );
}
