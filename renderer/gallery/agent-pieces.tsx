/*
 * Draws one gallery section in which pieces of the agent chat stand side by side, fed with fixed
 * samples instead of a running conversation. Most need no more than their props. State is kept
 * here for the pieces that can be operated: the editable prompt, the preview in the list of
 * removed files and the attachment dialog. Each of these gets its value and a setter, so what is
 * done in it comes back through a new render.
 */
import { useState } from 'react';
import { RemovedFilesList, type RemovedPlace } from '../agent-chat/decisions/removed-files-list.tsx';
import {
  ArtifactAssetCard,
  ArtifactPreviewFailed,
  AudioArtifactChip,
  GeneratedSubImage,
  HandoffTargetsNotice,
  MediaModelSelector,
  MediaUnavailableMark,
  TurnArtifacts,
} from '../agent-chat/parts/artifact-views.tsx';
import { ExpandableText } from '../agent-chat/parts/expandable-text.tsx';
import { FileSegment, MentionFileRow } from '../agent-chat/parts/file-views.tsx';
import {
  AgentTagsRow,
  BrailleSpinner,
  ConnectorSegment,
  HistoryRailPreview,
  InlineColorValue,
  ModelSegment,
  SessionCostPopover,
} from '../agent-chat/parts/message-extras.tsx';
import {
  AgentPromoBanner,
  AttachmentNoticeDialog,
  ControllerRecoveryBanner,
  DiffReviewBar,
  LoopGuardDock,
  SkillReloadDock,
  StartupNotices,
  ToolConfirmMiniBar,
} from '../agent-chat/parts/notices.tsx';
import { EditablePromptBlock, PromptBlock } from '../agent-chat/parts/prompt-block.tsx';
import { AgentTodoCard, PlanTimelineRow, TodoCard } from '../agent-chat/parts/todo-card.tsx';
import { QuestionHistoryCard } from '../agent-chat/questions/question-history.tsx';
import { QuestionToolCard } from '../agent-chat/questions/question-tool-card.tsx';
import { ModelDownloadState } from '../agent-chat/timeline/model-download-state.tsx';
import { Button } from '../ui/controls/button.tsx';
import { useSampleText } from './sample-text.ts';
import { Row, Section } from './section.tsx';

/**
 * Long enough to show how text wraps. It fills the fixed block, is the first value of the editable
 * one, and stands three times, on lines of its own, in the expandable text.
 */
const PROMPT =
  '清晨的海边，薄雾，远处一艘小船，低机位，冷色调，电影感构图，地平线压低，留出标题位置，画面安静而开阔，颗粒感轻微。';
/**
 * One entry for each of three states, so that a card shows them together. `AgentTodoCard` gets the
 * same entries with `text` renamed to `goal`.
 */
const TODOS = [
  { id: 'a', text: '写出三场戏', status: 'completed' },
  { id: 'b', text: '生成开场画面', status: 'running' },
  { id: 'c', text: '挑选海浪声', status: 'pending' },
];
/**
 * The first two files share a folder and the third lies one level higher: `b.png`, at 1, becomes
 * `/film/shots/b.png`, while `notes.md`, at 2, becomes `/film/notes.md`. Path and directory repeat
 * the same condition and have to be changed together.
 */
const REMOVED = ['a.png', 'b.png', 'notes.md'].map((name, at) => ({
  path: at < 2 ? `/film/shots/${name}` : `/film/${name}`,
  name,
  directory: at < 2 ? '/film/shots/' : '/film/',
  kind: 'file' as const,
}));

/** Pieces of a conversation whose data come from elsewhere. */
export function AgentPieces() {
  // Applied to the words written in the markup below. The constants above, such as the prompt and
  // the entries of the list, are passed on as they stand.
  const t = useSampleText();
  const [isNoticeOpen, setIsNoticeOpen] = useState(false);
  // Undefined until the list reports a place through `onPreview`; it is then handed back to the
  // list as `preview`.
  const [removed, setRemoved] = useState<RemovedPlace>();
  // Edits stay in this component and are gone when it unmounts. The fixed block keeps showing
  // `PROMPT`, so both can be compared.
  const [prompt, setPrompt] = useState(PROMPT);
  // The question card comes once for each of four phases, and only the answered one carries a
  // question and a history. The recovery banner gets a handler that does nothing, as there is no
  // controller behind it here.
  return (
    <Section title={t('Agent 组件')}>
      <TodoCard items={TODOS} />
      <AgentTodoCard items={TODOS.map(({ id, text, status }) => ({ id, goal: text, status }))} />
      <PlanTimelineRow />
      <QuestionToolCard chain={{ phase: 'interrupted', detail: t('哪一种风格？') }} />
      <QuestionToolCard chain={{ phase: 'dismissed' }} />
      <QuestionToolCard chain={{ phase: 'error' }} />
      <QuestionToolCard
        chain={{
          phase: 'answered',
          interact: { content: t('还有什么要注意的？') },
          history: [
            {
              question: t('哪一种风格？'),
              answer: t('水墨'),
              attachments: [{ filename: 'cover.png', fileType: 'image' }],
            },
          ],
        }}
      />
      <QuestionHistoryCard
        entries={[{ callId: 'a', question: t('哪一种风格？'), answer: t('水墨'), rejected: true }]}
        references={[{ kind: 'image', label: 'cover.png' }]}
      />
      <PromptBlock text={PROMPT} />
      <EditablePromptBlock paramKey="prompt" value={prompt} onChange={setPrompt} />
      <ExpandableText text={`${PROMPT}\n${PROMPT}\n${PROMPT}`} />
      <Row>
        <ToolConfirmMiniBar />
        <InlineColorValue value="#2f6f8f" />
        <ModelSegment model="sdxl" />
        <ConnectorSegment name="drive" />
        <FileSegment filename="voice.wav" />
        <BrailleSpinner />
        <MediaUnavailableMark />
      </Row>
      <AgentTagsRow />
      <MediaModelSelector />
      <TurnArtifacts />
      <HandoffTargetsNotice />
      <Row>
        <ArtifactAssetCard name="cover.png" meta="PNG" />
        <AudioArtifactChip name="waves.wav" />
        <MentionFileRow name="brief.md" meta="2 KB" />
      </Row>
      <ArtifactPreviewFailed name="clip.mp4" />
      <GeneratedSubImage />
      <HistoryRailPreview user={t('写出三场戏')} agent={t('开场的文字已经改好。')} />
      <LoopGuardDock />
      <AgentPromoBanner />
      <StartupNotices />
      <SkillReloadDock />
      <DiffReviewBar />
      <ModelDownloadState params="" />
      <SessionCostPopover costs={{ rows: [{ label: 'Tokens', value: '480' }], total: '0.02' }} />
      <ControllerRecoveryBanner status="outcome-unknown" available sending={false} onRecover={() => {}} />
      <Row>
        <Button actionId="gallery.attachment-notice" onClick={() => setIsNoticeOpen(true)}>
          {t('附件说明')}
        </Button>
      </Row>
      <RemovedFilesList files={REMOVED} projectId="film" preview={removed} onPreview={setRemoved} />
      <AttachmentNoticeDialog open={isNoticeOpen} onClose={() => setIsNoticeOpen(false)} />
    </Section>
  );
}
