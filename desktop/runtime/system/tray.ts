// An icon in the system's tray, with a menu: over D-Bus where desktops show such items, by a small program on Windows.
import { holdProgram } from './held-program.ts';
import { windowsScript } from './power.ts';
import type { TrayIcon, TrayOptions } from './tray-icon.ts';
import { windowsProgram } from './windows-program.ts';

export interface Tray {
  /** Nothing where the system shows no tray. */
  show(options: TrayOptions): Promise<TrayIcon | null>;
}

export const createTray = (name: string): Tray => ({
  async show(options) {
    if (process.platform === 'win32') return showNotifyIcon(options);
    return (await import('./status-item.ts')).showStatusItem(name, options);
  },
});

/** Each event comes as the number of its entry, and a click as "click". */
async function showNotifyIcon({ icon, tooltip, menu, onClick }: TrayOptions): Promise<TrayIcon | null> {
  const entries = menu.flat();
  const text = (value: string) => `'${value.replaceAll("'", "''")}'`;
  const items = menu.flatMap((group, place) => [
    ...(place > 0 ? ["$menu.Items.Add('-') | Out-Null"] : []),
    ...group.map((entry) => {
      const number = entries.indexOf(entry);
      return `$menu.Items.Add(${text(entry.label)}).add_Click({ [Console]::Out.WriteLine('${number}') })`;
    }),
  ]);
  const script = `
Add-Type -AssemblyName System.Windows.Forms, System.Drawing
$item = New-Object System.Windows.Forms.NotifyIcon
$item.Icon = [System.Drawing.Icon]::FromHandle((New-Object System.Drawing.Bitmap ${text(icon)}).GetHicon())
$item.Text = ${text(tooltip)}
$menu = New-Object System.Windows.Forms.ContextMenuStrip
${items.join('\n')}
$item.ContextMenuStrip = $menu
$item.add_MouseClick({ if ($_.Button -eq 'Left') { [Console]::Out.WriteLine('click') } })
$item.Visible = $true
[Console]::Out.WriteLine('held')
$end = [Console]::In.ReadToEndAsync()
while (-not $end.IsCompleted) { [System.Windows.Forms.Application]::DoEvents(); Start-Sleep -Milliseconds 50 }
$item.Dispose()`;
  const held = await holdProgram(windowsProgram('powershell'), ['-STA', ...windowsScript(script)], (line) =>
    line === 'click' ? onClick() : entries[Number(line)]?.run(),
  );
  return held && { remove: held.release };
}
