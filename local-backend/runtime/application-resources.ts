// Where the application's own files lie. Packaging gives folders new names; a fresh clone has the old ones.
import { existsSync, readFileSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';

export type ApplicationResourceLayout = ReturnType<typeof createApplicationResourceLayout>;

/** Of the sources, what the application reads while it runs: a release brings the same. */
export const APPLICATION_FILES = [
  'README.md',
  'package.json',
  'agent',
  'agent-profiles',
  'config',
  'desktop/runtime',
  'dist',
  'local-backend',
  'plugins',
  'public',
  'renderer/public/favicon.png',
  'renderer/styles/tokens.css',
  'runtime',
  'skills',
  'workers',
  'workflows',
];

const FEATURE_MODEL_PACK = resolve(import.meta.dirname, '../../config/feature-model-pack.json');

/** `modelFolder` lies beside the usual place of the projects, wherever these are now. */
export function createApplicationResourceLayout(
  dataRoot: string,
  resources: string = dataRoot,
  modelFolder: string | undefined = process.env.FABRIO_MODEL_FOLDER,
) {
  const resourceRoot = resolve(resources);
  const folder = (preferred: string, otherwise: string) => {
    const path = join(resourceRoot, preferred);
    return existsSync(path) ? path : join(resourceRoot, otherwise);
  };
  return Object.freeze({
    dataRoot: resolve(dataRoot),
    resourceRoot,
    agentProfilesRoot: folder('agent-profiles', 'src/agent-profiles'),
    appResourcesRoot: folder('app-resources', 'public'),
    bundledPluginsRoot: folder('bundled-plugins', 'plugins'),
    configRoot: folder('conf', 'config'),
    connectorRoot: folder('mcp-tools/connectors', 'connectors'),
    skillRoot: folder('skill-library', 'skills'),
    workflowRoot: folder('generation-workflows', 'workflows'),
    modelAdapterRoot: folder('conf/model-adapters', 'config/model-adapters'),
    modelRoot: join(installationRoot(resourceRoot), 'models'),
    pythonRoot: folder('python', 'resources/app-python'),
    workerRoot: join(resourceRoot, 'workers'),
    // Programs are started from it: it never lies among the projects, into which people unpack what others have sent.
    toolRoot: join(modelFolder ? dirname(modelFolder) : applicationData(resolve(dataRoot)), 'tools'),
  });
}

/** Where a person's own things lie: beside the projects. */
export function applicationData(dataRoot: string): string {
  return basename(dataRoot).toLowerCase() === 'projects' ? dirname(dataRoot) : dataRoot;
}

/** What is beside the application's own files outlasts an update. */
export function installationRoot(resourceRoot: string): string {
  if (basename(resourceRoot).toLowerCase() !== 'resources') return resourceRoot;
  const runtime = dirname(resourceRoot);
  return basename(runtime).toLowerCase() === 'current' ? dirname(runtime) : runtime;
}

/** Where a user's own model packs of a category lie, whether or not there are any. */
export function featureModelDirectory(
  category: string,
  env: Readonly<Record<string, string | undefined>> = process.env,
): string | undefined {
  const local = env.LOCALAPPDATA;
  if (!local || !isAbsolute(local)) return undefined;
  const { directory } = JSON.parse(readFileSync(FEATURE_MODEL_PACK, 'utf8')) as { directory: string };
  return join(local, directory, category);
}

/** Of the tool that makes avatars of pictures, which is the user's own. */
export const avatarToolFolder = (resourceRoot: string, env: NodeJS.ProcessEnv = process.env): string =>
  env.FABRIO_AVATAR_TOOL || join(resourceRoot, 'creative-tools/pellumar-studio');
