// The application looks over its own build in place of opening the workspace: its page, its server, and the programs that it
// ought to bring. What it found stands in one report.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../config/contracts/failure.ts';
import { objectOf, textOf } from '../../config/contracts/json-values.ts';
import type { AgentProviderSettings } from '../../local-backend/agents/settings/agent-provider-settings.ts';
import type { RuntimeAuthority } from '../../local-backend/comfy/runtime-authority.ts';
import type { RuntimePlan } from '../../local-backend/runtime/runtime-plan.ts';
import type { RendererInteractionProbe } from '../app/rendererInteractionSmoke.ts';
import type { RendererSurfaceProbe } from '../app/rendererSurfaceSmoke.ts';
import type { WorkspaceWindow, WorkspaceWindowOptions } from '../app/workspace-windows.ts';
import type { DesktopApp } from '../runtime/app.ts';

const REPORT = 'release-smoke-report.json';

const STATUS_MS = 3000;
const LEAST_SURFACES = 10;
/** Says the browser by itself. The canvas is drawn all the same, and nobody could do anything about it. */
const WITHOUT_GRAPHICS_CARD = 'No available adapters.';

export interface ReleaseSmokeOptions {
  app: Pick<DesktopApp, 'path' | 'isPackaged' | 'version' | 'quit' | 'exit'>;
  agentProviderSettings: Pick<AgentProviderSettings, 'publicState' | 'probe'>;
  runtimeAuthority: Pick<RuntimeAuthority, 'ensure' | 'release' | 'snapshot'>;
  plans(): readonly RuntimePlan[];
  resolveMediaBinary(name: 'ffmpeg' | 'ffprobe'): string;
  createWindow(options: WorkspaceWindowOptions): Promise<WorkspaceWindow>;
  getAgentBridgePort(): number;
  readModelPolicy(): string | undefined;
  /** Of the files that the application reads. */
  missingFiles(): string[];
  /** In the page: a project is created, and every page is visited. */
  interact(window: WorkspaceWindow): Promise<RendererInteractionProbe>;
  visit(window: WorkspaceWindow): Promise<RendererSurfaceProbe>;
  /** Why a photo of a phone doesn't become a picture in the project; nothing where it does. */
  phonePhotoFault(window: WorkspaceWindow, projectId: string): Promise<string | undefined>;
  fetchImpl?: typeof fetch;
}

export async function runReleaseSmoke(options: ReleaseSmokeOptions): Promise<object | undefined> {
  const { app, agentProviderSettings, runtimeAuthority, fetchImpl = fetch } = options;
  const write = (report: object) =>
    writeFileSync(join(app.path('userData'), REPORT), `${JSON.stringify(report, null, 2)}\n`);
  let window: WorkspaceWindow | undefined;
  try {
    // It stays open all the while: without one the browser may give up its helpers.
    window = await options.createWindow({ show: false, showFallback: false, backgroundThrottling: false });
    const startup = await window.rendererStartup;
    const settings = agentProviderSettings.publicState();
    const providerProbe = await probeOptionalProvider(agentProviderSettings);
    const server = await runtimeAuthority.ensure({ kind: 'agent-bridge' });
    const port = options.getAgentBridgePort();
    const answer = await fetchImpl(`http://127.0.0.1:${port}/agent/status`, {
      signal: AbortSignal.timeout(STATUS_MS),
    });
    const status = objectOf(await answer.json());
    const providerAvailable = objectOf(status.providers)[textOf(status.defaultProvider)] === true;
    const rendererInteraction = await options.interact(window);
    const phonePhotoFault = await options.phonePhotoFault(window, rendererInteraction.projectId!);
    const rendererSurfaces = await options.visit(window);
    const plans = options.plans().map(({ name, ready, missing }) => ({ name, ready, missing }));
    const media = {
      ffmpeg: options.resolveMediaBinary('ffmpeg'),
      ffprobe: options.resolveMediaBinary('ffprobe'),
      phonePhotos: phonePhotoFault ?? 'shown',
    };
    const missingFiles = options.missingFiles();
    const isFault = ({ message }: { message: string }) => message !== WITHOUT_GRAPHICS_CARD;
    const renderer = { ...startup, consoleErrors: startup.consoleErrors.filter(isFault) };
    const report = {
      schemaVersion: 1,
      packaged: app.isPackaged,
      version: app.version,
      provider: settings.provider,
      credentialConfigured: settings.credentialConfigured,
      credentialStorage: settings.storage,
      providerProbe,
      bridge: {
        status: server.status,
        port,
        protocolVersion: status.protocolVersion,
        defaultProvider: status.defaultProvider,
        providerAvailable,
      },
      plans,
      media,
      modelPolicy: options.readModelPolicy(),
      missingFiles,
      renderer,
      rendererInteraction,
      rendererSurfaces,
      generatedAt: new Date().toISOString(),
      ok:
        app.isPackaged &&
        answer.ok &&
        plans.every(({ ready }) => ready) &&
        missingFiles.length === 0 &&
        providerAvailable &&
        renderer.rootChildren > 0 &&
        renderer.profileSource === 'packaged-resource' &&
        renderer.consoleErrors.length === 0 &&
        rendererInteraction.projectCreated &&
        rendererSurfaces.surfaces.length >= LEAST_SURFACES &&
        Boolean(media.ffmpeg && media.ffprobe) &&
        phonePhotoFault === undefined,
    };
    write(report);
    runtimeAuthority.release({ kind: 'agent-bridge' });
    // As long as there is a window, its user would be asked.
    const { promise: closed, resolve } = Promise.withResolvers<void>();
    window.on('closed', () => resolve());
    window.destroy();
    await closed;
    app.quit();
    return report;
  } catch (error) {
    window?.destroy();
    const { stack, runtimeState } = error as Error & { runtimeState?: unknown };
    try {
      write({
        schemaVersion: 1,
        ok: false,
        error: messageOf(error).slice(0, 800),
        stack: String(stack ?? '').slice(0, 4000),
        ...(runtimeState !== undefined && { runtimeState }),
        runtime: runtimeAuthority.snapshot(),
        generatedAt: new Date().toISOString(),
      });
    } catch {
      // The exit code tells that it broke off.
    }
    app.exit(2);
    return undefined;
  }
}

/** Whoever builds a release may have no account anywhere. */
export async function probeOptionalProvider(
  settings: Pick<AgentProviderSettings, 'probe'>,
): Promise<unknown> {
  try {
    return await settings.probe();
  } catch (error) {
    return { ok: false, available: false, errorCode: messageOf(error).slice(0, 160) };
  }
}
