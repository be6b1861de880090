import { useEffect, useState } from 'react';

/** For a dialog that any part of the page can call with an event. It is loaded with the first call. */
export function useCalledDialog(event: string) {
  const [isOpen, setOpen] = useState(false);
  const [wasOpened, setWasOpened] = useState(false);
  useEffect(() => {
    const open = () => {
      setWasOpened(true);
      setOpen(true);
    };
    window.addEventListener(event, open);
    return () => window.removeEventListener(event, open);
  }, [event]);
  return { isOpen, wasOpened, close: () => setOpen(false) };
}
