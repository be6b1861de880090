import { createContext } from 'react';

/** The zoom that previews are drawn for; absent outside the canvas engine. */
export const OverviewZoomContext = createContext<number | undefined>(undefined);
