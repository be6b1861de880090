/*
 * Lists the files of a subject, with a play button for sounds and a thumbnail for the rest. The
 * list holds the id of the sound that is on, and each sound learns from it whether it should play.
 * Pressing play sets that id, which lets the sound's url be read; when the url arrives the audio
 * element appears and an effect starts it. The end, an error or a refused start reports back and
 * clears the id.
 */
import { Pause, Play, RotateCcw } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { messageOf } from '../../../../config/contracts/failure.ts';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { useProjectAssetObjectUrl } from '../../../media/use-project-asset-url.ts';
import { IconButton } from '../../../ui/controls/icon-button.tsx';
import { AssetThumbnail } from './asset-thumbnail.tsx';
import { labelOf } from './asset-views.ts';

/** The files of a subject. One sound plays at a time. */
export function AttachedFiles({ files, projectId }: { files: readonly ProjectAsset[]; projectId: string }) {
  // Empty when nothing plays. Switching off clears it only if it still names the same file: when B
  // has taken over from A, a late stop from A leaves B playing.
  const [playing, setPlaying] = useState('');
  return (
    <ul className="asset-center-attachments">
      {files.map((file) => (
        <li key={file.assetId}>
          {file.kind === 'audio' ? (
            <AttachedAudio
              file={file}
              projectId={projectId}
              isPlaying={playing === file.assetId}
              onPlay={(isOn) => setPlaying((now) => (isOn ? file.assetId : now === file.assetId ? '' : now))}
            />
          ) : (
            <AssetThumbnail asset={file} projectId={projectId} />
          )}
          <span dir="auto">{labelOf(file)}</span>
        </li>
      ))}
    </ul>
  );
}

interface AttachedAudioProps {
  file: ProjectAsset;
  projectId: string;
  isPlaying: boolean;
  onPlay(isOn: boolean): void;
}

/**
 * Tested against name and message of a failed start. An AbortError, as when the element goes away
 * before playing begins, matches and is not shown as a problem.
 */
const INTERRUPTED = /abort|interrupt|not allowed|notallowed/i;

function AttachedAudio({ file, projectId, isPlaying, onPlay }: AttachedAudioProps) {
  const t = useTranslate();
  const { assetId, contentVersion } = file;
  // Nothing is read of what nobody listens to.
  const node = { id: assetId, type: 'audio', data: isPlaying ? { assetId, contentVersion } : {} };
  // Without the asset in its data the node asks for nothing, so pausing also lets go of the url.
  const { url, state, retry } = useProjectAssetObjectUrl(projectId, node);
  const [problem, setProblem] = useState('');
  const player = useRef<HTMLAudioElement>(null);
  const hasFailed = state === 'failed';
  // Keeps the newest onPlay within reach of the effect. The list passes a new function on every
  // render; as a dependency it would call play again each time.
  const stop = useRef(() => {});
  stop.current = () => onPlay(false);
  useEffect(() => {
    // The element is rendered only with a url and while playing, so the ref can be empty here.
    if (!url || !player.current) return;
    player.current.play().catch((error: unknown) => {
      const { name = '' } = error as Partial<Error>;
      if (!INTERRUPTED.test(`${name} ${messageOf(error)}`)) setProblem('音频附件暂时无法播放');
      // Runs for interruptions too, so the button does not go on showing pause for a sound that
      // never started.
      stop.current();
    });
  }, [url]);
  const label = labelOf(file);
  return (
    <>
      <IconButton
        icon={hasFailed ? RotateCcw : isPlaying ? Pause : Play}
        label={`${t(hasFailed ? '重试播放' : isPlaying ? '暂停' : '播放')} ${label}`}
        size="m"
        actionId="asset-center-attachment-audio-play"
        onClick={(event) => {
          // Keeps the press from also reaching click handlers of the elements around the button.
          event.stopPropagation();
          setProblem('');
          // After a failed read the press tries again and leaves the playing state as it is;
          // otherwise it toggles it.
          if (hasFailed) retry();
          else onPlay(!isPlaying);
        }}
      />
      {url && isPlaying && (
        // biome-ignore lint/a11y/useMediaCaption: it is the user's own recording
        <audio
          ref={player}
          src={url}
          data-action-ui-id="asset-center-attachment-audio"
          onEnded={() => onPlay(false)}
          onError={() => {
            // Covers errors of the element itself, such as a format it cannot decode, which can
            // come after playing has begun.
            setProblem('音频附件暂时无法播放');
            onPlay(false);
          }}
        />
      )}
      {(hasFailed || problem) && (
        <span role="alert">{t(hasFailed ? '音频附件暂时无法播放，请重试' : problem)}</span>
      )}
    </>
  );
}
