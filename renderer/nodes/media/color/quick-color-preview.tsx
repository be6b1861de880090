/*
 * Paints a copy of an image or of a film's current frame onto a canvas and recolours it with an
 * SVG filter built from the colour steps. The pixels are drawn in an effect that runs again for
 * another source or moment, while new steps just rebuild the filter, so moving a slider does not
 * draw the picture again.
 */
import { type RefObject, useEffect, useId, useRef } from 'react';
import type { ColorStep } from './quick-colors.ts';

export interface QuickColorPreviewProps {
  /** The picture, or the film at its moment. */
  source: RefObject<HTMLImageElement | HTMLVideoElement | null>;
  /** Another one whenever the source shows something else. */
  moment: number;
  /**
   * Applied in this order. A matrix step has three rows of four; the filter takes four rows of
   * five, so a zero is put in for alpha and a last row added that leaves alpha as it is.
   */
  steps: readonly ColorStep[];
  label: string;
}

const MAX_SIDE = 1024;

/** Shows the colours while somebody still moves a slider. */
export function QuickColorPreview({ source, moment, steps, label }: QuickColorPreviewProps) {
  const id = useId();
  const canvas = useRef<HTMLCanvasElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the film shows another picture then
  useEffect(() => {
    const shown = source.current;
    const target = canvas.current;
    if (!shown || !target) return;
    const isFilm = shown instanceof HTMLVideoElement;
    const width = isFilm ? shown.videoWidth : shown.naturalWidth;
    const height = isFilm ? shown.videoHeight : shown.naturalHeight;
    // The size is zero until the picture or the film's first data has loaded. The canvas then
    // stays as it was until the effect runs again.
    if (width === 0 || height === 0) return;
    // Never enlarges: 4096 by 2048 gives 0.25 and a canvas of 1024 by 512, while 800 by 600 keeps
    // its size.
    const scale = Math.min(1, MAX_SIDE / Math.max(width, height));
    // Setting a canvas's size clears it, so both sides must be set before the drawing.
    target.width = Math.round(width * scale);
    target.height = Math.round(height * scale);
    target.getContext('2d')?.drawImage(shown, 0, 0, target.width, target.height);
  }, [source, moment]);
  return (
    <>
      <svg width="0" height="0" aria-hidden="true" style={{ position: 'absolute' }}>
        <filter id={id} colorInterpolationFilters="sRGB" x="0" y="0" width="1" height="1">
          {steps.map((step, index) =>
            'matrix' in step ? (
              <feColorMatrix
                // biome-ignore lint/suspicious/noArrayIndexKey: steps have no other identity
                key={index}
                values={[...step.matrix, [0, 0, 0]]
                  .map(([red, green, blue, constant = 0], row) =>
                    [red, green, blue, row === 3 ? 1 : 0, constant].join(' '),
                  )
                  .join(' ')}
              />
            ) : (
              // biome-ignore lint/suspicious/noArrayIndexKey: as above
              <feComponentTransfer key={index}>
                <feFuncR type="table" tableValues={step.curves[0]!.join(' ')} />
                <feFuncG type="table" tableValues={step.curves[1]!.join(' ')} />
                <feFuncB type="table" tableValues={step.curves[2]!.join(' ')} />
              </feComponentTransfer>
            ),
          )}
        </filter>
      </svg>
      <canvas
        ref={canvas}
        role="img"
        aria-label={label}
        style={{ filter: steps.length > 0 ? `url(#${CSS.escape(id)})` : undefined }}
      />
    </>
  );
}
