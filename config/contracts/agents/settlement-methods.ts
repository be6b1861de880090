// How a change that an agent made is proved to the project: each class of methods has its own proof.

const owned = (owner: string, ...methods: readonly string[]) =>
  methods.map((method) => [method, owner] as const);

export const AGENT_SETTLEMENT_METHODS = Object.freeze({
  /** By an entry of the project's ledger. */
  project: Object.freeze([
    'canvas.edit',
    'canvas.arrange',
    'canvas.add-node',
    'canvas.split-script',
    'scene.edit',
    'scene.history',
    'model.generate',
    'project.edit',
    'project.history',
  ]),
  /** By a receipt of whoever made the media. */
  media: Object.freeze([
    'video.edit',
    'image.generate',
    'image.edit',
    'audio.generate',
    'audio.edit',
    'audio.voice_change',
    '3d.generate',
  ]),
  /** By a receipt of the host, for the plug-in that owns the method. */
  host: Object.freeze(
    Object.fromEntries([
      ...owned(
        'core-canvas',
        'agent.send_message',
        'workspace.write',
        'workspace.mkdir',
        'workspace.move',
        'workspace.remove',
        'workspace.shell',
        'workspace.shell_open',
        'workspace.shell_write',
        'workspace.shell_kill',
        'workspace.apply_patch',
        'workspace.run_command',
        'connector.register',
        'connector.toggle',
        'connector.remove',
        'skill.install_package',
        'skill.remove',
        'skill.toggle',
        'skill.hide',
        'plugin.install_cli',
        'plugin.remove',
        'plugin.toggle',
        'conversation.rename',
        'conversation.archive',
        'conversation.restore',
        'conversation.delete',
        'settings.update',
        'configuration.update',
        'repl.node_eval',
        'repl.node_open',
        'goal.create',
        'goal.update',
      ),
      ...owned(
        'model-adapters',
        'model.source_download',
        'model.adapter_register',
        'model.preflight',
        'model.configure_roots',
        'model.product_configure',
        'model.product_restore',
        'model.enable_components',
        'model.product_inspect',
      ),
      ...owned('comfyui', 'backend.configure'),
    ]),
  ) as Readonly<Record<string, string>>,
});
