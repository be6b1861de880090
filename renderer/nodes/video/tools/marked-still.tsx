import { ImageToolHandles } from '../../image/handles/image-tool-handles.tsx';
import { FilmStill } from './film-still.tsx';
import { repairSelection, withRepairSelection } from './repair-settings.ts';
import type { VideoToolPanelProps } from './video-tool-panel-props.ts';

type MarkedStillProps = Pick<VideoToolPanelProps, 'film' | 'settings' | 'disabled' | 'onChange'> & {
  time: number;
  /** What was found at the marked place, as a picture. */
  selectionUrl?: string;
  onTime: (time: number) => void;
};

/** One moment of a film, and the place in it that is to be changed. */
export function MarkedStill(props: MarkedStillProps) {
  const { film, settings, disabled, onChange, time, selectionUrl = '', onTime } = props;
  return (
    <FilmStill url={film.url} time={time} duration={film.duration} disabled={disabled} onTime={onTime}>
      <ImageToolHandles
        tool="annotate"
        selectionUrl={selectionUrl}
        settings={repairSelection(settings)}
        disabled={disabled}
        onChange={(selection) => onChange(withRepairSelection(settings, selection))}
      />
    </FilmStill>
  );
}
