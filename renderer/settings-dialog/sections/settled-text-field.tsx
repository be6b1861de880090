import { useState } from 'react';
import { TextField, type TextFieldProps } from '../../ui/controls/field.tsx';
import { useUnsavedWork } from '../settings-context.tsx';

type Props = Omit<TextFieldProps, 'onValueChange' | 'onBlur' | 'onEnter'> & {
  onSettle: (value: string) => void;
};

/** Takes effect when it is left: half an address is none. */
export function SettledTextField({ value, onSettle, ...field }: Props) {
  const [text, setText] = useState(value);
  const [settled, setSettled] = useState({ value, text: value });
  // What was settled gives way to another value; what is being typed does not, however late that one is read. At once: between the
  // two it would count as typed.
  if (value !== settled.value) {
    setSettled({ value, text: value });
    if (text === settled.text) setText(value);
  }
  const isUnsaved = () => text.trim() !== value;
  const settle = () => {
    if (!isUnsaved()) return;
    setSettled({ value, text });
    onSettle(text.trim());
  };
  const leave = useUnsavedWork({
    isUnsaved,
    save() {
      settle();
      return true;
    },
  });
  return <TextField {...field} value={text} onValueChange={setText} onBlur={leave} onEnter={settle} />;
}
