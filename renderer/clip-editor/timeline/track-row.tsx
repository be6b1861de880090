/*
 * Draws one track: its name and switches at the left, its clips in a lane, and gap and transition
 * marks beside them. Presses on a clip go up to the timeline through callbacks, while a press on
 * the bare lane begins a marquee. The switches write to the film through the editor, and the new
 * track comes back as a prop.
 */
import { Eye, EyeOff, Lock, LockOpen, type LucideIcon, Trash2, Volume2, VolumeX } from 'lucide-react';
import { memo, type PointerEvent } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import type { FilmClip, FilmTrack } from '../film/film.ts';
import { useStudio, useView } from '../studio.ts';
import { ClipView } from './clip-view.tsx';
import { GapMarks } from './gap-marks.tsx';
import { beginMarquee } from './marquee.tsx';
import { clipName, trackName } from './track-names.ts';
import { TransitionMark } from './transition-mark.tsx';

interface TrackRowProps {
  track: FilmTrack;
  names: ReadonlyMap<unknown, string>;
  scale: number;
  /**
   * Has to stay the same function between renders, as does onOpen, or the memo below saves
   * nothing.
   */
  onPress: (event: PointerEvent<HTMLElement>, clip: FilmClip) => void;
  onOpen: (clip: FilmClip) => void;
}

export const TrackRow = memo(function TrackRow({ track, names, scale, onPress, onOpen }: TrackRowProps) {
  const studio = useStudio();
  // Read from the store and not handed in, so a change of the choice redraws the row in spite of
  // the memo.
  const chosen = useView((view) => view.chosen);
  const t = useTranslate();
  const { id, type, clips, transitions } = track;
  const name = trackName(track, t);
  // Marks one clip of the lane as the first: the earliest in the list that is chosen, or else the
  // list's first. An empty track has none.
  const first = clips.find((clip) => chosen.has(clip.id)) ?? clips[0];
  return (
    <div className="film-track" data-kind={type} data-hidden={track.hidden === true || undefined}>
      <div className="film-track-head">
        <span className="film-track-name">{name}</span>
        {type !== 'audio' && (
          <Flag track={track} flag="hidden" on={EyeOff} off={Eye} label={t('隐藏{name}', { name })} />
        )}
        {type !== 'text' && (
          <Flag track={track} flag="muted" on={VolumeX} off={Volume2} label={t('静音{name}', { name })} />
        )}
        <Flag track={track} flag="locked" on={Lock} off={LockOpen} label={t('锁定{name}', { name })} />
        {clips.length === 0 && (
          <IconButton
            icon={Trash2}
            label={t('删除{name}', { name })}
            onClick={() => studio.commands.removeTrack(id)}
          />
        )}
      </div>
      <div
        role="listbox"
        className="film-lane"
        aria-label={t('轨道 {name}', { name })}
        aria-multiselectable="true"
        aria-orientation="horizontal"
        data-track={id}
        data-kind={type}
        data-locked={track.locked === true || undefined}
        onPointerDown={({ button, nativeEvent }) => button === 0 && beginMarquee(studio, nativeEvent)}
      >
        {clips.map((clip) => (
          <ClipView
            key={clip.id}
            clip={clip}
            kind={type}
            name={clipName(clip, names)}
            scale={scale}
            isChosen={chosen.has(clip.id)}
            isFirst={clip === first}
            onPress={onPress}
            onOpen={onOpen}
          />
        ))}
      </div>
      {type === 'video' && <GapMarks trackId={id} scale={scale} />}
      {transitions.map((transition) => (
        <TransitionMark key={transition.id} track={track} transition={transition} scale={scale} />
      ))}
    </div>
  );
});

interface FlagProps {
  track: FilmTrack;
  /**
   * Also the name of the track's field that the switch reads and writes.
   */
  flag: 'hidden' | 'muted' | 'locked';
  on: LucideIcon;
  off: LucideIcon;
  label: string;
}

/**
 * Shows and flips one of the track's yes-or-no fields. The label stays the same in both states;
 * the icon and the pressed state tell them apart.
 */
function Flag({ track, flag, on, off, label }: FlagProps) {
  const { editor } = useStudio();
  // A field that is missing counts as off, so the first press writes true.
  const isOn = track[flag] === true;
  // Replaces just this track by a changed copy and hands the other tracks back as the same
  // objects.
  const toggle = () =>
    editor.edit((film) => film.map((each) => (each.id === track.id ? { ...each, [flag]: !isOn } : each)));
  return (
    <IconButton icon={isOn ? on : off} label={label} pressed={isOn} className="film-flag" onClick={toggle} />
  );
}
