// Keeps the system from suspending; the display may go dark.
import { type HeldProgram, holdProgram } from './held-program.ts';
import { windowsProgram } from './windows-program.ts';

export interface Power {
  /** Nothing where the system takes no such wish. */
  preventSuspend(): Promise<HeldProgram | null>;
}

const WINDOWS_SCRIPT = `
$type = Add-Type -PassThru -Name Power -Namespace Host -MemberDefinition '[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint flags);'
if ($type::SetThreadExecutionState(2147483649) -eq 0) { exit 1 }
Write-Output held
[Console]::In.ReadToEnd() | Out-Null`;

export const createPower = (name: string): Power => ({
  preventSuspend() {
    if (process.platform === 'win32')
      return holdProgram(windowsProgram('powershell'), windowsScript(WINDOWS_SCRIPT));
    const lock = ['--what=sleep:idle', '--mode=block', `--who=${name}`, '--why=Working in the background'];
    return holdProgram('systemd-inhibit', [...lock, 'sh', '-c', 'echo held; exec cat']);
  },
});

/** Encoded, so that no quoting can change it. */
export const windowsScript = (script: string): string[] => [
  '-NoProfile',
  '-NonInteractive',
  '-EncodedCommand',
  Buffer.from(script, 'utf16le').toString('base64'),
];
