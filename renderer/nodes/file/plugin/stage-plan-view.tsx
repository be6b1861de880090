/*
 * Draws a director stage from above as a small SVG, with the time of its last change below.
 * stagePlan does the geometry and returns marks and a box in metres; this view makes the box the
 * viewBox and places one path for each mark.
 */
import { useMemo } from 'react';
import { readPluginNodeState } from '../../../../config/canvas-model/plugins/plugin-node-state.ts';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { useLanguage, useTranslate } from '../../../i18n/language.tsx';
import { secondText } from '../../../i18n/times.ts';
import { type PlanMark, stagePlan } from './stage-plan.ts';

/**
 * Drawn around the origin at about unit size, so that translate, rotate and scale can place them.
 * The camera's wide edge is at negative y, which is up in SVG: at turn 0 it opens towards the back
 * of the stage.
 */
const SHAPES: Readonly<Record<PlanMark['kind'], string>> = {
  figure: 'M0-1A1 1 0 0 1 0 1A1 1 0 0 1 0-1Z',
  thing: 'M-.8-.8H.8V.8H-.8Z',
  camera: 'M0 .9L-.9-.9H.9Z',
};
/** Of the longer side. */
const MARK = 1 / 18;

export function StagePlanView({ node }: { node: CanvasNode }) {
  const t = useTranslate();
  const language = useLanguage();
  const scene = readPluginNodeState(node, '3d-director-stage');
  const { marks, box, changedAt } = useMemo(() => stagePlan(scene ?? {}), [scene]);
  const { x, y, width, height } = box;
  // Marks keep the same share of the picture whatever the size of the stage: in a box 6 by 6 the
  // scale is 6 / 18, a third of a metre.
  const scale = Math.max(width, height) * MARK;
  return (
    <>
      <svg className="stage-plan" viewBox={`${x} ${y} ${width} ${height}`} aria-hidden="true">
        {marks.map(({ id, kind, turn, ...at }) => (
          <path
            key={`${kind} ${id}`}
            data-kind={kind}
            d={SHAPES[kind]}
            transform={`translate(${at.x} ${at.y}) rotate(${turn}) scale(${scale})`}
          />
        ))}
      </svg>
      {changedAt !== undefined && (
        <small>
          {t('上次修改：{time}', {
            time: secondText(changedAt, language),
          })}
        </small>
      )}
    </>
  );
}
