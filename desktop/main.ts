import { startDesktopApplication } from './app/application.ts';

await startDesktopApplication();
