/*
 * Draws two rows of swatches, one swatch for each data type in the node contract and one for each
 * accent theme. The colours are CSS variables whose names are built from the port name or the
 * theme id, so a new entry shows up here by itself but needs its own variable in the styles.
 */
import { customNodeContract } from '../../config/canvas-model/kinds/custom-nodes.ts';
import { ACCENT_THEMES } from '../settings/choices.ts';
import { useSampleText } from './sample-text.ts';
import { Section } from './section.tsx';

export function CanvasColours() {
  const t = useSampleText();
  return (
    <Section title={t('画布颜色')}>
      <div className="gallery-canvas">
        {customNodeContract.dataTypes.map((port) => (
          <span key={port} className="gallery-colour">
            <span className="gallery-port" style={{ background: `var(--port-${port})` }} />
            {port}
          </span>
        ))}
      </div>
      <div className="gallery-canvas">
        {ACCENT_THEMES.map(({ id, label }) => (
          <span
            key={id}
            className="gallery-group"
            style={{
              borderColor: `var(--group-${id})`,
              background: `color-mix(in srgb, var(--group-${id}) 14%, transparent)`,
            }}
          >
            {t(label)}
          </span>
        ))}
      </div>
    </Section>
  );
}
