// The states of the save before closing, and what leads from one to the next. What is done in them stands elsewhere.
import {
  covers,
  isControlChannel,
  isRefusedWhilePreparing,
  NO_PAGES,
  type Scope,
} from './page-operations.ts';
import type { SavingPage } from './save-handshake-types.ts';

export interface Exit {
  /** The program is replaced after it. */
  forUpdate: boolean;
  /** All was saved and stopped. After any other exit the next start finds a session that did not end cleanly. */
  isComplete: boolean;
}

type Attempt =
  /** The pages say whether they hold unsaved work, and the user is asked. */
  | { name: 'asking' }
  /** The pages save, and start nothing new. */
  | { name: 'preparing'; pages: Scope }
  /** The pages have saved, and change nothing any more. */
  | { name: 'sealed'; pages: Scope };

export type SaveState =
  | { name: 'idle' }
  | Attempt
  /** The user hears that it did not work, and decides whether to leave all the same. */
  | { name: 'failed'; during: Attempt }
  | { name: 'committed'; exit: Exit }
  | { name: 'finalised'; exit: Exit }
  /** A window that was let go stays after all: the store opens again, then its pages may write. */
  | { name: 'taking-back'; pages: Scope }
  /** The host has crashed, which overrides everything. */
  | { name: 'crashed'; exit: 'under way' | 'committed' | 'finalised' };

export type SaveEvent =
  | { type: 'ask' }
  | { type: 'prepare'; pages: Scope }
  | { type: 'seal' }
  | { type: 'commit'; exit: Exit }
  | { type: 'finalise' }
  | { type: 'fail' }
  /** The user leaves without saving. */
  | { type: 'leave'; pages: Scope }
  /** Of an attempt: the window is gone or loads anew, or everything stays. */
  | { type: 'end' }
  | { type: 'take-back' }
  | { type: 'reopened' }
  | { type: 'crash' };

type Name = SaveState['name'];
type State<Of extends Name> = Extract<SaveState, { name: Of }>;
type Event<Of extends SaveEvent['type']> = Extract<SaveEvent, { type: Of }>;
type Steps<Of extends Name> = {
  [Type in SaveEvent['type']]?: (state: State<Of>, event: Event<Type>) => SaveState;
};

const end = (): SaveState => ({ name: 'idle' });
const fail = (during: Attempt): SaveState => ({ name: 'failed', during });
const leave = (_: SaveState, { pages }: Event<'leave'>): SaveState => ({ name: 'sealed', pages });
const crash = (): SaveState => ({ name: 'crashed', exit: 'under way' });

const STEPS: { [Of in Name]: Steps<Of> } = {
  idle: {
    ask: () => ({ name: 'asking' }),
    'take-back': () => ({ name: 'taking-back', pages: NO_PAGES }),
    crash,
  },
  asking: { prepare: (_, { pages }) => ({ name: 'preparing', pages }), fail, leave, end, crash },
  preparing: { seal: ({ pages }) => ({ name: 'sealed', pages }), fail, end, crash },
  sealed: { commit: (_, { exit }) => ({ name: 'committed', exit }), fail, end, crash },
  failed: { leave, end, crash },
  committed: {
    finalise: ({ exit }) => ({ name: 'finalised', exit }),
    'take-back': () => ({ name: 'taking-back', pages: 'all' }),
    crash: () => ({ name: 'crashed', exit: 'committed' }),
  },
  finalised: { crash: () => ({ name: 'crashed', exit: 'finalised' }) },
  'taking-back': { reopened: () => ({ name: 'taking-back', pages: NO_PAGES }), leave, end, crash },
  crashed: {
    commit: (state) => (state.exit === 'under way' ? { name: 'crashed', exit: 'committed' } : state),
    finalise: (state) => (state.exit === 'committed' ? { name: 'crashed', exit: 'finalised' } : state),
  },
};

/** An event that a state does not know leaves it as it is. */
export function nextState(state: SaveState, event: SaveEvent): SaveState {
  const step = STEPS[state.name][event.type] as ((...args: unknown[]) => SaveState) | undefined;
  return step?.(state, event) ?? state;
}

/** The code of why a page's call may not run now. */
export function refusalOf(state: SaveState, channel: string, page: SavingPage): string | undefined {
  if (state.name === 'crashed') return 'application_recovering';
  if (isControlChannel(channel)) return undefined;
  return isRefused(state, channel, page) ? 'window_awaits_saving' : undefined;
}

function isRefused(state: SaveState, channel: string, page: SavingPage): boolean {
  switch (state.name) {
    case 'preparing':
      return covers(state.pages, page) && isRefusedWhilePreparing(channel);
    case 'sealed':
    case 'taking-back':
      return covers(state.pages, page);
    case 'failed':
      return isRefused(state.during, channel, page);
    default:
      return isExitCommitted(state);
  }
}

export function isExitCommitted(state: SaveState): boolean {
  if (state.name === 'crashed') return state.exit !== 'under way';
  return state.name === 'committed' || state.name === 'finalised';
}

/** For whoever looks at the save from outside. */
export function flagsOf(state: SaveState): { preparing: boolean; sealed: boolean; committed: boolean } {
  if (state.name === 'failed') return flagsOf(state.during);
  const committed = isExitCommitted(state);
  const isReopening = state.name === 'taking-back' && state.pages === 'all';
  return {
    preparing: ['preparing', 'sealed', 'taking-back', 'crashed'].includes(state.name),
    sealed: committed || ['sealed', 'crashed'].includes(state.name) || isReopening,
    committed,
  };
}
