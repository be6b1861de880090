/*
 * Draws the card of a project's master and hands the rendering to the chat agent. The object URL
 * of the master and the stored status together give a phase, and the phase decides between player,
 * progress and notice, and between download link and agent button. Edited settings go out as
 * patches through update and come back in the node's data, from which both the selects and the
 * agent's prompt are made. The card renders no film itself: it sends a request, and later progress
 * reaches it through the node.
 */
import { Clapperboard, Download } from 'lucide-react';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { lockedLabelOr } from '../../canvas-engine/edits/canvas-lock.ts';
import { useCanvasCards, useNodeEdits } from '../../canvas-view/cards/canvas-cards.ts';
import type { NodeCardProps } from '../../canvas-view/cards/node-kind-view.ts';
import { useHasChat } from '../../chat/add-to-chat.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { useProjectAssetObjectUrl } from '../../media/use-project-asset-url.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { Spinner } from '../../ui/controls/spinner.tsx';
import { TaskProgressBar } from '../../ui/controls/task-progress-bar.tsx';
import { showAlert } from '../../ui/notices/alerts.ts';
import { renderNodeFrame } from '../frame/node-frame.tsx';
import { useAutoNodeSize } from '../frame/use-auto-node-size.ts';
import { useMeasuredMedia } from '../media/use-measured-media.ts';
import { keepPlayerWhole } from '../media/whole-player.ts';
import { requestAgentForNode } from '../toolbar/agent-hand-off.ts';
import { CardActionBar } from '../toolbar/card-action-bar.tsx';
import {
  MAX_BITRATE_LENGTH,
  masterFileName,
  masterRenderPrompt,
  OUTPUT_CHOICES,
  type OutputPhase,
  outputPhase,
  outputProgress,
  outputSettingPatch,
  outputSettings,
} from './output-settings.ts';
import './output-node-card.css';

const PREFIX = 'canvas.output-node';
/**
 * Completed is left out because that phase offers a download instead. A phase added to OutputPhase
 * must get a label here before this compiles.
 */
const AGENT_LABELS: Readonly<Record<Exclude<OutputPhase, 'completed'>, string>> = {
  waiting: '交给 Agent 渲染母带',
  rendering: '渲染中',
  failed: '交给 Agent 重试渲染',
};

/** The master of a project: its settings, its rendering and the finished film. */
export function OutputNodeCard(props: NodeCardProps) {
  const { node } = props;
  const { editing, locked } = useCanvasCards();
  const { projectId } = editing;
  const { update } = useNodeEdits(node.id);
  const data = dataOf(node);
  const t = useTranslate();
  const master = useProjectAssetObjectUrl(projectId, node);
  // Completed is reached only when the URL is there, so a status that claims a finished film can't
  // show a download without one.
  const phase = outputPhase(data, master.url !== undefined);
  // These have the defaults filled in, so each select has a value even on a node that stores none.
  // The bitrate field reads the raw data instead and stays blank until someone types.
  const settings = outputSettings(data);
  const measured = useMeasuredMedia(node);
  const hasChat = useHasChat();
  useAutoNodeSize(node);

  // Sends the settings as this render shows them. requestAgentForNode returns a problem when the
  // request can't be handed over; the user is told of it, and nothing is changed on the node here.
  const render = () => {
    const request = { projectId, nodeId: node.id, nodeType: 'output', prompt: masterRenderPrompt(data) };
    const problem = requestAgentForNode(request);
    if (problem) void showAlert(problem);
  };

  // Selects work with strings, so a frame rate of 30 is shown as '30' and outputSettingPatch makes
  // it a number again on its way back. Keys typed into the bitrate field stop there, or handlers
  // further up would take them for their own. The check for a phase other than completed isn't
  // idle: it lets AGENT_LABELS be indexed by what remains. The agent button needs a chat, and it
  // is disabled during a rendering so that a second one isn't asked for.
  const body = (
    <div className="output-node" data-action-ui-id={`${PREFIX}.root`} data-phase={phase}>
      <div className="output-node-preview" data-action-ui-id={`${PREFIX}.preview`}>
        {master.url ? (
          // biome-ignore lint/a11y/useMediaCaption: the film carries its own subtitles
          <video
            ref={keepPlayerWhole}
            src={master.url}
            controls
            preload="metadata"
            onLoadedMetadata={(event) =>
              measured(event.currentTarget.videoWidth, event.currentTarget.videoHeight)
            }
          />
        ) : (
          <OutputPhaseNotice phase={phase} node={node} />
        )}
      </div>
      <div className="output-node-settings">
        {OUTPUT_CHOICES.map(({ key, label, name, options }) => (
          <div
            key={key}
            className="output-node-setting"
            data-media-attribute={key === 'resolution' ? key : undefined}
          >
            <span>{t(label)}</span>
            <SettingsSelect
              label={name}
              value={String(settings[key])}
              options={options}
              disabled={locked}
              compact
              onChange={(value) => update(outputSettingPatch(key, value))}
            />
          </div>
        ))}
        <label className="output-node-setting">
          <span>{t('码率')}</span>
          <input
            className="output-node-bitrate"
            aria-label={t('母带码率')}
            value={data.bitrate ?? ''}
            disabled={locked}
            onKeyDown={(event) => event.stopPropagation()}
            onChange={(event) => update({ bitrate: event.target.value.slice(0, MAX_BITRATE_LENGTH) })}
          />
        </label>
      </div>
      <div className="output-node-actions" data-action-ui-id={`${PREFIX}.actions`}>
        {phase === 'completed' && master.url ? (
          <>
            <span className="output-node-badge">{t('真实项目母带')}</span>
            <a
              className="ui-button"
              data-look="primary"
              data-size="s"
              href={master.url}
              download={masterFileName(data)}
            >
              <Icon icon={Download} />
              {t('下载母带')}
            </a>
          </>
        ) : (
          phase !== 'completed' &&
          hasChat && (
            <Button
              size="s"
              look="primary"
              title={t(lockedLabelOr(locked, '交给 Agent 渲染母带'))}
              disabled={locked || phase === 'rendering'}
              onClick={render}
            >
              {t(AGENT_LABELS[phase])}
            </Button>
          )
        )}
      </div>
    </div>
  );
  // A node without a title is headed by the general name. When the film can't be read, the frame
  // is told that the asset is missing and gets the means to read it again.
  return renderNodeFrame(props, data.title || t('母带输出'), Clapperboard, body, 'output', {
    assetMissing: master.state === 'failed',
    onRetryAssetRead: master.retry,
    // The bar is told of content only in the completed phase, when there is a film for its tools
    // to work on.
    renderToolbarTools: () => (
      <CardActionBar node={node} actionPrefix={PREFIX} content="video" hasContent={phase === 'completed'} />
    ),
  });
}

/**
 * Takes the player's place while there is no URL. Rendering gets a live status with a bar, and the
 * other phases get one line of text.
 */
function OutputPhaseNotice({ phase, node }: { phase: OutputPhase; node: CanvasNode }) {
  const t = useTranslate();
  if (phase === 'rendering') {
    // Text and bar share this one rounded and bounded number, so they can't disagree.
    const progress = outputProgress(node.data);
    return (
      <div className="output-node-notice" role="status">
        <Spinner />
        <p>
          {t('母带渲染中')} {progress}%
        </p>
        <TaskProgressBar label="母带渲染中" value={progress} />
      </div>
    );
  }
  // A stored message is put through failureOf and takes precedence. A failed node without one,
  // such as a completed node whose film is gone, gets the general sentence.
  const failure = dataOf(node).errorMessage;
  const text =
    phase === 'failed' ? (failure ? failureOf(failure) : '母带渲染失败或完成资产缺失') : '等待母带渲染';
  // Only a failure is an alert, which screen readers announce at once; waiting is an ordinary
  // state and stays quiet.
  return (
    <p className="output-node-notice" data-tone={phase} role={phase === 'failed' ? 'alert' : undefined}>
      {t(text)}
    </p>
  );
}
