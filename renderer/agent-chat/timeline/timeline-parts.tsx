/*
 * The building blocks from which timeline entries are drawn: text that unfolds, progress, steps,
 * operations, stages, helpers and media details. They take their data as props and keep no more
 * than whether they are open, each instance for itself. ProcessSteps builds on
 * TimelineExpandableText, and both views of helpers share ChildAgentIcon. A status decides between
 * a moving and a still icon, but the word for being at work differs: 'running' for operations and
 * helpers, 'doing' for stages.
 */
import { Bot, ChevronDown, ChevronUp, CircleDot, Crosshair, LoaderCircle } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { MESSAGE_STATUS_LABELS } from '../../agent/answers/message-labels.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { MotionDisclosure } from '../../ui/controls/disclosure.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { Spinner } from '../../ui/controls/spinner.tsx';
import { clampedTo, PromptBlock } from '../parts/prompt-block.tsx';
import type { TimelineAgent, TimelineOperation, TimelineStage } from './timeline-entry.ts';
import './timeline.css';

/**
 * The kind reaches the page as a data attribute and has no other effect here; the same kind may
 * occur more than once.
 */
export const TimelineDetailCorner = ({ kind, children }: { kind: string; children: ReactNode }) => (
  <div className="timeline-detail" data-timeline-detail-corner={kind}>
    {children}
  </div>
);

export interface TimelineExpandableTextProps {
  text: string;
  variant?: 'body' | 'sm' | 'answer';
  /**
   * How many lines stay in sight while the text is folded. It has no effect once the text is open.
   */
  lines?: number;
}

export function TimelineExpandableText({ text, variant = 'body', lines = 2 }: TimelineExpandableTextProps) {
  const t = useTranslate();
  // Long text starts folded, unlike the helper views below, which start open. Opening removes both
  // the class and the inline style, as the two together do the clamping.
  const [isOpen, setIsOpen] = useState(false);
  return (
    <div className="timeline-text" data-variant={variant}>
      <p className={isOpen ? undefined : 'agent-clamped'} style={isOpen ? undefined : clampedTo(lines)}>
        {text}
      </p>
      <button
        type="button"
        className="agent-quiet-button"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        {t(isOpen ? '收起' : '展开')}
        <Icon icon={isOpen ? ChevronUp : ChevronDown} size="menu" />
      </button>
    </div>
  );
}

export function TimelineProgressBar({ value, label }: { value: number; label?: string }) {
  // Keeps the bar within its track: 130 fills 100%, -5 fills 0%, and 42 stays 42%. The label is
  // not touched, so a caller who writes the raw value there shows 130.
  const filled = Math.min(100, Math.max(0, value));
  return (
    <span className="agent-row">
      <span className="agent-progress">
        <span style={{ width: `${filled}%` }} />
      </span>
      {label && <small>{label}</small>}
    </span>
  );
}

/**
 * Steps are numbered by their place, counting from 1, so the order of the list is what the reader
 * sees. Each one unfolds on its own.
 */
export function ProcessSteps({ steps, title = '过程步骤' }: { steps: readonly string[]; title?: string }) {
  const t = useTranslate();
  return (
    <section className="agent-card">
      <strong>{t(title)}</strong>
      {steps.map((step, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a step is known by its number
        <div key={at}>
          <small>{t('步骤 {number}', { number: at + 1 })}</small>
          <TimelineExpandableText text={step} variant="sm" />
        </div>
      ))}
    </section>
  );
}

export function TimelineOperationRow({ operation, index }: { operation: TimelineOperation; index: number }) {
  // Label and target are shown as they come, without translation. The status is compared with
  // 'running' alone, so a pending operation gets the dot, although a pending entry in TimelineItem
  // gets the spinner.
  const { label, target, status } = operation;
  return (
    <p className="agent-row" data-operation-index={index}>
      {status === 'running' ? <Spinner /> : <Icon icon={CircleDot} size="menu" />}
      <span>{label}</span>
      {target && <span className="agent-chip">{target}</span>}
    </p>
  );
}

export interface StageRowProps {
  stage: TimelineStage;
  current?: boolean;
  /**
   * Receives the id of the stage, not its goal. The button is drawn with or without this handler.
   */
  onLocate?: (stageId: string) => void;
}

export function StageRow({ stage, current = false, onLocate }: StageRowProps) {
  const t = useTranslate();
  const { id, goal, status, meta, error } = stage;
  // A stage that is not current passes undefined, which leaves the attribute out. With false React
  // would write data-current="false", and a selector that asks only for the attribute would match
  // every stage.
  return (
    <div className="timeline-stage" data-current={current || undefined}>
      <span className="agent-row">
        {status === 'doing' ? <Spinner /> : <Icon icon={CircleDot} size="menu" />}
        <span>{goal}</span>
        {meta && <small>{meta}</small>}
        <IconButton
          icon={Crosshair}
          label={t('定位阶段 {goal}', { goal })}
          actionId={`production-plan.locate-stage-${id}`}
          onClick={() => onLocate?.(id)}
        />
      </span>
      {error && <p className="agent-trouble">{error}</p>}
    </div>
  );
}

export const ChildAgentIcon = () => (
  <span data-sub-agent-icon="">
    <Icon icon={Bot} size="menu" />
  </span>
);

/**
 * The branch sign and the dots are decoration and hidden from screen readers, which are left with
 * the text itself.
 */
const AgentLine = ({ text }: { text: string }) => (
  <p className="timeline-agent-line" data-sub-text-block="">
    <span data-indent-l="" aria-hidden="true">
      └
    </span>
    <span data-streaming-label="" aria-hidden="true">
      …
    </span>
    <span>{text}</span>
    <span data-sub-grouped-node="" />
  </p>
);

/** One helper of the agent, and what it says. */
export function NestedSubAgent({ agent }: { agent: TimelineAgent }) {
  const [isOpen, setIsOpen] = useState(true);
  // The goal stands in only where lines is undefined. With lines ['a'] and a goal just 'a' is
  // drawn, with an empty list nothing is, and with neither lines nor goal the part that unfolds is
  // empty.
  const { role, lines = agent.goal ? [agent.goal] : [] } = agent;
  return (
    <div className="timeline-agent">
      <button
        type="button"
        className="agent-quiet-button"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <ChildAgentIcon />
        {role}
        <Icon icon={isOpen ? ChevronUp : ChevronDown} size="menu" />
      </button>
      <MotionDisclosure open={isOpen}>
        {lines.map((line, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a line stays in its place
          <AgentLine key={at} text={line} />
        ))}
      </MotionDisclosure>
    </div>
  );
}

/**
 * Lists helpers by role and status without their lines, for which NestedSubAgent is the fuller
 * view. A status without an entry in MESSAGE_STATUS_LABELS is shown under its own name, and a
 * helper without a status gets no label.
 */
export function SubAgentGroup({ agents }: { agents: readonly TimelineAgent[] }) {
  const t = useTranslate();
  const [isOpen, setIsOpen] = useState(true);
  return (
    <section className="agent-card" data-action-ui-id="chat-sub-agent-group">
      <button
        type="button"
        className="agent-quiet-button"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <ChildAgentIcon />
        {t('子代理')}
        <small>{agents.length}</small>
        <Icon icon={isOpen ? ChevronUp : ChevronDown} size="menu" />
      </button>
      <MotionDisclosure open={isOpen}>
        <ul>
          {agents.map(({ id, role, status }) => (
            <li key={id} className="agent-row">
              <Icon icon={status === 'running' ? LoaderCircle : Bot} size="menu" />
              <span>{role}</span>
              {status && <small>{t(MESSAGE_STATUS_LABELS[status] ?? status)}</small>}
            </li>
          ))}
        </ul>
      </MotionDisclosure>
    </section>
  );
}

/**
 * The prompt is held to two lines by PromptBlock, while the name of the model stands above it in
 * full.
 */
export function MediaGenerationDetail({ prompt, model }: { prompt: string; model: string }) {
  return (
    <div>
      <strong data-media-gen-model="">{model}</strong>
      <PromptBlock text={prompt} lineClamp={2} />
    </div>
  );
}
