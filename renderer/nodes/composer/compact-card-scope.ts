import { createContext } from 'react';

/** Set where cards stand in little room, as on a phone: prompts are larger, and rare settings are left out. */
export const CompactCardContext = createContext(false);
