/** The agent methods that run commands on this machine, each with the server's route for it. */
export const workspaceCommandApproval = Object.freeze({
  'workspace.run_command': '/workspace/run-command',
  'workspace.remove': '/workspace/remove',
  'workspace.shell': '/workspace/shell',
  'workspace.shell_open': '/workspace/shell/open',
  'workspace.shell_write': '/workspace/shell/write',
});
