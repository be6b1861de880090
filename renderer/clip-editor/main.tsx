/*
 * Starts the page: creates the one studio for the parent window, has the caption faces installed
 * with the player's draw function, and renders the app into the root element.
 */
import { createRoot } from 'react-dom/client';
import '@fontsource/noto-sans-sc/400.css';
import '@fontsource/noto-sans-sc/600.css';
import '../styles/base.css';
import { installTooltipListeners } from '../ui/surfaces/tooltip.ts';
import { App } from './app.tsx';
import { installCaptionFaces } from './player/caption-faces.ts';
import { createStudio } from './studio.ts';

installTooltipListeners();
const studio = createStudio(parent);
installCaptionFaces(studio.player.draw);
createRoot(document.getElementById('root')!).render(<App studio={studio} />);
