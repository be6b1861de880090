/*
 * Marks the stretches of the timeline that have no picture and puts a button on each that mends
 * it. Gaps before a clip are shown on that clip's own track; sound that outlasts the pictures gets
 * one mark, on a single video track. Times become pixels through the scale, and the mark chooses
 * the form of its button by the width that results.
 */
import { FoldHorizontal, type LucideIcon, Scissors } from 'lucide-react';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { endOf, gapsOf, picturesEnd, soundsBehind } from '../film/film.ts';
import { useStudio, useView } from '../studio.ts';
import { HEAD } from './head-width.ts';

/** What the picture of a button needs, in pixels. */
const NARROW = 28;

/** Where the film would be black, its timeline says so, together with what helps. */
export function GapMarks({ trackId, scale }: { trackId: string; scale: number }) {
  const { commands } = useStudio();
  const film = useView((view) => view.film);
  const isReadOnly = useView((view) => view.isReadOnly);
  // Comes after the hooks, which React needs in the same order at each render.
  if (isReadOnly) return null;
  const end = picturesEnd(film);
  const sounds = soundsBehind(film, end);
  // The last video track in the list that holds clips, so the mark for the sound at the end does
  // not repeat on each track.
  const lowest = film.findLast(({ type, clips }) => type === 'video' && clips.length > 0);
  return (
    <>
      {gapsOf(film)
        .filter(({ next }) => next.trackId === trackId)
        .map(({ from, next }) => (
          <GapMark
            key={next.id}
            left={HEAD + from * scale}
            width={(next.startTime - from) * scale}
            room={110}
            icon={FoldHorizontal}
            label="合上空隙"
            onMend={commands.joinPictures}
          />
        ))}
      {sounds.length > 0 && lowest?.id === trackId && (
        <GapMark
          left={HEAD + end * scale}
          width={(Math.max(...sounds.map(endOf)) - end) * scale}
          room={180}
          icon={Scissors}
          label="声音随画面结束"
          onMend={commands.endWithPictures}
        />
      )}
    </>
  );
}

interface GapMarkProps {
  left: number;
  width: number;
  /** What the words of its button need. */
  room: number;
  icon: LucideIcon;
  label: string;
  onMend: () => void;
}

/**
 * With a room of 110 at 80 pixels a second, a gap of 1.5 seconds (120) has the button with words,
 * one of 1 second (80) the icon alone, and one of 0.3 seconds (24) no button.
 */
function GapMark({ left, width, room, icon, label, onMend }: GapMarkProps) {
  const t = useTranslate();
  return (
    <div className="film-gap" style={{ left, width }}>
      {width >= room ? (
        <Button size="s" icon={icon} onClick={onMend}>
          {t(label)}
        </Button>
      ) : (
        width >= NARROW && <IconButton icon={icon} label={label} onClick={onMend} />
      )}
    </div>
  );
}
