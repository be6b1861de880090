import { useMemo } from 'react';
import { encodeQrMatrix } from './qr-matrix.ts';

/** Light around the code, in modules: without it cameras don't find it. */
const MARGIN = 4;

/** Dark on white in every theme, as cameras expect it. */
export function QrCode({ text, label }: { text: string; label: string }) {
  const { size, path } = useMemo(() => {
    const matrix = encodeQrMatrix(text);
    const dark = matrix.flatMap((line, row) =>
      line.flatMap((isDark, column) => (isDark ? [`M${column + MARGIN} ${row + MARGIN}h1v1h-1z`] : [])),
    );
    return { size: matrix.length + 2 * MARGIN, path: dark.join('') };
  }, [text]);
  return (
    <svg
      className="phone-pairing-code"
      viewBox={`0 0 ${size} ${size}`}
      shapeRendering="crispEdges"
      role="img"
      aria-label={label}
    >
      <path fill="#fff" d={`M0 0h${size}v${size}H0z`} />
      <path fill="#000" d={path} />
    </svg>
  );
}
