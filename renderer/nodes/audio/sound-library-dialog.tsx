/*
 * Shows the bundled sounds of one category at a time and lets the user hear one or put it on the
 * canvas beside the node that opened the dialog. Hearing and adding both run through one wrapper,
 * which marks the sound as busy, clears the last failure and shows a new one. While one sound is
 * busy, the buttons of every row are disabled, so two jobs can't overlap from here. Closing the
 * dialog also closes the player, which ends what is sounding.
 */
import { Play, Plus } from 'lucide-react';
import { useMemo, useState } from 'react';
import { type Failure, failureOf } from '../../../config/contracts/failure.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../canvas-view/cards/node-kind-view.ts';
import { useTranslate } from '../../i18n/language.tsx';
import {
  acquireLibrarySound,
  type LibrarySound,
  readLibrarySound,
  type SoundSource,
  soundLibrary,
  soundLibrarySource,
} from '../../media/sound-library.ts';
import { Button } from '../../ui/controls/button.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import { addLibrarySound } from './add-library-sound.ts';
import { useSoundPlayer } from './use-sound-player.ts';
import './audio-trim.css';

export interface AudioSoundLibraryDialogProps {
  node: ProjectedNode;
  open: boolean;
  onClose: () => void;
}

/**
 * A Set keeps the order of first appearance, so the library's own order decides which category
 * comes first and is shown at the start.
 */
const CATEGORIES = [...new Set(soundLibrary.map(({ category }) => category))];
/** "Rain 2" comes before "Rain 10". */
const BY_NAME = new Intl.Collator('zh-CN', { numeric: true });
/**
 * Rows are shown in steps of this size. With 130 sounds one sees 60, then 120, then all; at 180
 * the limit has passed the length and the "more" button goes away.
 */
const PAGE = 60;

const nameOf = ({ name, id }: LibrarySound): string => name ?? id;

/** Sounds that come with the application: one hears them, and takes what one likes. */
export function AudioSoundLibraryDialog({ node, open, onClose }: AudioSoundLibraryDialogProps) {
  const t = useTranslate();
  const { editing } = useCanvasCards();
  const play = useSoundPlayer(open);
  const [category, setCategory] = useState(CATEGORIES[0] ?? '');
  const [count, setCount] = useState(PAGE);
  const [busyId, setBusyId] = useState<string | null>(null);
  const [failure, setFailure] = useState<Failure | null>(null);
  // Sorted by the translated name, which is what one reads. That is why a change of language has
  // to sort again.
  const sounds = useMemo(
    () =>
      soundLibrary
        .filter((sound) => sound.category === category)
        .toSorted((one, other) => BY_NAME.compare(t(nameOf(one)), t(nameOf(other)))),
    [category, t],
  );
  // The busy mark is cleared on failure too; otherwise one failed download would leave every
  // button disabled.
  const work = async (sound: LibrarySound, run: () => Promise<void>) => {
    setBusyId(sound.id);
    setFailure(null);
    try {
      await run();
    } catch (error) {
      setFailure(failureOf(error));
    } finally {
      setBusyId(null);
    }
  };
  // A copy that can be read already is used first, and the sound is acquired only when there is
  // none. The row stays busy until playback has begun, not until it has ended.
  const listen = (sound: LibrarySound) =>
    work(sound, async () => play((await readLibrarySound(sound)) ?? (await acquireLibrarySound(sound))));
  const add = (sound: LibrarySound) =>
    work(sound, async () => {
      const { projectId, canvasId } = editing;
      const backend = getLocalBackend();
      // Where the backend offers the action, it gets only the ids and does the adding itself.
      // Otherwise the node is added here, with the translated name handed along.
      if (backend.offers('remoteDesktopNodeAction')) {
        const payload = { soundId: sound.id };
        const action = { projectId, canvasId, nodeId: node.id, action: 'sound-library-add', payload };
        await backend.remoteDesktopNodeAction(action);
      } else {
        await addLibrarySound(editing, node, sound.id, t(nameOf(sound)));
      }
      // Reached only on success. After a failure the dialog stays open, so that the message can be
      // read.
      onClose();
    });
  return (
    <Dialog open={open} title="音效库" actionId="canvas.audio-node.sound-library" onClose={onClose}>
      <div className="sound-creation">
        <SettingsSelect
          label="分类"
          value={category}
          options={CATEGORIES.map((value) => ({ value, label: value }))}
          onChange={(next) => {
            setCategory(next);
            setCount(PAGE);
          }}
        />
        {failure && <p role="alert">{t(failure)}</p>}
        <ul className="sound-library">
          {sounds.slice(0, count).map((sound) => (
            <li key={sound.id}>
              <IconButton
                icon={Play}
                label={`${t('试听')} ${t(nameOf(sound))}`}
                disabled={busyId !== null}
                onClick={() => void listen(sound)}
              />
              <span>
                {t(nameOf(sound))}
                <SoundCredit source={soundLibrarySource(sound)} />
              </span>
              <Button
                size="s"
                icon={Plus}
                busy={busyId === sound.id}
                disabled={busyId !== null}
                onClick={() => void add(sound)}
              >
                {t('添加到画布')}
              </Button>
            </li>
          ))}
        </ul>
        {sounds.length > count && (
          <Button look="quiet" onClick={() => setCount(count + PAGE)}>
            {t('显示更多')}
          </Button>
        )}
      </div>
    </Dialog>
  );
}

/** Most licences ask for all three: who made it, where it was published, and what may be done with it. */
function SoundCredit({ source }: { source: SoundSource | undefined }) {
  const t = useTranslate();
  if (!source) return null;
  const { name, url, license } = source;
  return (
    <small>
      {url ? (
        <a href={url} target="_blank" rel="noreferrer">
          {name}
        </a>
      ) : (
        name
      )}
      {license && ` · ${t(license)}`}
    </small>
  );
}
