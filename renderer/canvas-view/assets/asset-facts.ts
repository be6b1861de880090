/*
 * Turns the measurements of an asset into a few short texts, leaving out those that are missing or
 * zero.
 */
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { formatByteCount } from '../../../config/contracts/values/byte-count.ts';

/** What tells one file from another at a glance: how large, how long. */
export const assetFacts = ({ width, height, duration, size }: ProjectAsset): string[] =>
  [
    width && height ? `${width} × ${height}` : '',
    duration ? clock(duration) : '',
    size ? formatByteCount(size) : '',
  ].filter(Boolean);

export function clock(seconds: number): string {
  // At least one second, so 0.4 gives 0:01. The hours appear only when there are some: 65 gives
  // 1:05 and 3661 gives 1:01:01.
  const whole = Math.max(1, Math.round(seconds));
  const [hours, ...rest] = [Math.floor(whole / 3600), Math.floor(whole / 60) % 60, whole % 60];
  const [first, ...others] = hours ? [hours, ...rest] : rest;
  return [first, ...others.map((part) => String(part).padStart(2, '0'))].join(':');
}
