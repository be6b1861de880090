// What the save before closing needs of the host, and what it offers. The windows, pages and application of the desktop
// runtime fit these shapes as they are.

import type { Failure } from '../../../config/contracts/failure.ts';

export interface SavingPage {
  readonly destroyed: boolean;
  readonly crashed: boolean;
  /** Whether the page slows its timers while hidden. */
  readonly backgroundThrottling?: boolean;
  setBackgroundThrottling?(on: boolean): Promise<void>;
  send(channel: string, payload: unknown): void;
  reload(): Promise<void>;
  /** Lets a page that stopped answering save after all. */
  endStuckScript?(): Promise<void>;
}

export interface SavingWindow {
  readonly id: number;
  readonly destroyed: boolean;
  readonly page: SavingPage;
  /** Of the interface, as a language tag. */
  readonly language?: string;
  /** The native close, which asks the listeners first. */
  close(): void;
  destroy(): void;
}

export interface RuntimeStopState {
  errorCode?: string | null;
}

export type StoppedStates = RuntimeStopState | readonly RuntimeStopState[] | null | undefined;

/** Absent when a window closes or the application quits. */
/** `close` ends one window, and the others go on. */
export type SavePurpose = 'reload' | 'update' | 'close';
export type ConfirmAnswer = 'save' | 'exit' | 'discard' | 'cancel';
export type NotifyAnswer = 'exit' | 'cancel';

export interface SaveDialogs {
  confirm(
    window: SavingWindow | undefined,
    dirty: boolean,
    unverified: boolean,
    purpose?: SavePurpose,
  ): Promise<ConfirmAnswer>;
  notify(
    window: SavingWindow | undefined,
    message: string,
    purpose?: SavePurpose,
    reason?: Failure,
  ): Promise<NotifyAnswer>;
}

export interface Clock {
  setTimer(run: () => void, ms: number): unknown;
  clearTimer(timer: unknown): void;
}

export interface StoreClosing {
  /** Waits until the store has written its queue. */
  drain(): Promise<unknown>;
  /** Closes the store so that `restoreStore` can open it again. */
  closeStore(): Promise<unknown>;
  abortStore?(): Promise<unknown>;
  restoreStore?(): Promise<unknown>;
}

export interface ExitSteps {
  /** Stops the processes that the application owns. */
  stopOwned(): Promise<StoppedStates> | StoppedStates;
  beforeStop?(): unknown;
  beforeCommit?(): unknown;
  /** The application works on after all: whatever `stopOwned` closed for good has to be made anew. */
  afterCancelled?(): unknown;
  /** The last moment before the process ends; nothing waits for promises here. */
  finalQuit?(): void;
  markClean?(): void;
  quit(): void;
  relaunch?(): void;
}

export interface PersistenceLifecycleOptions
  extends StoreClosing,
    ExitSteps,
    Partial<SaveDialogs>,
    Partial<Clock> {
  windows(): Iterable<SavingWindow>;
  diagnostics?(code: string, error: unknown): void;
  /** Bounds each wait. */
  timeoutMs?: number;
}

export interface CloseResult {
  closed: boolean;
  /** Only present after an exit without saving. */
  saved?: false;
  error?: string;
}

export interface ReloadResult {
  reloaded: boolean;
  saved?: boolean;
  error?: string;
}

export interface DesktopPersistenceLifecycle {
  /** Runs a page's call, or refuses it while its window waits for its save. */
  track(channel: string, invocation: () => unknown, page: SavingPage): Promise<unknown>;
  /** A page's answer to its preparation. */
  reply(page: SavingPage, payload: unknown): { accepted: boolean };
  request(
    window?: SavingWindow,
    applicationQuit?: boolean,
    restartWindow?: SavingWindow,
    cleanExitRequired?: boolean,
  ): Promise<CloseResult>;
  requestReload(window: SavingWindow | undefined): Promise<ReloadResult>;
  /** For a page that stopped answering: the user may wait, or reload. One that answers again is left alone. */
  offerReload(window: SavingWindow): Promise<ReloadResult>;
  requestRestart(window: SavingWindow | undefined): Promise<CloseResult>;
  requestUpdate(): Promise<CloseResult>;
  /** The system ends the application: it saves what it can, asks nobody, and goes. */
  requestOrdered(): Promise<CloseResult>;
  isUpdateCommitted(): boolean;
  prepareCrashExit(): Promise<void>;
  allowClose(window: SavingWindow): boolean;
  isCommitted(): boolean;
  forgetWindow(window: SavingWindow): void;
  cancelNativeClose(window: SavingWindow): Promise<void>;
  finalizeQuit(): void;
  snapshot(): LifecycleSnapshot;
}

export interface LifecycleSnapshot {
  preparing: boolean;
  sealed: boolean;
  committed: boolean;
  /** Tracked calls in flight. */
  operations: number;
  /** Windows that have yet to answer. */
  requests: number;
}
