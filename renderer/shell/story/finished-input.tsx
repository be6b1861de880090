import { type InputHTMLAttributes, useRef } from 'react';

export interface FinishedInputProps extends Omit<InputHTMLAttributes<HTMLInputElement>, 'onChange'> {
  value: string;
  /** Called once what was written is finished, and differs. */
  onFinish: (value: string) => void;
}

/** Keeps what is being written to itself: a change from elsewhere doesn't touch it. Escape takes it back. */
export function FinishedInput({ value, onFinish, ...rest }: FinishedInputProps) {
  const isLeft = useRef(false);
  return (
    <input
      {...rest}
      key={value}
      className="ui-input"
      defaultValue={value}
      onKeyDown={(event) => {
        event.stopPropagation();
        if (event.nativeEvent.isComposing) return;
        isLeft.current = event.key === 'Escape';
        if (event.key === 'Enter' || event.key === 'Escape') event.currentTarget.blur();
      }}
      onBlur={(event) => {
        const field = event.currentTarget;
        if (isLeft.current) field.value = value;
        isLeft.current = false;
        if (field.value !== value) onFinish(field.value);
      }}
    />
  );
}
