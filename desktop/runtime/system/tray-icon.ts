// What stands in the tray, whichever system shows it.

export interface TrayOptions {
  /** Of a PNG. */
  icon: string;
  tooltip: string;
  /** A separator stands between the groups. */
  menu: readonly (readonly { label: string; run(): void }[])[];
  onClick(): void;
}

export interface TrayIcon {
  remove(): void;
}
