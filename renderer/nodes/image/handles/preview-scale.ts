import { createContext } from 'react';

/** How much larger than laid out a picture is shown. */
export const PreviewScaleContext = createContext(1);
