/*
 * Turns a chosen motion style into a request for the agent, with the user's extra wish typed into
 * a small form. Pressing the button builds a handoff from the style card, makes a drawing node if
 * one is needed, then sends everything and calls onStarted. One AbortController per attempt ties
 * the steps together: the signal is checked between awaits, so that a form which has been
 * unmounted neither creates a node nor sends a request afterwards.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react';
import type { DrawingScene } from '../../../../../config/contracts/drawingAnimation.ts';
import { failureOf } from '../../../../../config/contracts/failure.ts';
import type { Said } from '../../../../../config/contracts/messages/said.ts';
import {
  ANIMATION_REQUEST,
  buildMotionStyleHandoff,
  DRAWING_REQUEST,
} from '../../../../agent/skills/motion-agent-handoff.ts';
import {
  type MotionNode,
  type MotionStyleCard,
  sendSkillRequestToAgent,
} from '../../../../agent/skills/motion-styles.ts';
import { useTranslate } from '../../../../i18n/language.tsx';
import { Button } from '../../../../ui/controls/button.tsx';
import { TextArea } from '../../../../ui/controls/field.tsx';

export interface MotionTarget extends MotionNode {
  /** Makes a drawing of its own for what is to come; answers its id. */
  prepareDrawingNode?(): Promise<string>;
}

export type MotionCreationMode = 'drawing' | 'animation';

export interface MotionCreationFormProps {
  card: MotionStyleCard & { skill: string };
  mode: MotionCreationMode;
  target: MotionTarget;
  /** As the user changed it. */
  scene?: DrawingScene;
  actions?: ReactNode;
  onStarted(): void;
}

/** Hands a style to the agent, with what the user wants of it. Who leaves while it is being prepared sends nothing. */
export function MotionCreationForm(props: MotionCreationFormProps) {
  const { card, mode, target, scene, actions, onStarted } = props;
  const t = useTranslate();
  const [wish, setWish] = useState('');
  const [isBusy, setBusy] = useState(false);
  const [problem, setProblem] = useState<Said>('');
  const running = useRef<AbortController | null>(null);
  // Unmounting aborts the running attempt; start then stops at its next signal check.
  useEffect(() => () => running.current?.abort(), []);
  const isDrawing = mode === 'drawing';

  async function start(): Promise<void> {
    // The ref blocks a second click at once, whereas isBusy would only be seen after the next
    // render.
    if (running.current) return;
    const attempt = new AbortController();
    running.current = attempt;
    const { signal } = attempt;
    setProblem('');
    setBusy(true);
    try {
      // The callback is split off, so that node holds only the data that goes along with the
      // request.
      const { prepareDrawingNode, ...node } = target;
      // Attachments are asked for only when both a project and a canvas are known.
      const attach = Boolean(node.projectId && node.canvasId);
      const handoff = await buildMotionStyleHandoff(card.skill, card, { edited: scene, attach, signal });
      const own = wish.trim();
      // Checked before prepareDrawingNode, since a drawing made for a form already closed would be
      // left behind.
      signal.throwIfAborted();
      // An animation begins in an empty drawing where there is none yet.
      const isPrepared = prepareDrawingNode && (isDrawing || !node.nodeId);
      // A still drawing gets a new node whenever the target can make one, even if nodeId is set;
      // an animation reuses an existing nodeId.
      const nodeId = isPrepared ? await prepareDrawingNode() : node.nodeId;
      signal.throwIfAborted();
      // The fourth argument is false only for a drawing with a blank wish and an untouched scene;
      // the wish then falls back to the standard sentence.
      await sendSkillRequestToAgent(
        isDrawing ? 'canvas-operations' : card.skill,
        {
          name: t(card.title),
          told: [isDrawing ? DRAWING_REQUEST : ANIMATION_REQUEST.trim(), handoff.brief],
          wish: own || t(isDrawing ? '用这个风格画一张画' : '用这个风格做一段动画'),
        },
        { ...node, nodeId },
        !isDrawing || own !== '' || scene !== undefined,
        handoff.attachments,
      );
      onStarted();
    } catch (error) {
      // An abort ends up here too, but it is no failure to show, and the form is gone by then.
      if (!signal.aborted) setProblem(failureOf(error));
    } finally {
      running.current = null;
      if (!signal.aborted) setBusy(false);
    }
  }

  return (
    <div className="catalog-form">
      <TextArea
        label="补充要求"
        aria-label={t(isDrawing ? '绘图要求' : '动画要求')}
        rows={2}
        placeholder={isDrawing ? '描述要画的主体' : '有具体动作时可补充'}
        value={wish}
        actionId="motion.wish"
        onValueChange={setWish}
      />
      <div className="catalog-tools">
        <Button look="primary" busy={isBusy} actionId={`motion.start-${mode}`} onClick={() => void start()}>
          {t(isBusy ? '正在准备…' : isDrawing ? '开始绘图' : '开始制作动画')}
        </Button>
        {actions}
      </div>
      {problem && (
        <p className="ui-error" role="alert">
          {t(problem)}
        </p>
      )}
    </div>
  );
}
