/*
 * Maps a place on a pad to two angles: -180 to 180 from left to right, and 90 to -90 from top to
 * bottom. The angles belong to the caller; the pad reports new ones and draws its marker from
 * those it is given. Pointer capture serves as the drag state, so moves count only between press
 * and release.
 */
import type { KeyboardEvent, PointerEvent } from 'react';
import { useTranslate } from '../../../i18n/language.tsx';
import './spatial-angle-pad.css';

export interface SpatialAnglePadProps {
  horizontal: number;
  vertical: number;
  onChange: (horizontal: number, vertical: number) => void;
  label: string;
  actionId?: string;
  disabled?: boolean;
}

const KEY_STEP = 5;
const ARROWS: Readonly<Record<string, readonly [across: number, up: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, 1],
  ArrowDown: [0, -1],
};

/** Two angles at once: around the subject, and above or below it. */
export function SpatialAnglePad(props: SpatialAnglePadProps) {
  const { horizontal, vertical, onChange, label, actionId, disabled = false } = props;
  const t = useTranslate();
  const report = ({ currentTarget, clientX, clientY }: PointerEvent) => {
    const { left, top, width, height } = currentTarget.getBoundingClientRect();
    // Three quarters of the way across gives (1.5 - 1) * 180 = 90.
    const across = (((clientX - left) / width) * 2 - 1) * 180;
    // Screen coordinates grow downwards, hence the subtraction: a quarter of the way down gives
    // 45.
    const up = (0.5 - (clientY - top) / height) * 180;
    // Rounding a small negative angle yields -0, which || 0 turns into plain 0.
    onChange(Math.round(across) || 0, Math.round(up) || 0);
  };
  const turnByKey = (event: KeyboardEvent) => {
    const arrow = Object.hasOwn(ARROWS, event.key) ? ARROWS[event.key] : undefined;
    if (!arrow || disabled) return;
    // Reached only for arrows that are used, so Tab and other keys keep their effect.
    event.preventDefault();
    const within = (angle: number, most: number) => Math.min(most, Math.max(-most, angle));
    // Keys stop at the limits and don't wrap around: 178 + 5 becomes 180.
    onChange(within(horizontal + arrow[0] * KEY_STEP, 180), within(vertical + arrow[1] * KEY_STEP, 90));
  };
  return (
    <div
      className="angle-pad nodrag"
      role="slider"
      tabIndex={disabled ? -1 : 0}
      aria-label={t(label)}
      aria-valuenow={horizontal}
      aria-valuemin={-180}
      aria-valuemax={180}
      aria-valuetext={t('水平 {horizontal} 度，垂直 {vertical} 度', { horizontal, vertical })}
      aria-disabled={disabled || undefined}
      data-action-ui-id={actionId}
      onKeyDown={turnByKey}
      onPointerDown={(event) => {
        if (disabled || event.button !== 0) return;
        event.stopPropagation();
        // Lets a drag continue when the pointer leaves the pad.
        event.currentTarget.setPointerCapture(event.pointerId);
        report(event);
      }}
      onPointerMove={(event) => event.currentTarget.hasPointerCapture(event.pointerId) && report(event)}
      onPointerUp={(event) => {
        if (!event.currentTarget.hasPointerCapture(event.pointerId)) return;
        // Reports the place of release before capture is given up.
        report(event);
        event.currentTarget.releasePointerCapture(event.pointerId);
      }}
    >
      <span
        className="angle-pad-marker"
        style={{ left: `${((horizontal + 180) / 360) * 100}%`, top: `${((90 - vertical) / 180) * 100}%` }}
      />
      <output>
        {horizontal}° / {vertical}°
      </output>
    </div>
  );
}
