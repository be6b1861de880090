// What the local server learns from the host that starts it.
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { launchArgsFile, managedRootFile } from '../../../local-backend/comfy/comfy-settings-files.ts';
import { DESKTOP_CONFIGURATION_FILE } from '../../../local-backend/files/desktop-configuration.ts';
import { HOST_PID_VARIABLE } from '../../../local-backend/runtime/agent-bridge-process.ts';
import type { ApplicationResourceLayout } from '../../../local-backend/runtime/application-resources.ts';
import type { DesktopRuntime } from '../../runtime/desktop-runtime.ts';
import { COMPILED_CODE } from '../application-folders.ts';
import { desktopRendererSource } from '../workspace-windows.ts';

/** Where the program's own resources lie. */
export type ResourceLayout = Pick<ApplicationResourceLayout, 'resourceRoot' | 'configRoot'>;

/** Settings that reach the server only through its environment. */
export interface EnvironmentSettings {
  runtimeEnvironment(): Record<string, string>;
}

export interface ServerEnvironmentSources {
  app: Pick<DesktopRuntime['app'], 'path' | 'isPackaged'>;
  port: number;
  projectsRoot: string;
  modelFolder: string | undefined;
  layout: ResourceLayout;
  /** Later ones override earlier ones. */
  settings: readonly (EnvironmentSettings | undefined)[];
  proxy: Record<string, string>;
  env: NodeJS.ProcessEnv;
  platform: string;
}

export function agentBridgeEnvironment(sources: ServerEnvironmentSources): NodeJS.ProcessEnv {
  const { app, port, projectsRoot, layout, env, platform } = sources;
  const page = desktopRendererSource(app, env);
  const isFile = page.address === null || page.address.startsWith('file:');
  return {
    ...env,
    ...Object.assign({}, ...sources.settings.map((each) => each?.runtimeEnvironment())),
    QUILLION_FFMPEG: mediaTool('ffmpeg', layout, env, platform),
    QUILLION_FFPROBE: mediaTool('ffprobe', layout, env, platform),
    ...sources.proxy,
    [HOST_PID_VARIABLE]: String(process.pid),
    NODE_COMPILE_CACHE: env.NODE_COMPILE_CACHE || join(app.path('userData'), COMPILED_CODE),
    QUILLION_DESKTOP_COMFY_PREWARM: '1',
    QUILLION_AGENT_PORT: String(port),
    QUILLION_ALLOWED_ORIGINS: env.QUILLION_ALLOWED_ORIGINS || (isFile ? 'file://' : developmentOrigins(env)),
    QUILLION_PROVIDER_CONFIG: join(layout.configRoot, 'agent-providers.json'),
    QUILLION_PROJECT_ROOT: projectsRoot,
    QUILLION_DESKTOP_CONFIGURATION_FILE: join(app.path('userData'), DESKTOP_CONFIGURATION_FILE),
    QUILLION_PROJECTS_ROOT: projectsRoot,
    ...(sources.modelFolder && { FABRIO_MODEL_FOLDER: sources.modelFolder }),
    // The saved folder is read where it is saved: it may be another one by then, or none.
    QUILLION_COMFY_ROOT: env.QUILLION_COMFY_ROOT || '',
    QUILLION_COMFY_MANAGED_ROOT_FILE: managedRootFile(projectsRoot),
    QUILLION_COMFY_LAUNCH_ARGS_FILE: launchArgsFile(projectsRoot),
    QUILLION_RESOURCE_ROOT: layout.resourceRoot,
    QUILLION_RENDERER_DIST: isFile ? dirname(page.file) : '',
  };
}

function developmentOrigins(env: NodeJS.ProcessEnv): string {
  return env.FABRIO_RENDERER_URL || 'http://127.0.0.1:5173,http://localhost:5173';
}

/** The one that came with the program, else the user's own. Without either the server looks for it. */
function mediaTool(name: string, layout: ResourceLayout, env: NodeJS.ProcessEnv, platform: string): string {
  const file = platform === 'win32' ? `${name}.exe` : name;
  const shipped = join(layout.resourceRoot, 'ffmpeg', file);
  return existsSync(shipped) ? shipped : env[`QUILLION_${name.toUpperCase()}`] || '';
}
