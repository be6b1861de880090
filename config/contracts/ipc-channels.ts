// Every channel between the page and the host, named once: the bridge makes the members of `localBackend` from these
// tables, and the host's handlers take their channels from them.

/** The project operations of the command table, by its methods. */
export const CHANNEL_BY_METHOD = Object.freeze({
  // Project
  projectList: 'project:list',
  projectCoverAssets: 'project:cover-assets',
  projectOpen: 'project:open',
  projectMemoryPresence: 'project:memory-presence',
  projectCreate: 'project:create',
  projectRename: 'project:rename',
  projectSetGroup: 'project:set-group',
  projectListDeleted: 'project:list-deleted',
  projectDelete: 'project:delete',
  projectRestoreDeleted: 'project:restore-deleted',
  projectMove: 'project:move',
  projectArchive: 'project:archive',
  projectRestoreArchive: 'project:restore-archive',
  projectExportFile: 'project:export-file',
  projectSaveBackup: 'project:save-backup',
  projectValidateBackupDirectory: 'project:validate-backup-directory',
  projectImportFile: 'project:import-file',
  projectQuarantine: 'project:quarantine',
  projectBootstrap: 'project:bootstrap',
  projectFlush: 'project:flush',
  projectExportDocument: 'project:export-document',
  projectDiagnostics: 'project:diagnostics',
  projectReadModels: 'project:read-models',
  projectLedger: 'project:ledger',
  projectTextDocumentRead: 'project:text-document-read',
  projectTextDocumentWrite: 'project:text-document-write',

  // Canvas
  projectCanvasMove: 'project:canvas-move',
  projectCanvasPreviewSet: 'project:canvas-preview-set',
  projectCanvasPreviewList: 'project:canvas-preview-list',
  projectCanvasPreviewGet: 'project:canvas-preview-get',
  projectTransact: 'project:transact',
  projectCanonicalPatch: 'project:canonical-patch',
  projectCanvasHistoryState: 'project:canvas-history-state',
  projectCanvasHistoryStep: 'project:canvas-history-step',
  projectCloneNode: 'project:node-clone',
  projectCloneNodes: 'project:nodes-clone',
  projectWriteDirectorCapture: 'project:director-capture-write',
  projectWriteTimelinePreview: 'project:timeline-preview-write',
  projectCanvasList: 'project:canvas-list',
  projectCanvasCreate: 'project:canvas-create',
  projectCanvasRename: 'project:canvas-rename',
  projectCanvasDelete: 'project:canvas-delete',
  projectCanvasPin: 'project:canvas-pin',
  projectCanvasOpen: 'project:canvas-open',

  // Asset
  projectUpsertAsset: 'project:asset-upsert',
  projectAssetCreate: 'project:asset-create',
  projectAssetTransition: 'project:asset-transition',
  projectAssetSetHidden: 'project:asset-hidden',
  projectAssetPurge: 'project:asset-purge',
  projectAssetFolderCreate: 'project:asset-folder-create',
  projectAssetFolderRename: 'project:asset-folder-rename',
  projectAssetFolderDelete: 'project:asset-folder-delete',
  projectAssetSetFolder: 'project:asset-set-folder',
  projectAssetUpdateMetadata: 'project:asset-metadata-update',
  projectAssetPromote: 'project:asset-promote',
  projectImportAsset: 'project:asset-import',
  projectImportOwnedFile: 'project:asset-import-owned-file',
  projectImportAssets: 'project:asset-import-batch',

  // Generation
  projectUpsertGenerationTask: 'project:generation-upsert',
  projectGenerationCreate: 'project:generation-create',
  projectGenerationTransition: 'project:generation-transition',
  projectGenerationFinalize: 'project:generation-finalize',
  projectGenerationStart: 'project:generation-start',
  projectGenerationFail: 'project:generation-fail',

  // Agent
  projectUpdateAgentConversationView: 'project:agent-conversation-view',
  projectAgentSessionIndex: 'project:agent-session-index',
  projectAgentConversation: 'project:agent-conversation',
  projectDeleteAgentConversation: 'project:agent-conversation-delete',
  projectUpsertAgentConversation: 'project:agent-conversation-upsert',
  projectUpsertAgentRun: 'project:agent-run-upsert',
  projectCheckpointAgentController: 'project:agent-controller-checkpoint',
  projectAgentRuns: 'project:agent-runs',
  projectAgentRun: 'project:agent-run',
  projectAgentConversations: 'project:agent-conversations',

  // Plug-in
  projectPluginState: 'project:plugin-state',
  projectSetPluginEnabled: 'project:plugin-enabled-set',
  projectPluginStorageRead: 'project:plugin-storage-read',
  projectPluginStorageWrite: 'project:plugin-storage-write',
  projectPluginDraftRead: 'project:plugin-draft-read',
  projectPluginDraftWrite: 'project:plugin-draft-write',

  // ComfyUI
  comfyConnectionRead: 'comfy:connection-read',
  comfyConnectionWrite: 'comfy:connection-write',
  comfyProxyRequest: 'comfy:proxy-request',
  comfyLaunchArgsRead: 'comfy:launch-args-read',
  comfyLaunchArgsWrite: 'comfy:launch-args-write',
  comfyManagedRootRead: 'comfy:managed-root-read',
  comfyManagedRootWrite: 'comfy:managed-root-write',

  // Skill catalog
  skillCatalogOperations: 'skill-catalog:operations',
  skillCatalogSaveOperations: 'skill-catalog:save-operations',

  // Plug-in market
  pluginList: 'plugin-market:list',
  pluginInstall: 'plugin-market:install',
  pluginRemove: 'plugin-market:remove',
} as const);

/** Project operations that only the host offers. */
export const HOST_PROJECT_CHANNELS = Object.freeze({
  projectCopyAssetToProject: 'project:asset-copy-to-project',
  projectAuthorizeAgentVerifierSupplement: 'project:agent-verifier-supplement-authorize',
} as const);

/** Members that hand their one argument to the host. */
export const CALL_CHANNELS = Object.freeze({
  // The local server
  updateAgentWorkspaceAuthorization: 'agent-bridge:workspace-authorization',
  replyAgentWorkspacePermission: 'agent-bridge:workspace-permission-reply',

  // Windows, the application and its settings
  notifyTaskCompletion: 'notification:task-completed',
  saveDesktopPreferenceSettings: 'settings:desktop-preferences:save',
  probeNetworkServices: 'settings:network-probe',
  scheduleStorageMigration: 'settings:storage-migration:schedule',
  soundLibraryRead: 'sound-library:read',
  soundLibraryAcquire: 'sound-library:acquire',
  scheduleAssetCenterMigration: 'settings:asset-center:migration:schedule',

  // Assets and media streams
  projectRevealAsset: 'project:asset-reveal',
  projectRelinkAssetBytes: 'project:asset-relink-bytes',
  revealProjectAsset: 'project:asset-reveal',
  projectImportAssetsBytes: 'project:asset-import-bytes',
  projectMaterializeGeneratedBytes: 'project:materialize-generated-bytes',
  projectAcquireMediaStream: 'project:media-stream-acquire',
  projectReleaseMediaStream: 'project:media-stream-release',
  projectReadAssetBytes: 'project:asset-bytes',

  // Browser import
  approveBrowserImport: 'browser-import:approve',
  rejectBrowserImport: 'browser-import:reject',

  // Catalogues, models, skills, workflows and connectors
  qwenAudioRuntimeRegister: 'model-adapter:qwen-voice-clone-register',
  configurationCatalog: 'configuration-catalog:list',
  configurationRead: 'configuration-catalog:read',
  configurationUpdate: 'configuration-catalog:update',
  modelCatalogConfigure: 'model-catalog:configure',
  modelProductCompile: 'model-products:compile',
  modelProductInspect: 'model-products:inspect',
  modelProductConfigure: 'model-products:configure',
  modelSourceSearch: 'model-source:search',
  webSearch: 'web-search:query',
  webFetch: 'web-page:fetch',
  modelSourceDownload: 'model-source:download',
  modelSourceDownloadStatus: 'model-source:download-status',
  modelReadText: 'model-read:text',
  modelAdapterInspect: 'model-adapter:inspect',
  modelAdapterRegister: 'model-adapter:register',
  modelAdapterPreflight: 'model-adapter:preflight',
  modelAdapterGenerate: 'model-adapter:generate',
  skillToggle: 'skill-catalog:toggle',
  skillFiles: 'skill-catalog:files',
  skillFileContent: 'skill-catalog:file-content',
  skillImport: 'skill-catalog:import',
  skillRemove: 'skill-catalog:remove',
  skillMarketConfigure: 'skill-market:configure',
  skillMarketInstall: 'skill-market:install',
  workflowCatalog: 'workflow-catalog:get',
  workflowDetail: 'workflow-catalog:detail',
  workflowUpdateGraph: 'workflow-catalog:update-graph',
  workflowImport: 'workflow-catalog:import',
  workflowDirectoryAdd: 'workflow-catalog:directory-add',
  workflowDirectoryRemove: 'workflow-catalog:directory-remove',
  workflowSetAgentEnabled: 'workflow-catalog:set-agent-enabled',
  workflowRemove: 'workflow-catalog:remove',
  connectorCreate: 'connector-catalog:create',
  connectorToggle: 'connector-catalog:toggle',
  connectorRemove: 'connector-catalog:remove',
  connectorInvoke: 'connector-catalog:invoke',
  connectorResourcesList: 'connector-catalog:resources-list',
  connectorResourcesRead: 'connector-catalog:resources-read',
  connectorResourceTemplatesList: 'connector-catalog:resource-templates-list',
  hostApplications: 'host-applications:get',
  saveHostApplicationPath: 'host-applications:save-path',
  scanModelDirectory: 'model:scan-directory',
  scanVoiceDirectory: 'voice:scan-directory',

  // Providers, runtimes, goals, plug-ins, canvas text and web pages
  voiceLibraryUpdate: 'media:voice-library-update',
  mediaInspect: 'media:inspect',
  mediaAnalyzeVideo: 'media:vexlo-video',
  mediaDeriveLastFrame: 'media:derive-last-frame',
  audioVoiceCatalog: 'media:voices',
  projectSaveVoiceRecording: 'media:voice-recordings',
  submitMediaGeneration: 'media-provider-request:submit',
  queryMediaGeneration: 'media-provider-request:status',
  canvasUpdateNode: 'canvas:update-node',
  canvasTextGrep: 'canvas:text-grep',
  canvasTextRead: 'canvas:text-read',
  canvasTextApplyEdits: 'canvas:text-apply-edits',
  pluginInstantiate: 'plugin:instantiate',
  pluginStateBaseline: 'plugin:state-baseline',
  pluginCommitState: 'plugin:commit-state',
  pluginInvoke: 'plugin:invoke',
  runtimeEnsure: 'runtime:ensure',
  runtimeRelease: 'runtime:release',
  agentProviderSettings: 'agent-provider-settings:get',
  saveAgentProviderSettings: 'agent-provider-settings:save',
  removeAgentProviderSettings: 'agent-provider-settings:remove',
  probeAgentProvider: 'agent-provider-settings:probe',
  probeAgentProviderModel: 'agent-provider-settings:probe-model',
  agentUserMemorySave: 'agent-user-memory:save',
  saveMediaProviderCredential: 'media-provider-settings:save',
  goalList: 'goal:list',
  goalGet: 'goal:get',
  goalCreate: 'goal:create',
  goalUpdate: 'goal:update',
  webPagePrepareFrame: 'web-page:frame',
  webPageReleaseFrame: 'web-page:frame-release',
  webPageCreate: 'web-page:create',
  webPagePrepareSelection: 'web-page:selection',
  webPageExtractSelection: 'web-page:extract',
  webPageCancelSelection: 'web-page:cancel',
  projectFileContentRead: 'web-page:content-read',
  projectFileContentWrite: 'web-page:content-write',

  // Media, ComfyUI runs and exports
  localInferenceActivity: 'media:local-inference-activity',
  localInferenceCancel: 'media:local-inference-cancel',
  codexImageGenerate: 'media:codex-image-generate',
  codexImageRecover: 'media:codex-image-recover',
  mediaTransform: 'media:transform',
  mediaTransformStart: 'media:transform-start',
  mediaTransformStatus: 'media:transform-status',
  mediaTransformCancel: 'media:transform-cancel',
  stageDirectorSnapshotBatch: 'director:snapshot-stage',
  stagePreviewSnapshotBatch: 'preview:snapshot-stage',
  directorModelCompare: 'director:model-compare',
  cancelDirectorModelCompare: 'director:model-compare-cancel',
  comfyRunPreflight: 'comfy-run:preflight',
  comfyRunQueue: 'comfy-run:queue',
  comfyRunWait: 'comfy-run:wait',
  comfyRunStatus: 'comfy-run:status',
  comfyRunList: 'comfy-run:list',
  comfyRunRecover: 'comfy-run:recover',
  comfyRunCancel: 'comfy-run:cancel',
  comfyOutputPromote: 'comfy-output:promote',
  clipExport: 'clip:export',
  openAvatarWorkbench: 'avatar-workbench:open',
  probeMedia: 'media:probe',
  readMediaBytes: 'media:read-bytes',
  analyzeSilences: 'media:analyze-silences',
  renderWaveform: 'media:render-waveform',
  captureFrame: 'media:capture-frame',
  renderMaster: 'media:render-master',
  renderTimeline: 'media:render-timeline',

  // Motion scripts
  renderMotionScript: 'media:render-motion-script',

  // Configuration resources
  configurationNativeRead: 'configuration-resource:read',
  configurationNativeUpdate: 'configuration-resource:update',
} as const);

/** Members that send nothing, whatever they are called with. */
export const BARE_CALL_CHANNELS = Object.freeze({
  // The local server
  getAgentBridgeSessionToken: 'agent-bridge:session-token',

  // Windows, the application and its settings
  newWorkspaceWindow: 'window:new-workspace',
  minimizeWorkspaceWindow: 'window:minimize',
  toggleWorkspaceMaximized: 'window:toggle-maximized',
  toggleWorkspaceFullscreen: 'window:toggle-fullscreen',
  reloadWorkspaceWindow: 'window:reload',
  closeWorkspaceWindow: 'window:close',
  quitApplication: 'app:quit',
  isWorkspaceMaximized: 'window:is-maximized',
  openSystemNotificationSettings: 'settings:open-notifications',
  desktopPreferenceSettings: 'settings:desktop-preferences:get',
  storageMigrationStatus: 'settings:storage-migration:status',
  assetCenterStatus: 'settings:asset-center:status',
  soundLibraryDirectory: 'sound-library:directory',
  soundLibrarySelectDirectory: 'sound-library:select-directory',
  updateStatus: 'settings:update:status',
  checkForUpdates: 'settings:update:check',
  downloadUpdateArtifact: 'settings:update:download',
  revealUpdateArtifact: 'settings:update:reveal',
  applyUpdateArtifact: 'settings:update:apply',
  openRuntimeDiagnosticsFolder: 'diagnostics:open-folder',
  exportRuntimeDiagnostics: 'diagnostics:export',
  openLocalDocumentation: 'help:open-documentation',

  // Browser import
  browserImportPending: 'browser-import:list',
  browserImportPairingCode: 'browser-import:pairing-code',

  // Catalogues, models, skills, workflows and connectors
  modelProductConfiguration: 'model-products:configuration',
  modelRuntimeCandidates: 'model-read:runtime-candidates',
  modelAdapterCatalog: 'model-adapter:catalog',
  skillCatalog: 'skill-catalog:get',
  skillMarketCatalog: 'skill-market:get',
  workflowDirectories: 'workflow-catalog:directories',
  connectorList: 'connector-catalog:get',
  selectHostApplicationExecutable: 'host-applications:select-executable',
  selectModelDirectory: 'model:select-directory',
  selectModelFiles: 'model:select-files',
  selectVoiceFiles: 'voice:select-files',
  selectVoiceDirectory: 'voice:select-directory',

  // Providers, runtimes, goals, plug-ins, canvas text and web pages
  voiceLibraryList: 'media:voice-library-list',
  runtimeStatus: 'runtime:status',
  agentUserMemoryGet: 'agent-user-memory:get',
  mediaProviderSettings: 'media-provider-settings:get',
  loadPluginManifests: 'plugin:load-manifests',

  // Appearance
  systemAppearance: 'appearance:system',

  // Media, ComfyUI runs and exports
  codexImageCatalog: 'media:codex-image-catalog',
  selectDirectorModel: 'director:select-model',
  selectMediaFiles: 'media:select-files',
  selectAgentAttachmentFiles: 'agent:select-attachment-files',

  // Configuration resources
  configurationNativeCatalog: 'configuration-resource:list',
} as const);

/** Messages of the host; the member takes a listener and answers the way to stop listening. */
export const EVENT_CHANNELS = Object.freeze({
  onProjectChanged: 'project:changed',
  onSystemAppearanceChanged: 'appearance:system-changed',
  onBrowserImportPending: 'browser-import:pending',
} as const);

/** Used by members that do more than hand something over. */
export const INNER_CHANNELS = Object.freeze({
  persistencePrepare: 'window:persistence-prepare',
  persistenceReady: 'window:persistence-ready',
  persistenceComplete: 'window:persistence-complete',
  followedProjects: 'project:followed',
  approveWorkspaceCommand: 'agent-bridge:approve-workspace-command',
  modelCatalog: 'model-catalog:get',
  modelProductsSubscribe: 'model-products:subscribe',
  modelProductsChanged: 'model-products:changed',
  modelProductsUnsubscribe: 'model-products:unsubscribe',
  revealPath: 'window:reveal-path',
  relinkAssetFromPath: 'project:asset-relink-path',
  assetInfo: 'project:asset-info',
  assetChunk: 'project:asset-chunk',
  mediaReadability: 'media:check-readability',
  projectMediaReadability: 'media:check-project-readability',
} as const);

/** Known to the page from its start. */
export const VALUE_CHANNELS = Object.freeze({
  agentProfileBundle: 'agent-profile:bundle',
  agentBridgeOrigin: 'agent-bridge:origin',
} as const);

/** All of them, for those who answer or send. */
export const CHANNELS = Object.freeze({
  ...CHANNEL_BY_METHOD,
  ...HOST_PROJECT_CHANNELS,
  ...CALL_CHANNELS,
  ...BARE_CALL_CHANNELS,
  ...EVENT_CHANNELS,
  ...INNER_CHANNELS,
  ...VALUE_CHANNELS,
});
