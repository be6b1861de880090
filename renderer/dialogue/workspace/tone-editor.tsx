/*
 * Works out which sentence, and which words of it, a selection stands for, and shows a small
 * popover form to write a tone for them. toneOfSelection turns positions in the line's text into
 * an OpenTone; that value comes back as the open prop, and null keeps the popover shut. The form
 * starts from the cue already stored for the sentence. Submitting, picking a usual tone and
 * clearing all pass through one write function, which reports to onWrite and then closes.
 */
import { useState } from 'react';
import type { AudioDialogueLine, TextSpan } from '../../../config/contracts/media/dialogue-draft.ts';
import { dialogueSentenceRanges } from '../../../config/contracts/media/dialogue-draft.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { Popover } from '../../ui/surfaces/popover.tsx';
import type { Anchor } from '../../ui/surfaces/use-popover-placement.ts';

/** What a tone is being written for. */
export interface OpenTone {
  readonly sentence: number;
  /** Chosen words, from the start of the sentence. */
  readonly words: TextSpan | undefined;
}

export interface ToneEditorProps {
  open: OpenTone | null;
  anchor: Anchor;
  line: AudioDialogueLine;
  onWrite: (tone: OpenTone, label: string | undefined) => void;
  onClose: () => void;
}

const LONGEST = 300;
const USUAL = ['轻声', '激动', '压低声音', '哽咽', '嘲讽', '欢快'];

/** The sentence in which words are chosen, and where they lie in it. */
export function toneOfSelection(text: string, chosen: TextSpan | undefined): OpenTone | undefined {
  const sentences = dialogueSentenceRanges(text);
  const at = chosen?.start ?? 0;
  // The first sentence that ends after the position is taken, so a position in the blanks between
  // two sentences belongs to the later one. Past the last end findIndex gives -1, which becomes 0,
  // the first sentence. Undefined is left for a text without sentences.
  const sentence = Math.max(
    0,
    sentences.findIndex(({ end }) => at < end),
  );
  const found = sentences[sentence];
  if (!found) return undefined;
  // Positions become relative to the sentence and are cut to its edges. In a sentence at 10 to 20,
  // a choice of 14 to 25 gives the words 4 to 10; 10 to 20 covers it whole, and a bare caret at 14
  // is empty, so both leave words undefined.
  const start = Math.max(0, at - found.start);
  const end = Math.min(found.end, chosen?.end ?? found.end) - found.start;
  const isAll = !chosen || (start === 0 && end === found.end - found.start) || end <= start;
  return { sentence, words: isAll ? undefined : { start, end } };
}

/** How a sentence is to sound. */
export function ToneEditor({ open, anchor, line, onWrite, onClose }: ToneEditorProps) {
  return (
    <Popover
      open={open !== null}
      anchor={anchor}
      label="语气"
      width={260}
      actionId="dialogue.tone-editor"
      onClose={onClose}
    >
      {open && <ToneFields key={open.sentence} open={open} line={line} onWrite={onWrite} onClose={onClose} />}
    </Popover>
  );
}

function ToneFields({ open, line, onWrite, onClose }: Omit<ToneEditorProps, 'anchor'> & { open: OpenTone }) {
  const t = useTranslate();
  const { sentence, words } = open;
  const before = line.cues?.[sentence] ?? '';
  // The stored cue is read once, when the fields mount. ToneEditor keys them by sentence, so
  // another sentence starts with its own cue instead of the text typed for the last one.
  const [label, setLabel] = useState(before);
  const { text = '' } = dialogueSentenceRanges(line.text)[sentence] ?? {};
  // Freshly chosen words win over the range stored with the cue; with neither, the quote shows the
  // whole sentence.
  const about = words ?? line.cueRanges?.[sentence];
  const write = (next: string) => {
    // Blank text is sent as undefined, which is how the clear button, calling write with an empty
    // string, takes a tone away.
    onWrite(open, next.trim() || undefined);
    onClose();
  };
  return (
    <form
      className="dialogue-tone-editor"
      onSubmit={(event) => {
        event.preventDefault();
        write(label);
      }}
    >
      <q dir="auto">{about ? text.slice(about.start, about.end) : text}</q>
      <TextField
        label="语气"
        placeholder={t('例如：压低声音，带着笑意')}
        value={label}
        maxLength={LONGEST}
        data-initial-focus=""
        actionId="dialogue.tone-label"
        onValueChange={setLabel}
      />
      <div className="dialogue-tone-usual">
        {USUAL.map((usual) => (
          <Button key={usual} size="s" onClick={() => write(t(usual))}>
            {t(usual)}
          </Button>
        ))}
      </div>
      <footer>
        {before && (
          <Button size="s" look="quiet" actionId="dialogue.clear-tone" onClick={() => write('')}>
            {t('清除语气')}
          </Button>
        )}
        <Button size="s" look="primary" type="submit" disabled={label.trim() === before}>
          {t('应用')}
        </Button>
      </footer>
    </form>
  );
}
