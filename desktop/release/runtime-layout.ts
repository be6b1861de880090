// How an installed application lies on the disk, and what a release has to bring.

/** The program that shortcuts start; the one of the same name in "current" is the application itself. */
export const INSTALLER_NAME = 'Fabrio.exe';
export const CURRENT = 'current';
/** What the program in "current" loads the application from. */
export const APPLICATION_ARCHIVE = 'resources/app.mjs';
/** The process that installs an update, of the new version. */
export const UPDATE_WORKER = 'resources/dist/programs/runtimeUpdateWorker.js';
export const OWNERSHIP_MANIFEST = 'resources/install-ownership-manifest.json';
/** What a release brings as the next launcher, and what it is called once it lies beside the installer. */
export const RELEASE_LAUNCHER = 'Fabrio-launcher.exe';
export const VERIFIED_LAUNCHER = 'verified-launcher.exe';
/** Of a release, once it is unpacked. */
export const CANDIDATE_RUNTIME = 'candidate-runtime';

/** Where the deployments of an installation lie, and what tells that one could not be undone. */
export const DEPLOYMENTS = 'packages/deployments';
export const PENDING_RECOVERY = '.runtime-recovery.pending';
/** In the folder of a deployment. */
export const CANDIDATE_CURRENT = 'candidate-current';
export const PREVIOUS_CURRENT = 'previous-current';
export const PROMOTED_RUNTIME = 'runtime-promoted';
export const RECEIPT = 'deployment.json';
/** Ends the name of the folder in which a deployment was taken back. */
export const ROLLBACK = '-rollback';

/** Set, the application runs the script that it is given, and nothing else. */
export const SCRIPT_SWITCH = 'FABRIO_RUN_AS_SCRIPT';

export const requiredWindowsRuntimeFiles: readonly string[] = [
  INSTALLER_NAME,
  RELEASE_LAUNCHER,
  APPLICATION_ARCHIVE,
  OWNERSHIP_MANIFEST,
  'resources/python/python.exe',
  'resources/python/runtime-manifest.json',
  'resources/ffmpeg/ffmpeg.exe',
  'resources/ffmpeg/ffprobe.exe',
];
