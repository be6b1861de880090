import { type InputHTMLAttributes, useLayoutEffect, useRef } from 'react';

export interface FinishedInputProps extends Omit<InputHTMLAttributes<HTMLInputElement>, 'onChange'> {
  value: string;
  /** Called once what was written is finished, and differs. False puts back what stood there. */
  onFinish: (value: string) => unknown;
}

/** Keeps what is being written to itself: a change from elsewhere doesn't touch it. Escape takes it back. */
export function FinishedInput({ value, onFinish, ...rest }: FinishedInputProps) {
  const isTyped = useRef(false);
  const field = useRef<HTMLInputElement>(null);
  // What others change meanwhile waits until nobody writes here.
  useLayoutEffect(() => {
    if (field.current && field.current !== document.activeElement) field.current.value = value;
  }, [value]);
  return (
    <input
      {...rest}
      ref={field}
      className="ui-input"
      defaultValue={value}
      onInput={() => {
        isTyped.current = true;
      }}
      onKeyDown={(event) => {
        event.stopPropagation();
        if (event.nativeEvent.isComposing) return;
        if (event.key === 'Escape') isTyped.current = false;
        if (event.key === 'Enter' || event.key === 'Escape') event.currentTarget.blur();
      }}
      onBlur={(event) => {
        const input = event.currentTarget;
        if (!isTyped.current) input.value = value;
        isTyped.current = false;
        if (input.value !== value && onFinish(input.value) === false) input.value = value;
      }}
    />
  );
}
