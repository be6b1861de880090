/*
 * Draws one entry of the timeline as a heading that folds its details open and shut. TimelineItem
 * keeps the open state and reads the type and status for the heading, then passes the whole entry
 * to TimelineDetails. That one goes through the optional fields in a fixed order and wraps what it
 * finds in a TimelineDetailCorner, whose kind names the sort of detail. The drawing of the single
 * parts is left to timeline-parts and FileChip, and nothing here changes the entry.
 */
import { ChevronDown, ChevronUp, CircleDot } from 'lucide-react';
import { useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { MotionDisclosure } from '../../ui/controls/disclosure.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { Spinner } from '../../ui/controls/spinner.tsx';
import { FileChip } from '../parts/file-views.tsx';
import type { TimelineEntry } from './timeline-entry.ts';
import {
  MediaGenerationDetail,
  NestedSubAgent,
  ProcessSteps,
  StageRow,
  TimelineDetailCorner,
  TimelineExpandableText,
  TimelineOperationRow,
  TimelineProgressBar,
} from './timeline-parts.tsx';

export interface TimelineItemProps {
  entry: TimelineEntry;
  /**
   * Draws the empty rail element beside the details. It is hidden from screen readers, since it
   * carries no words.
   */
  showDetailRail?: boolean;
}

export function TimelineItem({ entry, showDetailRail = true }: TimelineItemProps) {
  const t = useTranslate();
  // Details start open. The choice lives in the component, so a changed entry keeps it, while
  // mounting the item anew opens it again.
  const [isOpen, setIsOpen] = useState(true);
  const { type, label, status, connector } = entry;
  // A pending entry spins just as a running one does. Other statuses share the same dot, so a
  // finished and a failed entry differ only through data-status on the section.
  const isInProgress = status === 'running' || status === 'pending';
  // Either sign is enough: the flag set to true, or the type 'connector'. It changes only the
  // action id on the button, not what is seen.
  const isConnector = connector === true || type === 'connector';
  return (
    <section className="timeline-item" data-timeline-type={type} data-status={status}>
      <button
        type="button"
        className="agent-quiet-button"
        aria-expanded={isOpen}
        data-action-ui-id={isConnector ? 'chat-connector-tool-details' : undefined}
        onClick={() => setIsOpen(!isOpen)}
      >
        {isInProgress ? <Spinner /> : <Icon icon={CircleDot} size="menu" />}
        <span>{t(label)}</span>
        <Icon icon={isOpen ? ChevronUp : ChevronDown} size="menu" />
      </button>
      <MotionDisclosure open={isOpen}>
        <div className="timeline-details">
          {showDetailRail && <span data-action-ui-id="chat-timeline-detail-rail" aria-hidden="true" />}
          <TimelineDetails entry={entry} />
        </div>
      </MotionDisclosure>
    </section>
  );
}

/** Each part only where there is something to tell. */
function TimelineDetails({ entry }: { entry: TimelineEntry }) {
  const t = useTranslate();
  // Missing lists become empty ones, so a single length check below covers both a field that is
  // absent and one with nothing in it. These defaults apply to undefined, not to null.
  const { progress, files = [], detailText, operations = [], childAgents = [], stages = [] } = entry;
  const { steps = [], mediaGen, answers = [] } = entry;
  // Progress is tested by its type and not by its truth, because 0 is a real value and must still
  // draw an empty bar. Operations, child agents, stages and steps share the kind 'process-steps',
  // so an entry that has several of them gets several corners of that kind, one after another.
  return (
    <>
      {entry.pendingConfirm && (
        <TimelineDetailCorner kind="tool-confirm">
          <strong>{t('工具操作待确认')}</strong>
          <p>{t('批准后才会执行；取消不会写入任何更改。')}</p>
        </TimelineDetailCorner>
      )}
      {typeof progress === 'number' && (
        <TimelineDetailCorner kind="comfy-progress">
          <div data-action-ui-id="chat-comfyui-progress">
            <TimelineProgressBar value={progress} label={`${progress}%`} />
          </div>
        </TimelineDetailCorner>
      )}
      {files.length > 0 && (
        <TimelineDetailCorner kind="file-ops">
          {files.map((file) => (
            <FileChip key={file.filename} {...file} />
          ))}
        </TimelineDetailCorner>
      )}
      {detailText && (
        <TimelineDetailCorner kind="detail-text">
          <TimelineExpandableText text={detailText} variant="sm" />
        </TimelineDetailCorner>
      )}
      {operations.length > 0 && (
        <TimelineDetailCorner kind="process-steps">
          {operations.map((operation, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the same may be done twice
            <TimelineOperationRow key={at} operation={operation} index={at} />
          ))}
        </TimelineDetailCorner>
      )}
      {childAgents.length > 0 && (
        <TimelineDetailCorner kind="process-steps">
          {childAgents.map((agent) => (
            <NestedSubAgent key={agent.id} agent={agent} />
          ))}
        </TimelineDetailCorner>
      )}
      {stages.length > 0 && (
        <TimelineDetailCorner kind="process-steps">
          {stages.map((stage, at) => (
            <StageRow key={stage.id} stage={stage} current={at === 0} />
          ))}
        </TimelineDetailCorner>
      )}
      {steps.length > 0 && (
        <TimelineDetailCorner kind="process-steps">
          <ProcessSteps steps={steps} />
        </TimelineDetailCorner>
      )}
      {mediaGen && (
        <TimelineDetailCorner kind="media-gen">
          <MediaGenerationDetail {...mediaGen} />
        </TimelineDetailCorner>
      )}
      {answers.length > 0 && (
        <TimelineDetailCorner kind="answer-text">
          {[0, 1, 2].map((at) => (
            <TimelineExpandableText key={at} text={answers[at] ?? answers[0]!} variant="answer" />
          ))}
        </TimelineDetailCorner>
      )}
    </>
  );
}
