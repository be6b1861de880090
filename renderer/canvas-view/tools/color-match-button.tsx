/*
 * Offers a button for two or more pictures and films, and a dialog that asks which of them sets
 * the colours. The click freezes the current cards into asked; from then on the reference, the
 * slider and the batch work from that list and not from the selection. While progress is set a run
 * is under way: the choices are locked, and closing the dialog asks the batch to stop instead.
 */
import { Blend } from 'lucide-react';
import { useMemo, useRef, useState } from 'react';
import { withDescendants } from '../../../config/canvas-model/document/document-index.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { type Failure, failureOf } from '../../../config/contracts/failure.ts';
import { isFiniteNumber } from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import {
  type ColorMatchBatch,
  runColorMatchBatch,
} from '../../media-generation/batches/color-match-batch.ts';
import { Button } from '../../ui/controls/button.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { CanvasParameterSlider } from '../../ui/controls/parameter-slider.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { showToast } from '../../ui/notices/toasts.ts';
import { Dialog } from '../../ui/surfaces/dialog.tsx';

export interface ColorMatchButtonProps {
  projectId: string;
  canvasId: string;
  document: CanvasDocument;
  selectedIds: readonly string[];
  disabled: boolean;
  generate?: ColorMatchBatch['generate'];
}

interface Progress {
  made: number;
  of: number;
}

const isColoured = (node: CanvasNode): boolean =>
  (node.type === 'image' || node.type === 'video') && Boolean(dataOf(node).assetId);

/** Gives the chosen pictures and films the colours of one of them. */
export function ColorMatchButton(props: ColorMatchButtonProps) {
  const { projectId, canvasId, document, selectedIds, disabled, generate } = props;
  const t = useTranslate();
  // Groups are widened to what lies inside them; cards of other kinds, or without an asset, then
  // fall away.
  const nodes = useMemo(() => {
    const selected = withDescendants(document, selectedIds);
    return document.nodes.filter((node) => selected.has(node.id) && isColoured(node));
  }, [document, selectedIds]);
  /** What was chosen when the question came up; results must not join it. */
  const [asked, setAsked] = useState<readonly CanvasNode[] | null>(null);
  // An id that is not among the offered cards falls back to the first of them, so a choice from an
  // earlier round needs no reset.
  const [chosenId, setChosenId] = useState('');
  const [time, setTime] = useState(0);
  const [progress, setProgress] = useState<Progress | null>(null);
  const [isStopping, setStopping] = useState(false);
  const [failure, setFailure] = useState<Failure | null>(null);
  // A ref, since the running batch asks through a callback made when it started; state read there
  // would stay as it was at that drawing.
  const isStopped = useRef(false);
  // Stands after the hooks, which must run in the same order at each drawing. An open question
  // outlasts a selection that shrinks below two.
  if (!generate || (nodes.length < 2 && !asked)) return null;

  const offered = asked ?? nodes;
  const reference = offered.find(({ id }) => id === chosenId) ?? offered[0]!;
  const { duration } = dataOf(reference);
  // Without a usable duration the length is 0, which hides the slider and clamps the frame time to
  // 0. With a length of 5, a time of 8 left from a longer film becomes 5.
  const length = isFiniteNumber(duration) ? duration : 0;
  // Raises the flag and no more: progress stays until the batch has returned, and so does the
  // dialog.
  const stop = () => {
    isStopped.current = true;
    setStopping(true);
  };
  const close = () => (progress ? stop() : setAsked(null));
  const start = async () => {
    const backend = getLocalBackend({ projectId, canvasId });
    // The reference is not made anew: four offered cards make three results.
    const wanted = offered.length - 1;
    isStopped.current = false;
    setStopping(false);
    setFailure(null);
    setProgress({ made: 0, of: wanted });
    try {
      const { outputs } = await runColorMatchBatch({
        projectId,
        generate,
        nodeIds: offered.map(({ id }) => id),
        referenceNodeId: reference.id,
        referenceFrameTime: reference.type === 'video' ? Math.min(time, length) : 0,
        readDocument: async () => (await backend.projectOpen({ projectId })).document,
        stopped: () => isStopped.current,
        onProgress: (made, of) => setProgress({ made, of }),
      });
      // Reached when the batch returns, whether complete or cut short. If it throws, asked stays
      // set and the dialog remains open to show the failure.
      setAsked(null);
      const count = outputs.length;
      // Fewer results than wanted count as stopped, as with 2 of 3.
      if (count === wanted) showToast(t('统一调色完成：{count} 个', { count }), { tone: 'success' });
      else showToast(t('统一调色已停止，完成 {count} 个', { count }));
    } catch (error) {
      setFailure(failureOf(error));
    }
    // Runs after success and failure alike, since the catch does not throw again, and unlocks the
    // controls.
    setProgress(null);
  };
  return (
    <>
      <IconButton
        icon={Blend}
        label="统一调色"
        disabled={disabled}
        actionId="canvas.selection.color-match"
        onClick={() => {
          setFailure(null);
          setAsked(nodes);
        }}
      />
      <Dialog
        open={asked !== null}
        size="s"
        title="统一调色"
        onClose={close}
        actionId="canvas.color-match.dialog"
        footer={
          <>
            <Button disabled={isStopping && progress !== null} onClick={close}>
              {t(progress ? '停止' : '取消')}
            </Button>
            <Button
              look="primary"
              data-initial-focus=""
              disabled={progress !== null}
              actionId="canvas.color-match.start"
              onClick={() => void start()}
            >
              {progress ? `${progress.made} / ${progress.of}` : t('开始调色')}
            </Button>
          </>
        }
      >
        <p>{t('其余素材按基准的颜色各生成一个新版本，原素材不变。')}</p>
        <SettingsSelect
          label="调色基准"
          value={reference.id}
          options={offered.map((node, index) => ({
            value: node.id,
            label: dataOf(node).title || `${index + 1}`,
          }))}
          disabled={progress !== null}
          actionUiId="canvas.color-match.reference"
          onChange={setChosenId}
        />
        {reference.type === 'video' && length > 0 && (
          <CanvasParameterSlider
            inline
            label="画面"
            value={Math.min(time, length)}
            min={0}
            max={length}
            step={0.1}
            disabled={progress !== null}
            formatValue={(seconds) => `${seconds.toFixed(1)} s`}
            onChange={setTime}
          />
        )}
        {failure && <p role="alert">{t(failure)}</p>}
      </Dialog>
    </>
  );
}
