import { CircleHelp } from 'lucide-react';
import { shownFileKind } from '../../agent/answers/file-kind.ts';
import { FileTypeIcon } from '../parts/file-views.tsx';
import './questions.css';

const SIZE = 14;
/** From the outer line to the inner one: how much of its length is drawn. */
const OUTLINES = [
  ['outer', 24],
  ['middle', 20],
  ['core', 14],
] as const;
const LENGTH = 100;
/** Two lights run around, each fading towards its ends: a shorter line lies in the middle of the longer one. */
const dashesOf = (drawn: number): string => {
  const before = (OUTLINES[0][1] - drawn) / 2;
  return `0 ${before} ${drawn} ${LENGTH / 2 - drawn - before}`;
};

export const QuestionIcon = ({ actionId }: { actionId?: string }) => (
  <span className="chat-question-icon" data-action-ui-id={actionId}>
    <CircleHelp size={SIZE} aria-hidden="true" />
  </span>
);

/** Draws itself when its option is chosen. */
export const QuestionSelectionCheck = ({ selected }: { selected: boolean }) => (
  <svg
    className="chat-question-check"
    data-selected={selected || undefined}
    viewBox="0 0 16 16"
    aria-hidden="true"
  >
    <path d="M3.5 8.5 6.5 11.5 12.5 4.5" pathLength={1} />
  </svg>
);

/** Runs around a card as long as it waits. */
export const QuestionWaitingFlow = () => (
  <svg className="chat-question-flow" data-action-ui-id="chat-question-waiting-flow" aria-hidden="true">
    {OUTLINES.map(([name, drawn]) => (
      <rect key={name} data-outline={name} pathLength={LENGTH} strokeDasharray={dashesOf(drawn)} />
    ))}
  </svg>
);

export interface QuestionAttachment {
  readonly filename: string;
  readonly fileType: string;
}

export function QuestionAttachmentTile({ filename, fileType }: QuestionAttachment) {
  const tag = filename.includes('.') ? filename.slice(filename.lastIndexOf('.') + 1) : fileType;
  return (
    <span
      className="chat-question-attachment"
      data-action-ui-id="chat-question-history-attachment"
      data-path={filename}
      title={filename}
    >
      <FileTypeIcon kind={shownFileKind(filename, fileType)} />
      <small>{tag}</small>
    </span>
  );
}
